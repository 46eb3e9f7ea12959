#pragma once

#include "ktlib/base/Geometry.h"
#include "ktlib/base/KTString.h"

struct KTRecordLayout;

// The layout of the details in a label or multi-column report.
struct RDReportInformation {
    enum class Direction : std::int32_t { acrossThenDown = 0, downThenAcross = 1 };

    KTString labelName; // these two name the type of label
    KTString labelDescription;
    Twips detailWidth = 0;
    Twips detailHeight = 0; // of a label
    Twips horizontalGap = 0;
    Twips verticalGap = 0;
    Direction direction = Direction::downThenAcross;
    bool formatsGroupsInColumns = false;
    bool operator==(const RDReportInformation&) const = default;

    static KTRecordLayout layout();
};
