/*
 * Notes once what a summary field asks for and gives each summary its place in the state that is
 * kept while records are totalled. The constructor copies the settings out of the field
 * definition. DSSummaryInfoList::add then looks up the operation and hands out numbers, a text or
 * a list from running counts. Those counts end up as the sizes that the state needs, so the places
 * depend on the order of adding.
 */
#include "print/totaller/DSSummaryInfo.h"

#include "interfaces/Enumerations.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "print/totaller/DSSummaryOperations.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

using Storage = DSSummaryInfo::Storage;

// isPercentage reads the member resultType. That works because the header declares resultType
// first: members are initialised in the order of declaration, not in the order written here.
DSSummaryInfo::DSSummaryInfo(RDSummaryFieldDefinitionBase& field, KTCase comparison)
    : summaryField(&field)
    , summarizedField(field.getSummarizedField())
    , operation(field.getOperation())
    , parameter(field.getOperationParameter())
    , resultType(field.getValueType())
    , letterCase(comparison)
    , isAcrossHierarchy(field.getHierarchicalType() == vxSummaryAcrossHierarchy)
    , isPercentage(field.isPercentage() && resultType == RDValueType::number)
    , baseLevel(field.getPercentageLevel())
{
    if (summarizedField) {
        inputType = summarizedField->getValueType();
        restartsWithEachRecord =
            isA<RDRunningTotalFieldDefinition>(*summarizedField) || summarizedField->dependsOnRunningTotals();
    }
    // Only operations that take pairs get a second field, so one that is set for another operation
    // can't make equal totals differ in isSameTotalAs.
    if (const DSSummaryOperation* row = findSummaryOperation(operation); row && row->needsSecondValue) {
        secondField = field.getSecondField();
        secondType = secondField ? secondField->getValueType() : RDValueType::none;
    }
}

bool DSSummaryInfo::isSameTotalAs(const DSSummaryInfo& other) const
{
    return summarizedField == other.summarizedField && secondField == other.secondField && operation == other.operation
        && parameter == other.parameter;
}

// Medians, percentiles, modes and distinct counts of one field need the same values, so one list serves them all.
static bool canShareList(const DSSummaryInfo& a, const DSSummaryInfo& b)
{
    auto keepsAllValues = [](const DSSummaryInfo& info) {
        return info.operation != RDSummaryOperation::nthLargest && info.operation != RDSummaryOperation::nthSmallest
            && !isA<RDRunningTotalFieldDefinition>(*info.summaryField);
    };
    // Here a is already in the list, while b has no storage yet. Only an owner is accepted, so a
    // sharer is never taken for one.
    return a.storage == Storage::ownList && keepsAllValues(a) && keepsAllValues(b)
        && a.summarizedField == b.summarizedField && a.valueSource == b.valueSource
        && a.isAcrossHierarchy == b.isAcrossHierarchy;
}

KTCode DSSummaryInfoList::add(DSSummaryInfo info)
{
    const DSSummaryOperation* operation = findSummaryOperation(info.operation);
    if (!operation)
        return KTRStoreError(codes::memoryFull);
    const bool isExtreme =
        info.operation == RDSummaryOperation::maximum || info.operation == RDSummaryOperation::minimum;
    // A failure has returned by now and left the counts untouched. A sum and then an average, with
    // three numbers each, start at 0 and 3 and bring the count to 6.
    info.firstNumber = m_numberCount;
    info.numberCount = operation->numberCount;
    m_numberCount += info.numberCount;
    if (operation->pick) {
        auto owner =
            std::ranges::find_if(m_infos, [&](const DSSummaryInfo& other) { return canShareList(other, info); });
        info.storage = owner == m_infos.end() ? Storage::ownList : Storage::sharedList;
        // A sharer takes the owner's slot without raising the count: a median and then a mode of
        // one field both get slot 0 of a single list.
        info.slot = owner == m_infos.end() ? m_listCount++ : owner->slot;
    } else if (isExtreme && isTextType(info.inputType)) {
        // A text doesn't fit into the numbers, though those of the operation stay reserved.
        // Counting texts needs no text slot.
        info.storage = Storage::text;
        info.slot = m_textCount++;
    } else {
        info.storage = Storage::numbers;
    }
    m_infos.push_back(info);
    return success;
}

std::optional<std::size_t> DSSummaryInfoList::indexOf(const RDFieldDefinition& summaryField) const
{
    for (std::size_t i = 0; i < m_infos.size(); ++i) {
        // A private copy names a field too, but finding it would give that field the value of a
        // percentage's base.
        if (m_infos[i].summaryField.get() == &summaryField && !m_infos[i].isPrivateCopy)
            return i;
    }
    return std::nullopt;
}
