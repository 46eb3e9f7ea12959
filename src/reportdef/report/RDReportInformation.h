#pragma once

#include "ktlib/base/KTString.h"

struct KTRecordLayout;

// Values that the report definition keeps as they are.
struct RDReportInformation {
    KTString firstText;
    KTString secondText;
    std::int32_t firstNumber = 0;
    std::int32_t secondNumber = 0;
    std::int32_t thirdNumber = 0;
    std::int32_t fourthNumber = 0;
    std::int32_t kind = 1;
    std::int16_t flag = 0;
    bool operator==(const RDReportInformation&) const = default;

    static const KTRecordLayout& layout();
};
