#include "Target.h"
#include "data/conversion/DBOlderQuery.h"
#include "data/conversion/DBOlderTables.h"
#include "ktlib/base/KTError.h"
#include "query/QERoot.h"

// The input is read as the database records of a report, and as a query file.
void readInput(std::span<const std::byte> input)
{
    const auto root = plat::makeObject<QERoot>();
    TLVDescriptor stream;
    if (OpenTLVBlock({input.begin(), input.end()}, stream).failed())
        return;
    if (KTResult<PreQEDatabaseInfo> info = readPreQEDatabaseInfo(stream); info.succeeded())
        (void)DBSmartLink::orderLinks(DBOlderTables::convert(*info, *root).links, {});
    (void)SeekToTLV(stream, 0);
    if (KTResult<QEQueryDefinition> query = convertOlderQuery(stream, *root); query.succeeded())
        (void)query->toText();
    KTRIgnoreError();
}
