#include "Target.h"
#include "ktlib/archive/TLVDescriptor.h"
#include "lumo/Engine.h"
#include "older/tagged/RDOldReportFile.h"
#include "reportdef/containers/document/RDReportDocument.h"

// Converts the input as the tagged records of a report from before version 5.
void readInput(std::span<const std::byte> input)
{
    startEngine();
    RDReportDocument document;
    TLVDescriptor records;
    if (OpenTLVBlock({input.begin(), input.end()}, records).succeeded())
        (void)convertOldReportContents(document, records, nullptr, false);
}
