/*
 * Decides where each value lies in a record and gives every layout a number by which cached places
 * are checked. create first collects the places of the three parts, then assigns numbers and
 * offsets, and finally indexes the places by field and level. The index keeps pointers into the
 * vectors of places, so none may be added after that step. DSBoundField remembers the place of one
 * field together with the number of the layout, and looks it up again when it meets another
 * number.
 */
#include "print/records/DSRecordLayout.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

using Origin = DSFieldPlace::Origin;

static DSFieldPlace makePlace(
    RDFieldDefinition& field, SRPart part, Origin origin = Origin::stored, std::size_t level = 0)
{
    const RDValueType type = field.getValueType();
    return {.field = &field,
        .type = type,
        .part = part,
        .origin = origin,
        .level = static_cast<std::uint16_t>(level),
        .size = getSlotSize(type, field.getValueSize())};
}

DSRecordLayout::DSRecordLayout()
{
    // Counting starts at 1, so that 0 can mean "not looked up yet" in DSBoundField. An address
    // would not do instead, as a new layout may get that of a deleted one.
    static std::atomic<std::uint64_t> lastSerialNumber;
    m_serialNumber = ++lastSerialNumber;
}

KTResult<std::shared_ptr<const DSRecordLayout>> DSRecordLayout::create(const DSLayoutFields& fields)
{
    std::shared_ptr<DSRecordLayout> layout(new DSRecordLayout);
    // Level 0 is the whole report, so two groups make three levels. The steps below loop over this
    // size, so it must be set first.
    layout->m_levels.resize(fields.groups.size() + 1);
    layout->addStoredPlaces(fields);
    layout->addPrintTimePlaces(fields);
    for (const SRPart part : {SRPart::database, SRPart::formula, SRPart::printTime})
        layout->assignOffsets(part);
    TRY(layout->indexPlaces(fields));
    return layout;
}

void DSRecordLayout::addStoredPlaces(const DSLayoutFields& fields)
{
    for (RDFieldDefinition* field : fields.database)
        m_places[static_cast<std::size_t>(SRPart::database)].push_back(makePlace(*field, SRPart::database));

    auto& formulas = m_places[static_cast<std::size_t>(SRPart::formula)];
    for (std::uint16_t level = 1; level < m_levels.size(); ++level) {
        // The position of such a group comes from no field, so it gets a slot of its own ahead of
        // the formulas. indexPlaces recognizes it by its null field.
        if (keepsArrivalOrder(*fields.groups[level - 1])) {
            formulas.push_back(
                {.type = RDValueType::int32u, .part = SRPart::formula, .level = level, .size = sizeof(std::uint32_t)});
        }
    }
    for (RDFieldDefinition* field : fields.recurringFormulas)
        formulas.push_back(makePlace(*field, SRPart::formula));
}

void DSRecordLayout::addPrintTimePlaces(const DSLayoutFields& fields)
{
    auto& places = m_places[static_cast<std::size_t>(SRPart::printTime)];
    std::vector<std::vector<RDFieldDefinition*>> summaries(m_levels.size());
    for (RDFieldDefinition* field : fields.printTime) {
        if (auto* formula = castTo<RDFormulaFieldDefinition>(field)) {
            const Origin origin =
                formula->hasNoSpecialDependencies() ? Origin::formulaOnDemand : Origin::formulaInSequence;
            places.push_back(makePlace(*field, SRPart::printTime, origin));
        } else if (isA<RDSpecialVarFieldDefinition>(*field)) {
            places.push_back(makePlace(*field, SRPart::printTime, Origin::specialVariable));
        } else if (auto* summary = castTo<RDSummaryFieldDefinition>(field)) {
            // A summary whose level is negative or beyond the groups gets no place.
            if (const std::int16_t level = summary->getGroupLevel();
                level >= 0 && std::cmp_less(level, summaries.size()))
                summaries[static_cast<std::size_t>(level)].push_back(field);
        }
    }
    // This must come before the places of the levels are added, since they have to stay last and
    // in the order of their levels. The sort is stable, so fields of one origin keep the order in
    // which they were listed.
    std::ranges::stable_sort(places, {}, &DSFieldPlace::origin);

    // Each level gets a half-open range with its group name, if any, and then its summaries. After
    // four other places, one summary at level 0 and a name with one summary at level 1 give the
    // ranges 4 to 5 and 5 to 7.
    for (std::size_t level = 0; level < m_levels.size(); ++level) {
        m_levels[level].firstPrintTimePlace = static_cast<std::uint32_t>(places.size());
        if (RDFieldDefinition* name = level > 0 ? fields.groups[level - 1]->getGroupNameField() : nullptr)
            places.push_back(makePlace(*name, SRPart::printTime, Origin::groupName, level));
        for (RDFieldDefinition* summary : summaries[level])
            places.push_back(makePlace(*summary, SRPart::printTime, Origin::summary, level));
        m_levels[level].endPrintTimePlace = static_cast<std::uint32_t>(places.size());
    }
}

void DSRecordLayout::assignOffsets(SRPart part)
{
    auto& places = m_places[static_cast<std::size_t>(part)];
    const bool isStored = part != SRPart::printTime;
    // The presence bits lie at the start of a stored part: 7 places take one byte, 8 take two.
    std::uint32_t length = isStored ? static_cast<std::uint32_t>(places.size() / 8 + 1) : 0;
    std::uint32_t number = 0;
    for (DSFieldPlace& place : places) {
        const bool hasFixedSize = getFixedValueSize(place.type) > 0;
        // Values without a fixed size are aligned for their characters, as a slot size of 0 would
        // lead to a division by zero. A 4-byte number after one presence byte goes to (1 + 3) / 4
        // * 4 = 4, and the length becomes 8.
        const std::uint32_t alignment = hasFixedSize ? place.size : sizeof(char16_t);
        place.number = number++;
        place.offset = (length + alignment - 1) / alignment * alignment;
        length = place.offset + place.size;
        // The count runs on from the database part to the formula part, so an index is unique
        // within the whole record.
        if (isStored && !hasFixedSize)
            place.longIndex = m_longValueCount++;
    }
    m_lengths[static_cast<std::size_t>(part)] = length;
}

KTCode DSRecordLayout::indexPlaces(const DSLayoutFields& fields)
{
    for (auto& places : m_places) {
        for (DSFieldPlace& place : places) {
            if (place.part != SRPart::printTime)
                place.stored = &place;
            if (!place.field) {
                m_levels[place.level].originalOrderKey = &place;
                continue;
            }
            const DSFieldPlace*& known = m_placeOfField[place.field];
            // Only a summary that is also a database column may have two places. The database part
            // is visited first, so the print-time place finds the column here, refers to it as
            // `stored` and then replaces it in the index.
            if (known && (place.origin != Origin::summary || known->part != SRPart::database))
                return KTRStoreError(codes::versionMismatch);
            if (known)
                place.stored = known;
            known = &place;
            if (isA<RDSpecialVarFieldDefinition>(*place.field)) {
                auto kind = static_cast<std::size_t>(place.field->getSpecialVariableKind());
                if (kind < m_specialPlaces.size()) // numbers from files may lie beyond the table
                    m_specialPlaces[kind] = &place;
            }
        }
    }
    // This needs the complete index, so it follows the loop above. An order formula that has only
    // a print-time place leaves orderFormula null.
    for (std::size_t level = 1; level < m_levels.size(); ++level) {
        const RDFieldDefinition* formula = fields.groups[level - 1]->getSpecifiedOrderFormula();
        const DSFieldPlace* place = formula ? find(*formula) : nullptr;
        m_levels[level].orderFormula = place ? place->stored : nullptr;
    }
    return success;
}

const DSFieldPlace* DSRecordLayout::find(const RDFieldDefinition& field) const
{
    auto found = m_placeOfField.find(&field);
    return found == m_placeOfField.end() ? nullptr : found->second;
}

std::uint32_t DSRecordLayout::getFirstPrintTimePlace(Origin origin) const
{
    auto places = getPlaces(SRPart::printTime);
    // The places of the levels go by level, so names and summaries alternate there. The search
    // therefore holds for origins up to groupName, which gives the start of the levels' places.
    auto first = std::ranges::partition_point(places, [&](const DSFieldPlace& place) { return place.origin < origin; });
    return static_cast<std::uint32_t>(first - places.begin());
}

bool keepsArrivalOrder(const RDGroupOptions& options) { return options.getSortDirection() == vxOriginalOrder; }

// --- Bound fields

DSBoundField& DSBoundField::operator=(const DSBoundField& other)
{
    m_field.set(other.get());
    // The remembered place belongs to the previous field; 0 matches no layout, so the next
    // findPlace looks the new field up.
    m_layout = 0;
    return *this;
}

void DSBoundField::bind(const DSRecordLayout& layout) const
{
    // An empty field gets a null place but still takes the number of the layout, so the lookup
    // isn't repeated for each record.
    m_place = m_field ? layout.find(*m_field) : nullptr;
    m_layout = layout.getSerialNumber();
}

KTCode DSBoundField::store(KTRecordArchive& archive) const { return storeFieldRef(archive, get()); }

KTCode DSBoundField::load(KTRecordArchive& archive)
{
    m_layout = 0;
    return loadFieldRef(archive, m_field, &isA<RDFieldDefinition>);
}

void DSBoundField::dependeeChanged(KTObject&, const KTChange& change)
{
    // Assigning an empty field also resets the layout number, so the place of the removed field is
    // not returned again.
    if (change.code == KTChange::goingAway)
        *this = DSBoundField();
}
