#pragma once

#include "formulas/report/FLReportInterface.h"

// The record for which a formula runs, and what formatting formulas may ask for besides.
struct RDEvaluation {
    KTRef<FLRecordContext> record; // null: conditions have nothing to decide on, and plain values apply
    FLDataValue* currentFieldValue = nullptr;
    FLGridContext* grid = nullptr;
};
