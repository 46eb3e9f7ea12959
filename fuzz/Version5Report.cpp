#include "Target.h"
#include "lumo/Engine.h"
#include "older/ArchivedReport.h"

// Loads the input as the stream "Contents" of a report of version 5, beside an intact database and saved data.
void readInput(std::span<const std::byte> input)
{
    startEngine();
    RDReportDocument document;
    ArchivedReport("sales.db").store(*document.getStorage(), Bytes().add(input));
    storeSavedSales(document);
    (void)document.loadContents(false);
}
