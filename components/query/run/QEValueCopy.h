#pragma once

#include "query/base/QEBlock.h"
#include "query/run/QERowset.h"

// Converts one value of a block into the report engine's form and writes it to the binding. Returns false if the value
// can't be converted to the binding's type.
using QEValueCopy = bool (*)(const QEBlockColumn&, std::size_t row, const QEBinding&);

// Chooses the conversion once for a column. Returns null for types that have no fixed size.
QEValueCopy QEChooseCopy(QEStorage, QEType);

KTString QETextOf(const QEBlockColumn&, std::size_t row); // the same in every locale
