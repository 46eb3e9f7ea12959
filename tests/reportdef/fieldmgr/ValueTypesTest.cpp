#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

TEST(ValueTypes, haveNamesAndSizes)
{
    struct Case {
        int type;
        const char16_t* name;
        std::uint32_t parameterSize;
        std::uint32_t sizeFromFile; // in place of 1, which no text and no date can have
    };
    for (const Case& one : std::initializer_list<Case> {{0, u"int8sField", 0, 1}, {7, u"currencyField", 8, 8},
             {9, u"dateField", 4, 4}, {11, u"stringField", mostTextBytes, 2}, {13, u"persistentMemoField", 0, 2},
             {14, u"blobField", 0, 1}, {15, u"dateTimeField", 8, 8}, {16, u"unknownField", 0, 1},
             {24, u"chartField", 0, 1}, {250, u"sameAsInputField", 0, 1}, {-1, u"unknownField", 0, 1}}) {
        auto type = static_cast<RDValueType>(one.type);
        EXPECT_EQ(getValueTypeName(type), one.name) << one.type;
        EXPECT_EQ(getParameterValueSize(type), one.parameterSize) << one.type;
        EXPECT_EQ(correctValueSize(type, 1), one.sizeFromFile) << one.type;
    }
    EXPECT_EQ(correctValueSize(RDValueType::persistentMemo, 0), mostTextBytes); // of any length
}

// What a file tells of a length decides on no buffer.
TEST(ValueTypes, valuesAreAsLongAsTheirType)
{
    TestReport report;
    for (std::uint32_t length : {8U, 4U, UINT32_MAX}) {
        TestArchive archive(report);
        EXPECT_TRUE(archive.toWrite().startRecord(RecordType {1}, 0x0700, 1).succeeded());
        EXPECT_TRUE(archive.archive.store(length).succeeded());
        EXPECT_TRUE(archive.archive.store(250.0).succeeded());
        EXPECT_TRUE(archive.archive.endRecord().succeeded());

        std::uint16_t version = 0x0700;
        std::uint32_t recordLength = 0;
        EXPECT_TRUE(
            archive.toRead().loadNextRecordHeader(RecordType {1}, version, RecordType {101}, recordLength).succeeded());
        EXPECT_EQ(loadValueOfType(archive.archive, RDValueType::number).succeeded(), length == 8) << length;
    }
}
