/*
 * Turns references to fields into a name, a kind and a place in a list, and back. Storing asks
 * getFieldIndex for the place; loading reads the three parts and either resolves them at once in
 * putReference or queues them while m_pending is set. The free functions find the manager through
 * the report of the archive and pass the work on to it. Both directions must agree on the special
 * cases: the report's own formulas and the special variables that are written as a similar one.
 */
#include "reportdef/fieldmgr/RDFieldReferences.h"

#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/RDFieldIndexes.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDOlapFieldDefinitions.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

// The report's own formulas are in no list. Their index is their kind with this bit.
static constexpr std::uint16_t ownFormula = 0x8000;

// --- Places in the lists

KTResult<std::uint16_t> RDFieldManager::getFieldIndex(const RDFieldDefinition& field, Indexing indexing) const
{
    const RDFieldKind kind = field.getFieldKindCode();
    if (const auto* formula = castTo<RDFormulaFieldDefinition>(&field)) {
        const FLFormulaKind formulaKind = formula->getFormulaKind();
        // An own formula of kind 2 gets the index 0x8002, for example.
        if (m_report.getOwnFormula(formulaKind) == &field)
            return static_cast<std::uint16_t>(ownFormula | static_cast<std::uint16_t>(formulaKind));
    }

    auto visitPlaces = [&](auto visit) {
        std::size_t index = 0;
        for (const RDFieldDefinition* candidate : getFields(kind)) {
            // Stored places skip fields that aren't in the field set. If the second of three
            // fields is left out, the third has place 2 in memory but 1 in the file.
            const bool counts = indexing == Indexing::inMemory || isInFieldSet(*candidate);
            if (counts && visit(candidate, index))
                return;
            index += counts;
        }
    };
    std::optional<std::size_t> place;
    RDFieldIndexes* const indexes = indexing == Indexing::stored ? RDFieldIndexes::getCurrent() : nullptr;
    if (indexes) {
        std::optional<RDFieldIndexes::Places>& places = indexes->of(*this, kind);
        // The first question about a kind records the places of all its fields in one walk, and
        // later ones are only looked up. Without current indexes, each question walks the list
        // until the field is found.
        if (!places) {
            RDFieldIndexes::Places found;
            visitPlaces([&found](const RDFieldDefinition* candidate, std::size_t index) {
                found.emplace(candidate, index);
                return false;
            });
            places = std::move(found);
        }
        if (const auto known = places->find(&field); known != places->end())
            place = known->second;
    } else {
        visitPlaces([&](const RDFieldDefinition* candidate, std::size_t index) {
            if (candidate == &field)
                place = index;
            return candidate == &field;
        });
    }
    // A formula at place 0x8000 or above would be read back as one of the report's own, so
    // formulas have a lower limit than the other kinds.
    if (place && *place >= (kind == RDFieldKind::formula ? ownFormula : noIndex))
        return KTRStoreError(codes::fieldReferenceInvalid);
    return place ? static_cast<std::uint16_t>(*place) : noIndex;
}

RDFieldDefinition* RDFieldManager::getFieldByKindAndIndex(RDFieldKind kind, std::uint16_t index) const
{
    // This test must come before the one for own formulas, because noIndex has that bit set too.
    // The kind may come from a file and is checked against the number of kinds.
    if (index == noIndex || static_cast<std::size_t>(kind) >= fieldKindCount)
        return nullptr;
    if (kind == RDFieldKind::formula && (index & ownFormula))
        return m_report.getOwnFormula(static_cast<FLFormulaKind>(index & ~ownFormula));
    // The index is ignored here, and the field is created if it doesn't exist yet.
    if (kind == RDFieldKind::olapGridSummary)
        return &getOlapGridSummaryField(m_report.getFieldManager());
    return getField(kind, index);
}

bool RDFieldManager::isExtendedSpecialVarField(const RDFieldDefinition& field)
{
    return isA<RDSpecialVarFieldDefinition>(field)
        && field.getSpecialVariableKind() >= RDSpecialVarFieldDefinition::horizontalPageNumber;
}

// --- References in records

KTCode RDFieldManager::storeFieldRef(KTRecordArchive& archive, const RDFieldDefinition* field) const
{
    const RDFieldDefinition* written = field;
    if (field && isExtendedSpecialVarField(*field)) {
        const bool isText = field->getValueType() == RDValueType::string;
        // The substitute has the same sort of value, text or not. Only its place is written; name
        // and kind below remain those of the real field, so that putReference can find it again.
        written = findSpecialVarField(
            isText ? RDSpecialVarFieldDefinition::fileAuthor : RDSpecialVarFieldDefinition::pageNumber);
    }
    std::uint16_t index = noIndex;
    if (written)
        index = TRY(getFieldIndex(*written, Indexing::stored));
    // No field is written as an empty name, the zero kind and noIndex, the pattern that
    // areEmptyFieldRefs looks for.
    TRY(archive.store(field ? field->getFormulaName() : KTString()));
    TRY(archive.storeEnum(field ? field->getFieldKindCode() : RDFieldKind()));
    return archive.store(index);
}

KTCode RDFieldManager::loadFieldRef(KTRecordArchive& archive, RDFieldSlot* slot, KTClassTest isExpected)
{
    KTString name; // for readers of the file, but for one case
    PendingReference reference {slot, isExpected, {}, noIndex, {}};
    TRY(archive.load(name));
    TRY(archive.loadEnum(reference.kind));
    TRY(archive.load(reference.index));
    if (reference.kind == RDFieldKind::specialVar)
        reference.specialVarName = std::move(name);
    if (!m_pending)
        return putReference(reference);
    // The slot is kept by address, so it must stay where it is until the reference is resolved.
    m_pending->push_back(std::move(reference));
    return success;
}

KTCode RDFieldManager::putReference(const PendingReference& reference) const
{
    RDFieldDefinition* field = getFieldByKindAndIndex(reference.kind, reference.index);
    // noIndex is a valid reference to nothing. Any other index must lead to a field.
    if (!field && reference.index != noIndex)
        return KTRStoreError(codes::versionMismatch);
    if (field && !reference.specialVarName.isEmpty()) { // which may be one that is written as a similar one
        for (RDFieldDefinition* candidate : getFields(RDFieldKind::specialVar)) {
            // If no extended field has the stored name, the similar field found by index is kept.
            if (isExtendedSpecialVarField(*candidate) && candidate->getFormulaName() == reference.specialVarName)
                field = candidate;
        }
    }
    const bool suits = field && reference.isExpected(*field);
    // A field of an unexpected class empties the slot without an error. A skipped reference has no
    // slot, so only the existence of its field was checked.
    if (reference.slot)
        reference.slot->setField(suits ? field : nullptr);
    return success;
}

// The manager of the report that the archive is about.
static RDFieldManager* getManager(const KTRecordArchive& archive)
{
    RDReportDefinition* report = RDReportDefinition::of(archive);
    return report ? &report->getFieldManager() : nullptr;
}

KTCode storeFieldRef(KTRecordArchive& archive, const RDFieldDefinition* field)
{
    RDFieldManager* manager = getManager(archive);
    return manager ? manager->storeFieldRef(archive, field) : KTRStoreError(codes::notSupported);
}

KTCode loadFieldRef(KTRecordArchive& archive, RDFieldSlot& slot, KTClassTest isExpected)
{
    RDFieldManager* manager = getManager(archive);
    return manager ? manager->loadFieldRef(archive, &slot, isExpected) : KTRStoreError(codes::notSupported);
}

KTCode passFieldRef(KTRecordArchive& archive)
{
    RDFieldManager* manager = getManager(archive);
    return manager ? manager->loadFieldRef(archive, nullptr, &isA<RDFieldDefinition>)
                   : KTRStoreError(codes::notSupported);
}

bool areEmptyFieldRefs(std::span<const std::byte> stored)
{
    for (; stored.size() >= leastFieldRefSize; stored = stored.subspan(leastFieldRefSize)) {
        if (std::memcmp(stored.data(), "\0\0\0\0\0\0\0\0\xFF\xFF", leastFieldRefSize) != 0)
            return false;
    }
    // Bytes left over make the answer false: 20 bytes can be two empty references, 25 can't. An
    // empty span counts as true.
    return stored.empty();
}

void dumpFieldRef(KTString& out, const RDFieldDefinition* field) { out += field ? field->getFormulaForm() : u"none"; }
