#pragma once

#include "reportdef/format/RDAdornmentTypeInstance.h"
#include "reportdef/format/RDReportObjectFormat.h"
#include "values/RDValueType.h"

// The format and the border with which a new object for a value of the type begins. They are read from settings such as
// "CurrencyHorizontalAlignment" and "TextTopLineStyle" in the section "NewObject". Both return null for types that are
// not shown as text.
const RDReportObjectFormatInstance* getObjectFormatDefaults(RDValueType);
const RDAdornmentTypeInstance* getBorderDefaults(RDValueType);
