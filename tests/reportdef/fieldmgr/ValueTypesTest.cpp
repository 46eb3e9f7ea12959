#include "reportdef/fieldmgr/RDValueTypes.h"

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
