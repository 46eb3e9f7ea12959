/*
 * Builds a report definition from the archived one in a fixed order of steps. Early steps create
 * fields, area pairs, sections and guidelines and note in maps what each archived object has
 * become; later steps look their references up there. Area pairs and cross-tabs therefore come
 * before the group fields that refer to them, and objects are built when the sections stand. Names
 * are collected on the way and given at the very end. Any failing step ends the build, and the
 * definition is then left half filled.
 */
#include "older/version5/Builder.h"

#include "ktlib/base/KTError.h"
#include "main/OptionGroups.h"
#include "messages/ktlib.h"
#include "older/RDConversion.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"

namespace v5 {

// The default argument is evaluated at the call, so the error carries the place of the check that
// failed.
KTCode refuseArchive(std::source_location place) { return KTRStoreError(codes::invalidFileHandle, {}, {}, place); }

// Only references are kept, so the definition must outlive the builder.
Builder::Builder(RDReportDefinition& definition)
    : m_definition(definition)
    , m_fieldManager(definition.getFieldManager())
{
}

// Formats may be shared, so a small file could ask for any number of copies of a long formula.
KTCode Builder::claim(const KTObject& part)
{
    // The length is tested at the next claim, not when a copy is made. If formats share a formula
    // of 1,000,000 characters, 16 copies still pass and the first claim after the 17th is refused.
    constexpr std::size_t longestConditions = 16'000'000;
    return m_claimed.insert(&part).second && m_conditionLength <= longestConditions ? success : refuseArchive();
}

KTCode Builder::build(const Definition& old)
{
    buildSettings(old);
    TRY(buildSourceFields(*old.fields));
    TRY(buildAreaPairs(old.areaPairs));
    TRY(createCrossTabs());
    TRY(buildGroupFields(*old.fields));
    TRY(createOlapGrids());
    // Sort fields may be group names or summaries, so these must be in the map by now; a field
    // that isn't found would be dropped silently.
    buildSortFields(old);
    TRY(buildContents(old));
    takeNames();
    return finishConvertedDefinition(m_definition);
}

void Builder::buildSettings(const Definition& old)
{
    RDReportSettings& settings = m_definition.settings;
    settings.reportKind = old.reportKind;
    settings.creationKind = old.creationKind;
    settings.reportFormatStyle = old.formatStyle;
    // This setting comes from the options of the program, not from the report. The font percentage
    // is taken along only when it is on.
    if (const SavedDataOptionGroup& defaults = getSavedDataOptionGroup(); defaults.use70TextCompatability) {
        settings.use70TextCompatibility = true;
        settings.fontSizePercent = defaults.multiplyFontSize;
    }
    m_definition.reportInformation = old.information;
    if (old.printer && !m_definition.isSubreport())
        m_definition.page.setPrinter(old.printer->printer);
    m_definition.page.setMargins(old.margins);
    if (old.recordSelection)
        m_definition.getRecordSelectionFormula().setFormulaText(old.recordSelection->text, FLSyntax::vortane);
    if (old.groupSelection)
        m_definition.getGroupSelectionFormula().setFormulaText(old.groupSelection->text, FLSyntax::vortane);
}

// --- Areas and sections, still without objects

KTCode Builder::buildAreaPairs(const List<AreaPair>& pairs)
{
    for (const AreaPair* old : pairs) {
        RDAreaPair* pair = nullptr;
        if (const auto* group = castTo<GroupPair>(old)) {
            // The group starts with empty options, and buildContents sets the real ones later. The
            // other kinds of pair aren't added but looked up in the definition.
            RDGroupAreaPair* added = TRY(m_definition.addGroup(RDGroupOptions()));
            added->repeatGroupHeader = group->repeatHeader;
            added->keepGroupTogether = group->keepTogether;
            pair = added;
        } else if (const auto* details = castTo<DetailPair>(old)) {
            m_definition.getDetailAreaPair()->copiesToPrint = details->copiesToPrint;
            pair = m_definition.getDetailAreaPair();
        } else {
            pair = castTo<PagePair>(old) ? m_definition.getPageAreaPair() : m_definition.getReportAreaPair();
        }
        if (!pair)
            continue; // a subreport has no page areas
        // Claims the new pair, not the archived one. Two archived detail pairs lead to the same
        // new pair, so the second is refused.
        TRY(claim(*pair));
        m_pairs[old] = pair;
        TRY(buildArea(pair->getHeaderArea(), old->header));
        if (pair->getKind() != RDAreaPairKind::detail)
            TRY(buildArea(pair->getFooterArea(), old->footer));
    }
    // The report and detail pairs must both have occurred. Page pairs and groups may be missing.
    const bool isWhole =
        m_claimed.contains(m_definition.getReportAreaPair()) && m_claimed.contains(m_definition.getDetailAreaPair());
    return isWhole ? success : refuseArchive();
}

KTCode Builder::buildArea(RDArea& area, const Area* old)
{
    if (!old || old->sections.empty())
        return refuseArchive();
    m_names.emplace_back(&area, old->name);
    area.leastHeight = old->leastHeight;
    fillOptions(area.options, old->options);
    for (const Section* oldSection : old->sections) {
        // This must precede the comparison with the first section, since a first section that is
        // listed again would otherwise overwrite section 0.
        TRY(claim(*oldSection));
        // The area already has one section, which takes the first archived one. Three archived
        // sections thus need two additions.
        RDSection* section = oldSection == old->sections.front() ? area.getSection(0) : TRY(addConvertedSection(area));
        m_sections[oldSection] = section;
        m_sectionOrder.push_back(oldSection);
        m_names.emplace_back(section, oldSection->name);
        section->setHeightValue(std::max(oldSection->height, 0));
        RDSectionOptions options = section->getSectionOptions();
        fillOptions(options, oldSection->options);
        section->setSectionOptions(options);
        if (oldSection->ruler)
            TRY(buildRuler(section->getOrCreateRuler(), *oldSection->ruler));
    }
    return success;
}

KTCode Builder::buildRuler(RDRulerDefinition& ruler, const Ruler& old)
{
    for (const Guideline* oldLine : old.guidelines) {
        TRY(claim(*oldLine));
        RDGuideline& line = ruler.newGuideline(oldLine->position);
        m_guidelines[oldLine] = &line;
        // The check makes the casts valid, as the spaces exist only in horizontal guidelines.
        if (line.isHorizontal()) {
            static_cast<RDHorizontalGuideline&>(line).fixedSpaceAbove = oldLine->spaceAbove;
            static_cast<RDHorizontalGuideline&>(line).fixedSpaceBelow = oldLine->spaceBelow;
        }
    }
    return success;
}

// --- What refers to fields

void Builder::buildSortFields(const Definition& old)
{
    // A sort field whose field is unknown or no longer held is left out, and the report still
    // loads.
    for (const SortField* sortField : old.recordSortFields) {
        if (RDFieldDefinition* field = findField(sortField->field))
            m_definition.sorting.addRecordField(*field, sortField->direction);
    }
    for (const SortField* sortField : old.groupSortFields) {
        if (RDFieldDefinition* field = findField(sortField->field))
            m_definition.sorting.addGroupField(*field, sortField->direction);
    }
}

KTCode Builder::buildContents(const Definition& old)
{
    for (const AreaPair* pair : old.areaPairs) {
        // The lookup can't miss, because buildAreaPairs has entered each group or has failed
        // before.
        if (const auto* group = castTo<GroupPair>(pair))
            RDGroupAreaPair::of(m_pairs.at(group))->setGroupOptions(*TRY(createOptions(group->options)));
    }
    if (old.ruler)
        TRY(buildRuler(m_definition.getRuler(), *old.ruler));
    // Goes by the list, since the hash map of sections has no dependable order.
    for (const Section* section : m_sectionOrder) {
        for (const Object* object : section->objects)
            TRY(buildObject(*m_sections.at(section), *object));
    }
    return success;
}

// New objects have taken default names, which may be the stored names of others. So all give theirs up first.
void Builder::takeNames()
{
    // An object without a stored name keeps its default one and takes no part in the renaming.
    std::erase_if(m_names, [](const auto& entry) { return entry.second.isEmpty(); });
    // If two objects are to swap the names A and B, they are first Converted0 and Converted1, and
    // then both names are free.
    for (std::size_t i = 0; i < m_names.size(); ++i)
        m_names[i].first->setName(KTString::fromUtf8("Converted" + std::to_string(i)));
    for (const auto& [object, name] : m_names)
        object->setName(name);
}

} // namespace v5
