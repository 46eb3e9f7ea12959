#pragma once

#include "values/RDFieldFormatInstance.h"

// These read formats from section "NewObject" of the settings, such as "NumericDecimalPlaces = 3". A property whose
// setting is missing or has an unknown value is left unchanged.
void readNewObjectFormat(std::u16string_view prefix, RDCommonFieldFormatInstance&);
void readNewObjectFormat(std::u16string_view prefix, RDNumericFieldFormatInstance&);
void readNewObjectFormat(std::u16string_view prefix, RDBooleanFieldFormatInstance&);
void readNewObjectFormat(std::u16string_view prefix, RDDateFieldFormatInstance&);
void readNewObjectFormat(std::u16string_view prefix, RDTimeFieldFormatInstance&);
void readNewObjectFormat(std::u16string_view prefix, RDDateTimeFieldFormatInstance&);
void readNewObjectFormat(std::u16string_view prefix, RDStringFieldFormatInstance&);

// Returns whether the currency symbol comes from the requested locale instead of the user's.
bool useCurrencySymbolFromClient();
