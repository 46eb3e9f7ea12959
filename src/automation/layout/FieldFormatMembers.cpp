/*
 * Changes a field's format by copying the one in effect, editing the copy and handing it to
 * installFormat, so the present format is never edited in place. Rows supply the checks and
 * conversions for single properties, while the system defaults and line spacing have their own
 * paths because they touch several values at once. setRow and setLineSpacing succeed without
 * installFormat when nothing would change.
 */
#include "automation/layout/FieldFormatMembers.h"

#include "values/RDDefaultFieldFormats.h"

// The field's type picks between the two parts that hold number properties. Other families are
// looked up by getFamily and the result is dereferenced, so the family must belong to a listed
// part.
static RDFormatOptionsBase* findPart(RDFieldFormat& format, RDFormatFamily family, RDValueType type)
{
    if (family == RDFormatFamily::number)
        return type == RDValueType::currency ? &format.currency : &format.number;
    const std::initializer_list<RDFormatOptionsBase*> parts = {
        &format.common, &format.boolean, &format.date, &format.time, &format.dateTime, &format.string};
    return *std::ranges::find(parts, family, &RDFormatOptionsBase::getFamily);
}

bool FieldFormatMembers::isFieldFormatPart(RDFormatFamily family)
{
    // Depends on the order of the enumerators between common and dateTime.
    return family >= RDFormatFamily::common && family <= RDFormatFamily::dateTime;
}

RDFormatOptionsBase& FieldFormatMembers::getPart(RDFieldFormat& format, RDFormatFamily family) const
{
    return *findPart(format, family, getFormattedType());
}

const RDFormatOptionsBase& FieldFormatMembers::getPart(RDFormatFamily family) const
{
    return getPart(const_cast<RDFieldFormat&>(getFormat()), family);
}

KTCode FieldFormatMembers::setRow(const FormatRow& row, const VCOMValue& value)
{
    std::optional<VCOMValue> prepared = TRY(row.prepare(getPart(row.place), value));
    // Putting the present value still counts as a change here if it stops the field from following
    // the system defaults.
    const bool endsDefaults = row.endsDefaults == always && getUseSystemDefaults();
    if (!prepared && !endsDefaults)
        return success;
    RDFieldFormat format = getFormat();
    if (prepared)
        row.write(getPart(format, row.place), *prepared);
    if (row.endsDefaults == always)
        format.markCustomised(getFormattedType());
    const KTCode code = installFormat(format);
    // A refusal matters only if a value was to be written. When the put would merely have ended
    // the defaults, the stored error is cleared and the host sees success.
    if (prepared || code.succeeded())
        return code;
    KTRIgnoreError(); // the present value is never refused
    return success;
}

KTCode FieldFormatMembers::setUseSystemDefaults(bool uses)
{
    RDFieldFormat format = getFormat();
    RDFieldFormatInstance& values = format.change();
    values.common.useSystemDefaults = uses;
    if (uses) {
        const RDDefaultFieldFormats& defaults = RDDefaultFieldFormats::getInstance();
        const RDValueType type = getFormattedType();
        // Both are read before applyUserDefaultFormat, which works on the same values and may
        // replace them.
        const bool hadSymbol = values.currency.currencySymbolType != vxCSTNoSymbol;
        const VXDateWindowsDefaultType dateType = values.date.windowsDefaultType;
        defaults.applyUserDefaultFormat(values, type);
        if (type == RDValueType::number && !hadSymbol)
            values.number.currencySymbolType = vxCSTNoSymbol;
        // A date field that used the Windows long or short date gets the locale's format of that
        // same length.
        if (type == RDValueType::date && dateType == vxUseWindowsLongDate)
            copyTypedFieldFormat(defaults.getLocaleLongDateFormats(), values, type);
        else if (type == RDValueType::date && dateType == vxUseWindowsShortDate)
            copyTypedFieldFormat(defaults.getLocaleFormats(), values, type);
    }
    return installFormat(format);
}

KTCode FieldFormatMembers::checkDateDefaultType(VXDateWindowsDefaultType type)
{
    return type >= vxUseWindowsLongDate && type <= vxNotUsingWindowsDefaults ? success : refusals::invalidArgument;
}

// --- Line spacing

static double getSpacingUnit(VXLineSpacingType type)
{
    return type == vxMultipleSpacing ? RDStringFieldFormatInstance::singleSpacing : 1;
}

double lineSpacingToNumber(std::uint32_t stored, VXLineSpacingType type) { return stored / getSpacingUnit(type); }

KTResult<std::uint32_t> lineSpacingFromNumber(double spacing, VXLineSpacingType type)
{
    double stored = spacing * getSpacingUnit(type);
    // NaN fails both comparisons and is refused too. The test must precede the cast, which is
    // undefined for values outside the target type.
    const bool fits = stored >= 0 && stored <= INT32_MAX;
    if (!fits || (type != vxMultipleSpacing && type != vxExactSpacing))
        return refusals::invalidArgument;
    // Drops the fraction: an exact spacing of 12.7 is kept as 12, while a multiple spacing of 1.5
    // becomes 98304.
    return static_cast<std::uint32_t>(stored);
}

double FieldFormatMembers::getLineSpacing() const
{
    return lineSpacingToNumber(getFormat().string->lineSpacing, getLineSpacingType());
}

KTCode FieldFormatMembers::setLineSpacing(double spacing, VXLineSpacingType type)
{
    const std::uint32_t stored = TRY(lineSpacingFromNumber(spacing, type));
    if (type == getLineSpacingType() && stored == getFormat().string->lineSpacing)
        return success;
    RDFieldFormat format = getFormat();
    format.string.change().lineSpacing = stored;
    format.string.change().lineSpacingType = type;
    return installFormat(format);
}
