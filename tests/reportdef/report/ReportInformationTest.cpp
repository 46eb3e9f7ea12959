/*
 * Stores report information whose four numbers all differ, one of them negative, and loads it
 * again, so that a swapped number or a lost sign makes the two unequal.
 */
#include "reportdef/report/RDReportInformation.h"

#include "reportdef/TestReport.h"

TEST(ReportInformation, comesBackFromItsRecord)
{
    TestReport report;
    RDReportInformation information {
        u"first", u"second", 1, -2, 3, 4, RDReportInformation::Direction::acrossThenDown, true};
    TestArchive archive(report);
    ASSERT_TRUE(storeRecord(archive.toWrite(), information).succeeded());
    RDReportInformation loaded;
    ASSERT_TRUE(loadRecord(archive.toRead(), loaded).succeeded());
    EXPECT_EQ(loaded, information) << dumpRecord(loaded).toUtf8();
}
