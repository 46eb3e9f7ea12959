#include "Target.h"

#include <gtest/gtest.h>

#include "reportdef/TestFieldSet.h"
#include "reportdef/TestReport.h"

// Loads the fields of a report, compiles what is used, and writes them again.
void readInput(std::span<const std::byte> input)
{
    TestReport report;
    report.database.add(u"Orders", u"Amount", RDValueType::number, 8);
    report.database.add(u"Orders", u"City", RDValueType::string, 60);
    TestArchive archive(report, input);
    if (loadFieldSet(report, archive.archive).failed())
        return;
    endChange(report);
    TestArchive copy(report);
    (void)report.fields().storeFieldSet(copy.toWrite());
}
