#pragma once

#include "export/interface/QPLayoutRecords.h"

// Returns a name for a column of the field's values: "amount" for {orders.amount}.
std::u16string getColumnName(const QPFFieldRecord&);
