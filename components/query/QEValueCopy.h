#pragma once

#include "query/QERowset.h"
#include "query/base/QEBlock.h"

// Puts the value of a block's row into its place in the engine's own form. False: it isn't one of the place's type.
using QEValueCopy = bool (*)(const QEBlockColumn&, std::size_t row, const QEBinding&);

// Chosen once for a column and its place. Null when values of such a type don't go into places of a fixed size.
QEValueCopy QEChooseCopy(QEStorage, QEType);

KTString QETextOf(const QEBlockColumn&, std::size_t row); // the same in every locale
