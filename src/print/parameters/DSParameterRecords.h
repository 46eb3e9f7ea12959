#pragma once

#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/base/KTResult.h"

class DSGroupPath;
class RDReportDocument;

// What the stored forms of this library share.

enum class DSParameterRecord : std::uint16_t {
    endOfStream = 2, // searches for a record stop here
    parameterSet = 48,
    drillDown = 50,
    endOfParameterSet = 51,
    reportParameters = 59,
    endOfReportParameters = 60,
    alerts = 119,
};
inline constexpr std::uint16_t parameterRecordVersion = 0x0701;

KTCode openParameterRecord(KTRecordArchive&, DSParameterRecord, std::uint16_t newestVersion = parameterRecordVersion);
KTCode storeEndRecord(KTRecordArchive&, DSParameterRecord);
KTCode loadEndRecord(KTRecordArchive&, DSParameterRecord);

KTCode storeGroupPath(KTRecordArchive&, const DSGroupPath&);
KTCode loadGroupPath(KTRecordArchive&, DSGroupPath&);

// A reference to the archive's document or to one of its subreports.
KTCode storeDocumentRef(KTRecordArchive&, const RDReportDocument*);
KTResult<RDReportDocument*> loadDocumentRef(KTRecordArchive&);
