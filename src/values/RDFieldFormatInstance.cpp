/*
 * Keeps a number's shown decimals and its rounding in step, and splits the position of a currency
 * symbol into two yes-or-no answers and back. Both setters leave a rounding that keeps no more
 * decimals than are shown.
 */
#include "values/RDFieldFormatInstance.h"

// --- Numbers

// The codes of rounding count downwards: 1 keeps 10 decimals, 11 none, 12 rounds to tens.
static constexpr int codeOfNoDecimals = vxRoundToUnit;

int RDNumericFieldFormatInstance::decimalsOfRounding(VXRoundingType type)
{
    return type >= 0 && type < codeOfNoDecimals ? codeOfNoDecimals - type : 0;
}

static VXRoundingType roundingTo(int decimals) { return static_cast<VXRoundingType>(codeOfNoDecimals - decimals); }

void RDNumericFieldFormatInstance::setDecimalPlaces(std::int64_t decimals)
{
    decimalPlaces = static_cast<std::uint16_t>(std::clamp<std::int64_t>(decimals, 0, mostDecimalPlaces));
    // A choice that is too fine for now stays in chosenRounding and returns with more places: with
    // 3 places and 9 chosen (2 decimals), going to 1 place rounds with 10, and going back to 3
    // rounds with 9.
    const bool isCoarser = chosenRounding != 0 && decimalsOfRounding(chosenRounding) <= decimalPlaces;
    roundingType = isCoarser ? chosenRounding : roundingTo(decimalPlaces);
}

void RDNumericFieldFormatInstance::setRoundingType(VXRoundingType type)
{
    const VXRoundingType toShownPlaces = roundingTo(decimalPlaces);
    // Choosing exactly the shown places counts as no choice, so the rounding follows later changes
    // of the places.
    chosenRounding = type == toShownPlaces ? VXRoundingType() : type;
    roundingType = type == 0 ? toShownPlaces : type;
    decimalPlaces = std::max(decimalPlaces, static_cast<std::uint16_t>(decimalsOfRounding(roundingType)));
}

void RDNumericFieldFormatInstance::showAndRoundTo(int decimals)
{
    // Without this, an older, coarser choice would survive setDecimalPlaces.
    chosenRounding = {};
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
