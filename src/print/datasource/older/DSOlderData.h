#pragma once

#include "ktlib/calendar/KTCalendar.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/records/SRDataSourceRecord.h"
#include "print/saveddata/SRSavedRecords.h"

class DataSourceManager;
class KTArchive;
struct RDOldSavedData;

// What is kept of one data source of a report of version 6 or before: the values that came from the database. Formula
// values, order and totals are made again from them, since today's rules for these are others.
struct DSOlderData {
    // A data source of a subreport that was read for this one.
    struct Attachment {
        RDReportDocument* document;
        std::variant<std::int16_t, DSDataSourceParameters> key; // its position among the stored ones, or its values
    };

    DSDataSourceParameters parameters {nullptr};
    std::unique_ptr<SRSavedRecords> records; // null if it had none or only a part of them, or was a drill-down
    SRDataSourceRecord constants;
    KTDate date = noDate;
    KTTime time = noTime;
    std::vector<Attachment> attachments;
};

// Reads a stream "DataSource%d" of versions 5 and 6, and the streams that it names.
KTResult<DSOlderData> loadV60DataSource(KTArchive&, DataSourceManager&);
// Reads one entry of their "ReportParametersStream". Returns null for an empty one.
KTResult<std::unique_ptr<DSReportParameters>> loadV60ReportParameters(KTArchive&, RDReportDocument&);
// Converts the records of a report from before version 5.
KTResult<DSOlderData> convertOldSavedData(RDOldSavedData&, DataSourceManager&);
