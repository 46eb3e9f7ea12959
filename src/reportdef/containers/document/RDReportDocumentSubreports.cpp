/*
 * Creates, imports, reimports and removes the subreports of a main report, and keeps their names
 * apart. Subreports are child documents of the main one, and a request to make a child inside a
 * subreport is refused. A new child is held by an UnfinishedChild guard until the remaining steps
 * have succeeded, so a failure on the way removes it again. An import opens the source file as a
 * child, chooses its name and detaches it from the file with becomeSubreport. A reimport opens the
 * source the same way, carries links, name and parameter values over from the old child, and only
 * then deletes that one.
 */
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/documents/KTSummInfo.h"
#include "messages/document.h"
#include "messages/ktlib.h"
#include "platform/com/Exceptions.h"
#include "platform/files/Access.h"
#include "platform/files/Path.h"
#include "platform/system/OutsideNames.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/olap/RDCubeFiles.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

using Forced = RDSubreportSourceRef::Forced;

// --- Names

RDReportDocument* RDReportDocument::findChildByName(const KTString& name) const
{
    // The search covers the whole main report, even when it is called on a subreport.
    std::vector<RDReportDocument*> subreports = getMainReport().getSubreports();
    auto found = std::ranges::find(subreports, name, &RDReportDocument::m_subreportName);
    return found == subreports.end() ? nullptr : *found;
}

// Passing the document itself as the exception lets it keep its own name. Only the first holder of
// the name is looked at.
bool RDReportDocument::isSubreportNameTaken(const KTString& name, const RDReportDocument* except) const
{
    const RDReportDocument* found = findChildByName(name);
    return found && found != except;
}

// Suffixes pile up here: if "Sales" and "Sales - 01" are taken, "Sales" becomes "Sales - 01" and
// then "Sales - 01 - 02".
void RDReportDocument::makeSubreportNameUnique(const KTString& name)
{
    m_subreportName = name;
    if (!isSubreportNameTaken(name, this))
        return;
    // Each name that is tried is longer than the one before, so most are told apart by their length.
    std::unordered_multimap<std::size_t, std::u16string_view> taken;
    // The views point into the names of other subreports, which don't change during the loop
    // below. This document's own name, which grows there, is never among them.
    for (const RDReportDocument* other : getMainReport().getSubreports()) {
        if (other == this)
            break; // The first of equal names counts.
        taken.emplace(other->m_subreportName.view().size(), other->m_subreportName.view());
    }
    auto isTaken = [&] {
        const auto [first, last] = taken.equal_range(m_subreportName.view().size());
        return std::any_of(first, last, [&](const auto& other) { return other.second == m_subreportName.view(); });
    };
    // The loop must end, at the latest when the name has become longer than all the taken ones.
    for (std::uint32_t counter = 1; isTaken(); ++counter) {
        KTString number;
        number.formatInt32u(counter, true, 2);
        m_subreportName += u" - " + number;
    }
}

// --- Creating and removing

namespace {

// Removes a new subreport unless it is finished, since the next run would include an incomplete one.
class UnfinishedChild {
public:
    explicit UnfinishedChild(RDReportDocument& child)
        : m_child(&child)
    {
    }
    // A copy would abandon the same child a second time.
    UnfinishedChild(const UnfinishedChild&) = delete;
    // Runs on an early return through TRY as well as on an exception. It reaches the child through
    // its parent, so both must still exist.
    ~UnfinishedChild()
    {
        if (m_child)
            m_child->getParent()->abandonChild(m_child->getChildID());
    }

    // Hands the child over and empties the guard, so that the destructor leaves the child alone.
    RDReportDocument* finish() { return std::exchange(m_child, nullptr); }

private:
    RDReportDocument* m_child;
};

} // namespace

KTResult<RDReportDocument*> RDReportDocument::createSubreport(const KTString& name)
{
    RDReportDocument* child = isSubreport() ? nullptr : of(createChild());
    // No child means either that this is itself a subreport or that none could be created, and the
    // code tells which.
    if (!child)
        return KTRStoreError(isSubreport() ? codes::notSupported : codes::memoryFull);
    UnfinishedChild unfinished(*child);
    TRY(child->initNew());
    child->makeSubreportNameUnique(name);
    return unfinished.finish();
}

// Old files may hold some inside a subreport, and open without them.
KTCode RDReportDocument::refuseNestedSubreports() const
{
    return openMode == KTOpenMode::neverOpened ? success : KTRStoreError(codes::subreportsDontNest);
}

// Opens a report file as a child and notes where it came from. The child isn't yet independent of
// that file, which is what becomeSubreport is for. The guard in here lets go on return, so callers
// need one of their own for their further steps.
KTResult<RDReportDocument*> RDReportDocument::openChild(const KTString& path)
{
    RDReportDocument* child = isSubreport() ? nullptr : of(createChild());
    if (!child)
        return KTRStoreError(isSubreport() ? codes::notSupported : codes::memoryFull);
    UnfinishedChild unfinished(*child);
    TRY(child->open(path, KTOpenMode::readWithoutSavedData));
    // The order matters: refreshFileTime needs the path, and the new reference carries the current
    // date as its stamp until setTimeStamp replaces it with that of the opened document.
    child->subreportSource = RDSubreportSourceRef(path);
    child->subreportSource.refreshFileTime();
    child->subreportSource.setTimeStamp(*child);
    return unfinished.finish();
}

// Afterwards the document no longer reads from its source file.
KTCode RDReportDocument::becomeSubreport()
{
    using namespace plat::access;
    // Folding comes first, so that the loops below see the areas and sections as it leaves them.
    m_definition->foldPageAreasIntoReportAreas();
    // Its ids come from another report.
    for (const RDAreaPair* pair : m_definition->getAreaPairs()) {
        pair->getHeaderArea().setId(RDNamedObjectWithProxy::noId);
        pair->getFooterArea().setId(RDNamedObjectWithProxy::noId);
    }
    for (RDSection* section : m_definition->getSections())
        section->setId(RDNamedObjectWithProxy::noId);
    for (RDReportObject* object : m_definition->getObjects())
        object->setId(RDNamedObjectWithProxy::noId);

    // The cube files are handled while the document still has the path of its source, which is
    // replaced just after. The main path is empty if that report has none yet.
    const KTString& mainPath = getMainReport().getPathName();
    RDCubeFiles(*this, mainPath).exchangeNames(); // The database does the same when it is stored.
    if (mainPath.isEmpty())
        KTDoc::SetPathName({});
    else
        SetPathName(mainPath);

    // The document gets a storage of its own within that of its parent. Failing to create it and
    // failing to save into it are both reported as fileInUse, with the first code kept as the
    // cause.
    plat::Ref<plat::IStorage> own;
    KTCode code =
        codeOfStorage(getParent()->getStorage()->createStorage(getStorageName(), create | exclusive | readWrite, own));
    if (code.succeeded())
        code = SaveToStorage(std::move(own));
    if (code.failed())
        return KTRStoreError(codes::fileInUse, code);
    markEnciphered = true;
    SetModifiedFlag();
    return success;
}

// The report's title, or "sales.rpt", "sales.rpt - 01", "sales.rpt - 02".
KTString RDReportDocument::chooseImportName(RDReportDocument& child, const KTString& path) const
{
    KTSummInfo properties;
    properties.load(*child.getStorage());
    // The title is passed over if another subreport has it already. It gets no number then; the
    // file name is used instead.
    if (KTString title = properties.GetTitle(); !title.isEmpty() && !isSubreportNameTaken(title, &child))
        return title;
    const plat::PathParts parts = plat::splitPath(path);
    const KTString fileName = parts.name + parts.extension;
    KTString name = fileName;
    // The number is put after the plain file name each time, not added to the last attempt as in
    // makeSubreportNameUnique. With "sales.rpt" and "sales.rpt - 01" taken, counter 2 gives
    // "sales.rpt - 02".
    for (std::uint32_t counter = 1; isSubreportNameTaken(name, &child); ++counter) {
        KTString number;
        number.formatInt32u(counter, true, 2);
        name = fileName + u" - " + number;
    }
    return name;
}

KTResult<RDReportDocument*> RDReportDocument::importSubreport(const KTString& path)
{
    RDReportDocument* child = TRY(openChild(path));
    // The guard inside openChild has let go, so a second one covers becomeSubreport.
    UnfinishedChild unfinished(*child);
    child->m_subreportName = chooseImportName(*child, path);
    TRY(child->becomeSubreport());
    return unfinished.finish();
}

KTCode RDReportDocument::removeChild(KTDoc& child)
{
    // The child drops its saved data and run data while it is still attached; the base class takes
    // it out afterwards. Pages are not told of a change during a run.
    if (child.getParent() == this) {
        if (m_pageInfos && !m_isRunning)
            m_pageInfos->designChanged(); // the main report's pages show the subreport's objects
        of(child).discardSavedData();
        of(child).releaseRunData();
    }
    return KTDoc::removeChild(child);
}

void RDReportDocument::removeOrphanChildren()
{
    // A child stays only if the definition has an object that shows it.
    for (RDReportDocument* child : getSubreports()) {
        if (!m_definition->findSubreportObject(*child))
            deleteChild(*child);
    }
}

// --- Importing again

static RDFieldDefinition* findNamesake(RDFieldManager& fields, const RDFieldDefinition& field)
{
    // The field belongs to another report, so it has to be found by name. A namesake of another
    // kind doesn't count, and a failed search is treated like no match.
    KTResult<RDFieldDefinition*> found = fields.findFieldByName(field.getFormulaName());
    return found.succeeded() && *found && (*found)->getFieldKindCode() == field.getFieldKindCode() ? *found : nullptr;
}

// Lets carryOverLinks create a parameter in the replacement that behaves like the one in the old
// subreport.
static RDParameterSettings getSettings(const RDPromptingVarFieldDefinition& parameter)
{
    return {
        .promptText = parameter.getPromptText(),
        .valueType = parameter.getValueType(),
        .editMask = parameter.getEditMask(),
        .allowsNull = parameter.allowsNullValue(),
        .allowsMultipleValues = parameter.allowsMultipleValues(),
        .allowsDiscreteValues = parameter.allowsDiscreteValues(),
        .allowsRangeValues = parameter.allowsRangeValues(),
        .disallowsEditing = parameter.isEditingDisallowed(),
        .madeForLink = parameter.isMadeForLink(),
    };
}

// A link whose subreport field no longer exists is dropped.
static KTResult<std::unique_ptr<RDSubreportPromptingVarLinkObject>> carryOverLinks(
    const RDSubreportPromptingVarLinkObject& old, RDFieldManager& fields)
{
    auto links = std::make_unique<RDSubreportPromptingVarLinkObject>();
    // The main report's fields can be used again as they are. Parameters and subreport fields
    // belong to the old child, so they must be found or made anew in the replacement.
    for (const auto& link : old.getItems()) {
        RDFieldDefinition* selected =
            link->getSubreportField() ? findNamesake(fields, *link->getSubreportField()) : nullptr;
        // A complete link that never had a subreport field is kept, with a null selected field.
        // Completeness is checked before the parameter and the main report's field are used below.
        if (!link->isComplete() || (link->getSubreportField() && !selected))
            continue;
        const RDPromptingVarFieldDefinition& oldParameter = *link->getParameterField();
        RDPromptingVarFieldDefinition* parameter = fields.findPromptingVarFieldByName(oldParameter.getName());
        // The source need not have the parameter, for instance if it was made for the link in the
        // stored subreport only. If it does, its type is changed only where the old one was typed
        // by the link and the database asks for it.
        if (!parameter)
            parameter = TRY(fields.addOrUpdatePromptingVarField(oldParameter.getName(), getSettings(oldParameter)));
        else if (oldParameter.isTypedByLink && parameter->isAskedByDatabase())
            TRY(parameter->setTypeByLink(*link->getMainReportField()));
        links->addItem(*parameter, *link->getMainReportField(), selected);
    }
    return links;
}

// The brackets keep an "or" in the formula's own text from bypassing the links: the condition "(x
// = y)" and the text "a or b" become "(x = y) and(a or b)", with line breaks between. The result
// is checked at once, so a formula that no longer compiles is reported to the caller.
static KTCode prependConditions(RDFormulaFieldDefinition& formula, const KTString& conditions)
{
    if (conditions.isEmpty())
        return success;
    const KTString& own = formula.getText();
    formula.setFormulaText(own.isEmpty() ? conditions : conditions + u"\r\nand(" + own + u"\r\n)", formula.getSyntax());
    return formula.check();
}

// Makes the selection formulas of a subreport select on its links.
static KTCode addLinkConditions(const RDSubreportPromptingVarLinkObject& links, RDReportDefinition& subreport)
{
    KTString onRecords;
    KTString onGroups;
    for (const auto& link : links.getItems()) {
        const RDFieldDefinition* field = link->getSubreportField();
        // Without a subreport field there is nothing to compare the parameter with.
        if (!field || !link->getParameterField()->isMadeForLink())
            continue;
        // Fields known only at print time can't select records, so their conditions go to the
        // group selection. Two links of the same kind give "(a = p)" and "(b = q)", joined by
        // "and".
        KTString& conditions = field->isPrintTime() ? onGroups : onRecords;
        if (!conditions.isEmpty())
            conditions += u"\r\nand\r\n";
        conditions += u"(" + field->getFormulaForm() + u" = " + link->getParameterField()->getFormulaForm() + u")";
    }
    TRY(prependConditions(subreport.getRecordSelectionFormula(), onRecords));
    return prependConditions(subreport.getGroupSelectionFormula(), onGroups);
}

// Puts the replacement in the place of the old child. The steps that return an error come first,
// while the object still shows the old child, so that such a failure leaves it in use.
KTCode RDReportDocument::replaceSubreport(RDSubreportObject& object, RDReportDocument& replacement)
{
    RDReportDocument& old = of(*object.getSubreportDocument());
    replacement.subreportSource.mode = old.subreportSource.mode;
    TRY(replacement.becomeSubreport());
    std::unique_ptr<RDSubreportPromptingVarLinkObject> links;
    // The old links refer to fields of the old child, so they must be carried over while it
    // exists.
    if (const RDSubreportPromptingVarLinkObject* oldLinks = object.getPromptingVarLinks()) {
        links = TRY(carryOverLinks(*oldLinks, replacement.m_definition->getFieldManager()));
        TRY(addLinkConditions(*links, *replacement.m_definition));
    }

    // The proxy, if there is one, is told before the object changes and again once the old child
    // is gone.
    if (m_proxy)
        m_proxy->subreportWillBeReplaced(object);
    object.setChildDocumentId(replacement.getChildID());
    object.setPromptingVarLinks(std::move(links));
    // Both children have this name for a moment. It needs no check for duplicates, since the old
    // one is deleted below.
    replacement.m_subreportName = old.m_subreportName;
    if (RDDataSources* sources = getDataSources())
        sources->takeParameterValues(old, replacement);
    // From here on the reference to the old child is dangling, and so is the pointer held by
    // reimportSubreport.
    deleteChild(old);
    replacement.m_definition->widenSubreportObject(replacement.m_definition->getMaximumSectionRight());
    SetModifiedFlag();
    if (m_proxy)
        m_proxy->subreportWasReplaced(object);
    return success;
}

// Returns true if the subreport was replaced and false if its source has not changed.
KTResult<bool> RDReportDocument::reimportSubreport(RDSubreportObject& object, Forced forced)
{
    const RDReportDocument* old = of(object.getSubreportDocument());
    if (!old || old->subreportSource.isRepositoryURI())
        return KTRStoreError(codes::notSupported);
    KTResult<RDReportDocument*> opened = openChild(old->subreportSource.getPath());
    // The code for nested subreports is passed on as it is. Others become the cause of a dosError,
    // where requireFaultOfSource can still find them.
    if (opened.failed())
        return opened.code() == codes::subreportsDontNest ? opened.code()
                                                          : KTRStoreError(codes::dosError, opened.code());

    RDReportDocument& replacement = **opened;
    UnfinishedChild unfinished(replacement);
    // Declared after the guard, so it runs before the guard's destructor, on each way out. Once
    // the object shows the replacement, the guard must not remove it, even if a later step throws.
    const KTAtEnd end([&] {
        if (object.getSubreportDocument() == &replacement)
            unfinished.finish();
    });
    // A new file time may only mean that the file was copied. The stamp within the opened document
    // decides, and if it is the same, the guard removes the replacement.
    if (forced == Forced::no && !old->subreportSource.timeStampDiffers(replacement))
        return false;
    TRY(replaceSubreport(object, replacement));
    return true;
}

// Throws if the source could not be read because memory, disk space or file descriptors have run out.
static void requireFaultOfSource(KTCode code)
{
    using enum plat::FileCause;
    // The cause may lie beneath the code that reimportSubreport returns, so the whole chain is
    // searched. With other errors this returns, and the caller goes on to the next subreport.
    const KTErrorChain errors = GetKTErrorChain(code);
    if (errors.contains(codes::memoryFull))
        throw std::bad_alloc();
    for (const plat::FileCause lack : {tooManyOpenFiles, diskFull}) {
        if (errors.contains(FileErrorFromCause(lack)))
            throw plat::FileException(lack, 0, {});
    }
}

// A source that can't be imported leaves the stored subreport in place.
void RDReportDocument::reimportSubreports()
{
    for (RDReportDocument* child : getSubreports()) {
        RDSubreportObject* object = m_definition->findSubreportObject(*child);
        const KTString& source = child->subreportSource.getPath();
        if (!object || !child->subreportSource.needsReimport(Forced::no)
            || !plat::refuseOutside(plat::Outside::reportFile, plat::NamedBy::report, source).empty())
            continue;
        // The old child may be deleted by this call, so neither it nor the reference to its path
        // may be used afterwards.
        m_lastError = reimportSubreport(*object, Forced::no).code();
        requireFaultOfSource(m_lastError);
    }
}
