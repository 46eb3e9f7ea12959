#pragma once

#include "reportdef/format/instances/RDFieldFormatInstance.h"

// Formats in the settings, section "NewObject": "NumericDecimalPlaces = 3". What isn't there stays as it is, and
// so does what has a value that isn't known.
void readNewObjectFormat(std::u16string_view prefix, RDCommonFieldFormatInstance&);
void readNewObjectFormat(std::u16string_view prefix, RDNumericFieldFormatInstance&);
void readNewObjectFormat(std::u16string_view prefix, RDBooleanFieldFormatInstance&);
void readNewObjectFormat(std::u16string_view prefix, RDDateFieldFormatInstance&);
void readNewObjectFormat(std::u16string_view prefix, RDTimeFieldFormatInstance&);
void readNewObjectFormat(std::u16string_view prefix, RDDateTimeFieldFormatInstance&);
void readNewObjectFormat(std::u16string_view prefix, RDStringFieldFormatInstance&);

// Whether the locale that was asked for also names the currency, not that of the user.
bool useCurrencySymbolFromClient();
