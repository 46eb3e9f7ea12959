#pragma once

#include "ktlib/base/KTResult.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"

// How the fields of each kind are stored in the field set of a report file. The rows are in the order of their records.
struct RDFieldRecordRow {
    RDFieldKind kind;
    std::uint16_t newestVersion; // of the record that is read
    std::unique_ptr<RDFieldDefinition> (*create)(RDFieldManager&); // an empty field, to be loaded
};
std::span<const RDFieldRecordRow> getFieldRecordRows();

// Loads the next field of that kind. A failure leaves no field behind.
KTResult<std::unique_ptr<RDFieldDefinition>> loadField(KTRecordArchive&, const RDFieldRecordRow&, RDFieldManager&);
