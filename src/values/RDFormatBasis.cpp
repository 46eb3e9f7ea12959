/*
 * Folds integer types into int32s and text types into string, so that equality compares whole
 * groups.
 */
#include "values/RDFormatBasis.h"

RDFormatBasis::RDFormatBasis(RDValueType type, Unit unit)
    : type(isIntegerType(type) ? RDValueType::int32s
            : isTextType(type) ? RDValueType::string
                               : type)
    , unit(unit)
{
}
