/*
 * Turns a grid whose groups and conditions hold the selections of members into one whose view
 * holds them. The conditions of charts and maps fed by the grid are renewed first; then a copy of
 * the view gets the row and column dimensions, the page dimensions and their members, and the
 * report's groups in specified order get the cube's member names. The copy then replaces the view.
 * Adding selected members to report groups is a separate path: it forms names without asking the
 * cube, and it has to run while the selections still exist.
 */
#include "reportdef/olapgrid/RDOlapGridConversion.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTText.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/olap/OlapMembers.h"
#include "reportdef/olap/OlapTexts.h"
#include "reportdef/olap/RDOlapCubeInfo.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"

using QualifyCondition = RDOlapGridQualifyDimCondition;

// Null when the grid has no report, so callers test the result before they use it.
static RDReportDefinition* findReportOf(const RDOlapGridDefinition& definition)
{
    return static_cast<RDReportDefinition*>(definition.getGridObject().getReport());
}

// --- Members

static KTString makeFullMemberName(const KTString& dimensionUniqueName, const KTString& path, OlapNameForm form)
{
    // In the bracket form a point joins the two, so the dimension [Store] gives a name that starts
    // with "[Store]."; in the other form they follow each other directly.
    return dimensionUniqueName + (form == OlapNameForm::brackets ? u"." : u"") + makeOlapMemberUniqueName(path, form);
}

static OlapNameForm getNameForm(const RDOlapCubeInfo& cube)
{
    return cube.isOleDbForOlap() ? OlapNameForm::brackets : OlapNameForm::atSigns;
}

// A member that the cube lacks today stays in the selection, and is shown when it comes back.
static KTResult<KTString> resolveSelectedMember(
    const OlapHierarchy& hierarchy, KTString name, const RDOlapCubeInfo& cube)
{
    // The name is tried as it stands. For Essbase a miss ends the conversion with an error. For
    // OLE DB for OLAP a second search leaves out the runs of dollar signs.
    const OlapMember* member = hierarchy.findMember(name);
    if (!member && cube.isEssbase())
        return KTRStoreError(codes::olapCubeUnavailable);
    if (!member && cube.isOleDbForOlap()) {
        KTString shortened = name;
        stripDollarRuns(shortened);
        member = hierarchy.findMember(shortened);
    }
    // If the second search fails too, the full name is kept, not the shortened one.
    return member ? member->uniqueName : name;
}

static KTCode applyDimensionMemberSelection(
    const RDOlapDimensionSelection* selection, OlapView& view, const KTString& name, const RDOlapCubeInfo& cube)
{
    // Without a selection the dimension stays as the view has it.
    if (!selection)
        return success;
    // Callers must have checked that the view has this dimension, since the result is used without
    // a test.
    OlapDimension& dimension = *view.findDimension(name);
    // Levels 1 to 3 select just these levels. A first level of 0, the default of -1, or a last
    // level before the first selects everything.
    if (selection->selectsAll()) {
        // The grid has no place for the members of other levels.
        if (selection->firstLevel >= 1 && selection->lastLevel >= selection->firstLevel)
            dimension.selectLevels(
                {static_cast<std::uint16_t>(selection->firstLevel), static_cast<std::uint16_t>(selection->lastLevel)});
        else
            dimension.selectAll();
        return success;
    }
    // Cleared first, so that only the listed members count. Entries marked as ignored are added to
    // neither list.
    dimension.clearSelection();
    const OlapHierarchy& hierarchy = *TRY(view.getHierarchy(name));
    for (const RDOlapFieldInfo& entry : selection->members) {
        const KTString fullName = makeFullMemberName(dimension.getUniqueName(), entry.memberName, getNameForm(cube));
        KTString member = TRY(resolveSelectedMember(hierarchy, fullName, cube));
        if (entry.kind == RDOlapFieldInfo::Kind::included)
            dimension.selected.push_back(std::move(member));
        else if (entry.kind == RDOlapFieldInfo::Kind::excluded)
            dimension.excluded.push_back(std::move(member));
    }
    return success;
}

// The condition's path becomes a unique name. One that has that form stays, so a failed conversion can be repeated.
static KTCode applyQualifyMember(QualifyCondition& condition, OlapView& view, const RDOlapCubeInfo& cube)
{
    const KTString dimension = condition.getLookupName();
    const KTString stored = condition.getMemberName();
    // A name that an earlier run has already converted is found here and skips the forming of a
    // new one.
    const OlapMember* member = TRY(view.getHierarchy(dimension))->findMember(stored);
    if (!member) {
        const bool isEssbaseName = cube.isEssbase() && stored.find(u"@") != KTString::notFound;
        // An empty name has nothing to convert. For Essbase, a name with neither an at sign nor a
        // backslash is left alone as well: "East" returns here, "Market\East" goes on. The
        // condition and the view then stay unchanged.
        if (stored.isEmpty() || (cube.isEssbase() && !isEssbaseName && stored.find(u"\\") == KTString::notFound))
            return success;
        const KTString fullName =
            makeFullMemberName(view.findDimension(dimension)->getUniqueName(), stored, getNameForm(cube));
        // An Essbase name with an at sign is already complete and is looked up as it is; others
        // are looked up with their dimension in front.
        member = TRY(view.getMember(dimension, isEssbaseName ? stored : fullName));
        if (!isEssbaseName && member->uniqueName.view().ends_with(u".[]")) // its name is empty, which a null one isn't
            member = TRY(view.getCurrentMember(dimension));
    }
    // The condition changes at once, although the view may be a copy that is thrown away after a
    // later failure.
    condition.setMember(member->uniqueName);
    return view.setCurrentMember(dimension, member->uniqueName);
}

// --- The view

static KTCode arrangeAxis(const RDOlapGridDefinition& definition, RDGridAxis axis, OlapView& view)
{
    // The view lists the innermost dimension first, the definition the outermost.
    for (const RDOlapGridDefinition::Dimension& dimension : definition.getDimensions(axis)) {
        // The levels of a dimension share one selection, so that of its first group speaks for all
        // of them.
        const RDOlapDimensionSelection* selection = definition.getGroup(axis, dimension.firstGroup).selection.get();
        const KTString name = selection ? selection->dimensionName : dimension.field ? dimension.field->getKey() : u"";
        // A dimension that the view doesn't have is passed over, and the conversion goes on.
        if (!view.findDimension(name))
            continue;
        // Each dimension goes to the front and pushes back those before it. If the definition has
        // Year and then Region, the view ends with Region, Year.
        TRY(view.moveDimension(name, toAxisNumber(axis), 0));
        TRY(applyDimensionMemberSelection(selection, view, name, *definition.cubeInfo));
    }
    view.getAxis(toAxisNumber(axis)).suppressesEmpty = definition.getGridObject().style.suppressEmpty[axis];
    return success;
}

static KTCode arrangePages(const RDOlapGridDefinition& definition, OlapView& view)
{
    for (const auto& condition : definition.qualifyConditions) {
        const KTString name = condition->getLookupName();
        if (!view.findDimension(name))
            continue;
        TRY(view.moveDimension(name, OlapAxisNumber::pages));
        // A condition with member fields can show several members and so brings a selection; one
        // without them has a single current member.
        if (condition->usesMemberFields())
            TRY(applyDimensionMemberSelection(condition->selection.get(), view, name, *definition.cubeInfo));
        else
            TRY(applyQualifyMember(*condition, view, *definition.cubeInfo));
    }
    return success;
}

// --- Charts and maps

static std::vector<RDOlapValueGridDefinition*> findValuesFedBy(
    const RDOlapGridObject& grid, const RDReportDefinition& report)
{
    std::vector<RDOlapValueGridDefinition*> found;
    for (const RDSection* section : report.getSections()) {
        for (const auto& object : section->getObjects()) {
            // An object of another kind gives null here and falls out at the test below, as do
            // values fed by a different grid. The pointers returned still belong to the analysis
            // objects.
            auto* analysis = castTo<RDAnalysisObject>(object.get());
            auto* values = castTo<RDOlapValueGridDefinition>(analysis ? analysis->getValueGridDefinition() : nullptr);
            if (values && values->getGridObject() == &grid)
                found.push_back(values);
        }
    }
    return found;
}

static KTCode refreshAnalysisObjectConditions(RDOlapValueGridDefinition& values, const RDOlapCubeInfo& cube)
{
    // For Essbase the conditions are renewed on each conversion, for other providers only while
    // one is pending.
    if (!values.isConversionPending() && !cube.isEssbase())
        return success;
    // A temporary view, used to look up members. The current members set in it are lost; what
    // lasts are the names written into the conditions.
    OlapView view;
    view.linkToSession(cube.getCubeSession());
    for (const auto& qualification : values.qualifications) {
        auto& condition = static_cast<QualifyCondition&>(*qualification);
        // Here a missing dimension is an error, while the grid's own page conditions are passed
        // over in that case.
        if (!view.findDimension(condition.getLookupName()))
            return KTRStoreError(codes::notSupported);
        if (!condition.usesMemberFields())
            TRY(applyQualifyMember(condition, view, cube));
    }
    return success;
}

// --- Groups in specified order

namespace {

// A group of the report whose field is a level of a page dimension of the grid.
struct LevelGroup {
    // These are references, so a LevelGroup may be used only while the report's area pairs and
    // fields and the grid's conditions stay where they are.
    RDGroupAreaPair& pair;
    const RDFieldDefinition& field;
    const QualifyCondition& condition;

    // Returns a copy, empty if the group has no ranges. Changes to it take effect only through
    // setRanges.
    RDValueRangeList getRanges() const
    {
        const RDValueRangeList* ranges = pair.getOptions().getValueRanges();
        return ranges ? *ranges : RDValueRangeList();
    }
    void setRanges(RDValueRangeList ranges) const
    {
        // Equal ranges leave the group's options untouched.
        if (ranges == getRanges())
            return;
        // The options are replaced as a whole: a clone gets the new ranges and is then given to
        // the pair.
        std::unique_ptr<RDGroupOptions> options = pair.getOptions().clone();
        options->setValueRanges(std::move(ranges));
        pair.setGroupOptions(*options);
    }
    KTString makeCondition(const KTString& member) const
    {
        // The quoted name has to come last, because updateSpecifiedOrderGroup takes everything up
        // to the closing quote as the name.
        return field.getFormulaForm() + u" = " + KTQuoteStringConverter::addQuotes(member);
    }
};

// Attached to the report document and so shared by its grids: once the ranges have been converted
// for one grid, the others leave them alone.
struct OlapRangeConversion {
    bool isDone = false;
};

} // namespace

// Returns them from the innermost outwards.
static std::vector<LevelGroup> findLevelGroups(const RDOlapGridDefinition& definition)
{
    std::vector<LevelGroup> groups;
    const RDReportDefinition* report = findReportOf(definition);
    // Without a report the count is 0 and the list stays empty. With 3 groups the index runs 2, 1,
    // 0.
    for (std::size_t index = report ? report->getNGroups() : 0; index-- > 0;) {
        RDGroupAreaPair& pair = *report->getGroupAreaPair(index);
        const RDFieldDefinition* field = pair.getOptions().getConditionField();
        if (!field || pair.getOptions().getSortDirection() != vxSpecifiedOrder)
            continue;
        for (const auto& condition : definition.qualifyConditions) {
            if (isLevelFieldOfDimension(*condition, *field))
                groups.push_back({pair, *field, *condition});
        }
    }
    return groups;
}

// The conditions of the ranges end with a quoted member name, which becomes the one that the cube has for that member.
static KTCode updateSpecifiedOrderGroup(const LevelGroup& group, const OlapView& view)
{
    if (!view.findDimension(group.condition.getLookupName()))
        return KTRStoreError(codes::notSupported);
    RDValueRangeList list = group.getRanges();
    for (RDValueRange& range : list.ranges) {
        // In {F} = "[T].[A]" the bracket is at 7 and the length is 15, so mid takes 15 - 1 - 7 = 7
        // characters: [T].[A]. A condition without a bracket is kept as it is.
        const std::int32_t start = range.condition.find(u"[");
        if (start == KTString::notFound)
            continue;
        KTString name = range.condition.mid(start, range.condition.getCharCount() - 1 - start);
        // Quotes inside a name are doubled in the condition; the cube knows them single.
        name.replace(u"\"\"", u"\"");
        KTResult<const OlapMember*> member = view.getMember(group.condition.getLookupName(), name);
        if (member.failed())
            return KTRStoreError(codes::olapCubeUnavailable, member.code());
        range.condition = group.makeCondition((*member)->uniqueName);
    }
    // Reached only when each range has been dealt with, so a failure leaves this group's ranges as
    // they were.
    group.setRanges(std::move(list));
    return success;
}

void replaceOrAddValueRange(const KTString& name, const KTString& condition, RDValueRangeList& list)
{
    const KTString quoted = KTQuoteStringConverter::addQuotes(name);
    bool isFound = false;
    for (RDValueRange& range : list.ranges) {
        // The quotes are part of the search, so "Paris" doesn't match "Paris East". A match at
        // position 0 doesn't count.
        if (range.condition.find(quoted) > 0)
            range.condition = condition;
        // Also counts a range that had this condition before, so a repeated call adds nothing.
        isFound |= range.condition == condition;
    }
    // Since new ranges go to the front, adding A and then B to an empty list gives B, A.
    if (!isFound)
        list.ranges.insert(list.ranges.begin(), {name, condition});
}

KTCode addSelectedMembersToGroups(const RDOlapGridDefinition& definition)
{
    if (!definition.isInOlderForm())
        return success;
    if (!definition.cubeInfo)
        return KTRStoreError(codes::notSupported);
    const bool hasBrackets = definition.cubeInfo->provider.findIgnoringCase(u"OLE DB for OLAP") != KTString::notFound;

    // Goes from the innermost group outwards and ends with the first one that received a member;
    // groups further out keep their ranges.
    for (const LevelGroup& group : findLevelGroups(definition)) {
        const QualifyCondition& condition = group.condition;
        // The group counts only if its field is one of the member fields of a condition that has a
        // selection.
        if (!condition.selection || !std::ranges::count(condition.getMemberFields(), &group.field, &RDFieldUse<>::get))
            continue;
        KTString dimension = condition.getDimensionName();
        stripDollarRuns(dimension);
        const int level = parseLevelQualifiedName(group.field.getName()).level;
        RDValueRangeList list = group.getRanges();
        bool isApplied = false;
        for (const RDOlapFieldInfo& entry : condition.selection->members) {
            // A group shows one level, so paths that end at other levels are left out.
            if (!isPathAtLevel(entry.memberName, level))
                continue;
            const KTString member = hasBrackets
                ? makeFullMemberName(bracketOlapName(dimension), entry.memberName, OlapNameForm::brackets)
                : makeOlapMemberUniqueName(entry.memberName, OlapNameForm::atSigns);
            // The range is named by the member's path, while its condition compares with the
            // unique name.
            replaceOrAddValueRange(entry.memberName, group.makeCondition(member), list);
            isApplied = true;
        }
        group.setRanges(std::move(list));
        if (isApplied)
            break;
    }
    return success;
}

// --- The conversion

// The view is changed, and the selections and pending flags are dropped, only when everything has succeeded.
KTCode applyOlapGridDefinitionToView(RDOlapGridDefinition& definition)
{
    if (!definition.isInOlderForm())
        return success;
    RDOlapGridObject& grid = definition.getGridObject();
    RDReportDefinition* report = findReportOf(definition);
    const RDOlapCubeInfo& cube = *definition.cubeInfo;

    const auto fedValues = report ? findValuesFedBy(grid, *report) : std::vector<RDOlapValueGridDefinition*>();
    // These conditions keep their new names even if a later step fails.
    for (RDOlapValueGridDefinition* values : fedValues)
        TRY(refreshAnalysisObjectConditions(*values, cube));
    // The steps below change this copy, so an error in the middle leaves the grid's view as it
    // was.
    OlapView view = *definition.view;
    for (const RDGridAxis axis : bothAxes)
        TRY(arrangeAxis(definition, axis, view));
    TRY(arrangePages(definition, view));
    if (report && cube.isOleDbForOlap()) {
        bool& isDone = report->getReportDocument().attachments.get<OlapRangeConversion>().isDone;
        for (const LevelGroup& group : isDone ? std::vector<LevelGroup>() : findLevelGroups(definition))
            TRY(updateSpecifiedOrderGroup(group, view));
        // Set only after the last group has succeeded; after a failure the next conversion goes
        // through the groups again.
        isDone = true;
    }

    *definition.view = std::move(view);
    for (RDOlapValueGridDefinition* values : fedValues)
        values->takeChangedFlag();
    for (const RDGridAxis axis : bothAxes) {
        // Without selections the definition no longer counts as one of the older form, and a
        // further call returns at once.
        for (std::size_t level = 0; level < definition.getNLevels(axis); ++level)
            definition.getGroup(axis, level).selection.reset();
        grid.style.totalsFirst[axis] = true;
    }
    for (const auto& condition : definition.qualifyConditions)
        condition->selection.reset();
    return success;
}
