#pragma once

#include "export/interface/QPLayoutRecords.h"
#include "print/format/PFAreaInfoCache.h"
#include "reportdef/Forward.h"

class RDParagraphElement;

// A field whose values a plug-in may ask for.
struct ExportField {
    DSBoundField bound;
    PFReportObjectInfo::ValueRule rule;
};

// What a record describes. It lies behind the record, where plug-ins don't look.
struct ExportSource {
    RDReportObject* object = nullptr;
    const RDParagraphElement* element = nullptr; // of the text object
    const ExportField* field = nullptr;
    bool remembersValues = false; // the field's format depends on what it showed before
    RDArea* area = nullptr;
    RDSection* section = nullptr; // null for a whole area
    bool isAreaLayout = false; // the format stands for the area and all its sections
};

template <typename Record>
struct WithSource : Record {
    ExportSource source;
};

template <typename Record>
const ExportSource& sourceOf(const Record& record)
{
    return static_cast<const WithSource<Record>&>(record).source;
}
