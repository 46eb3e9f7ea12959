#include "Target.h"

#include <gtest/gtest.h>

#include "reportdef/TestSection.h"

// Loads the objects of a section one after the other, and writes them again for files and for pages.
void readInput(std::span<const std::byte> input)
{
    TestReport report;
    report.database.add(u"Orders", u"Amount", RDValueType::number, 8);
    report.database.add(u"Orders", u"City", RDValueType::string, 60);
    (void)report.databaseField(u"Orders.Amount").getName();
    (void)report.databaseField(u"Orders.City").getName();
    (void)report.condition(RDFormattingKind::suppressObject, RDResultKind::boolean, u"{Orders.Amount} > 5").getName();
    RDSection& section = report.details();
    TestArchive archive(report, input);
    while (true) {
        auto object = loadReportObject(archive.archive, section);
        if (object.failed())
            break;
        section.addObject(object.take());
    }
    TestArchive copy(report);
    for (const std::unique_ptr<RDReportObject>& object : section.getObjects()) {
        (void)object->finishLoading();
        (void)object->getToolTipText();
        (void)object->dump();
        (void)object->store(copy.toWrite());
        (void)object->storeEarlierFormat(copy.toWrite());
    }
}
