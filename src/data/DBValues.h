#pragma once

#include "data/Forward.h"
#include "interfaces/Enumerations.h"
#include "query/QETableLink.h"
#include "reportdef/fieldmgr/totals/RDSummarySettings.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"

// Conversions between the values and codes of the report engine and those of the query engine.

// --- Types and codes
RDValueType engineTypeToValueType(QEType); // exact and 64-bit numbers become `number`
QEType valueTypeToEngineType(RDValueType); // `unknown` for types that the query engine lacks
std::optional<QEAggregate> summaryTypeToEngineAggregate(RDSummaryOperation);

struct DBJoin {
    QELinkOperator linkOperator = QELinkOperator::equal;
    QEJoin kind = QEJoin::inner;
    bool operator==(const DBJoin&) const = default;
};
DBJoin linkJoinTypeToEngine(VXLinkJoinType);
VXLinkJoinType engineToLinkJoinType(DBJoin); // vxJTAdvance for a pair that has no type of its own

// --- Values. Dates are shifted by the setting "NumberOfYearToShift" in both directions.
std::int32_t getYearShiftInDays(); // subtracted from the dates that are read

// Returns an empty Variant for a null pointer, and for memos and blobs.
plat::Variant valueToVariant(const void* value, RDValueType);
// Takes the types that parameters can have. Returns no bytes for an empty or null Variant.
KTResult<RDValueBytes> variantToValue(plat::Variant, RDValueType);
// Returns a QERange. `bounds` holds the bits of VXRangeInfo; a null pointer is an open end.
plat::Variant rangeValueToEngineObject(const void* low, const void* high, std::uint32_t bounds, RDValueType);
// Returns nothing, one value or range, or an array of several.
plat::Variant parameterValueToVariant(const DSPromptingVarValue&);

// Writes "2024/01/31 13:05:59.25", the text of a date-time that the report reads as a string, without a terminator.
inline constexpr std::size_t momentTextLength = 22;
inline constexpr std::uint32_t momentTextSize = (momentTextLength + 1) * sizeof(char16_t); // of a field with such texts
void writeMomentText(const QEMoment&, std::span<char16_t, momentTextLength>);
// Whether a field that the report reads as a string may arrive as a date-time.
inline bool mayHoldMoments(const QEField& field)
{
    return field.getType() == QEType::dateTime || field.getType() == QEType::unknown;
}
// Whether texts lose their trailing blanks when they are read (the setting "TrimTrailingSpace").
bool trimsTrailingSpace();
