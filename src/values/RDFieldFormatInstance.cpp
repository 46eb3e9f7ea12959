#include "values/RDFieldFormatInstance.h"

// --- Numbers

// The codes of rounding count downwards: 1 keeps 10 decimals, 11 none, 12 rounds to tens.
static constexpr int codeOfNoDecimals = vxRoundToUnit;

int RDNumericFieldFormatInstance::decimalsOfRounding(VXRoundingType type)
{
    return type >= 0 && type < codeOfNoDecimals ? codeOfNoDecimals - type : 0;
}

void RDNumericFieldFormatInstance::setDecimalPlaces(std::int64_t decimals)
{
    decimalPlaces = static_cast<std::uint16_t>(std::clamp<std::int64_t>(decimals, 0, mostDecimalPlaces));
    if (decimalsOfRounding(roundingType) > decimalPlaces)
        roundingType = static_cast<VXRoundingType>(codeOfNoDecimals - decimalPlaces);
}

void RDNumericFieldFormatInstance::setRoundingType(VXRoundingType type)
{
    roundingType = type == 0 ? static_cast<VXRoundingType>(codeOfNoDecimals - decimalPlaces) : type;
    decimalPlaces = std::max(decimalPlaces, static_cast<std::uint16_t>(decimalsOfRounding(roundingType)));
}

void RDNumericFieldFormatInstance::showAndRoundTo(int decimals)
{
    roundingType = vxRoundToTenBillionth;
    setDecimalPlaces(decimals);
}

bool RDNumericFieldFormatInstance::isCurrencyLeading() const
{
    return currencyPosition == vxLeadingCurrencyInsideNegative || currencyPosition == vxLeadingCurrencyOutsideNegative;
}

bool RDNumericFieldFormatInstance::isCurrencyInsideNegative() const
{
    return currencyPosition == vxLeadingCurrencyInsideNegative || currencyPosition == vxTrailingCurrencyInsideNegative;
}

void RDNumericFieldFormatInstance::setCurrencyPosition(bool leading, bool insideNegative)
{
    if (leading)
        currencyPosition = insideNegative ? vxLeadingCurrencyInsideNegative : vxLeadingCurrencyOutsideNegative;
    else
        currencyPosition = insideNegative ? vxTrailingCurrencyInsideNegative : vxTrailingCurrencyOutsideNegative;
}
