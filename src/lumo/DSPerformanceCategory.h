#pragma once

#include "ktlib/base/KTString.h"

class RDReportDocument;

struct DSPerformanceRow {
    KTString item;
    KTString value;
    KTString units;
    KTString comments;
};

// One table of what a report tells about its size and speed.
struct DSPerformanceCategory {
    const RDReportDocument* document = nullptr;
    KTString title;
    std::vector<DSPerformanceRow> rows;
};

// Returns the categories of a document, followed by those of its subreports.
std::vector<DSPerformanceCategory> getPerformanceInformation(RDReportDocument&);
void logPerformanceInformation(RDReportDocument&); // if diagnostic logging is on
