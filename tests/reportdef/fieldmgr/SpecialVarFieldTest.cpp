#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

TEST(SpecialVarField, pageNofMKeepsWhatItIsMadeOf)
{
    TestReport report;
    RDFieldManager& fields = report.fields();
    auto find = [&](std::int32_t kind) { return fields.findSpecialVarField(kind); };
    RDSpecialVarFieldDefinition& field = fields.getOrCreateSpecialVarField(RDSpecialVarFieldDefinition::pageNofM);
    fields.removeField(*find(RDSpecialVarFieldDefinition::pageNumber)); // the first use makes it again
    {
        RDFieldUse<> first(&field);
        RDFieldUse<> second(&field);
        RDFieldHold<> hold(&field);
        EXPECT_EQ(find(RDSpecialVarFieldDefinition::pageNumber)->getUseCount(), 1U);
        EXPECT_EQ(find(RDSpecialVarFieldDefinition::totalPageCount)->getHoldCount(), 1U);
        fields.removeField(*find(RDSpecialVarFieldDefinition::totalPageCount));
    }
    EXPECT_FALSE(find(RDSpecialVarFieldDefinition::pageNumber)->isNeeded());
    EXPECT_EQ(find(RDSpecialVarFieldDefinition::totalPageCount), nullptr); // releasing makes no fields
}

TEST(SpecialVarField, comesBackAndSaysWhatItIs)
{
    TestReport report;
    struct Case {
        std::int32_t kind;
        const char16_t* form;
        const char16_t* name;
        RDValueType type;
        std::uint32_t size;
        bool isConstant;
        bool isPrintTime;
    } const cases[] = {
        {0, u"PrintDate", u"Print Date", RDValueType::date, 4, true, false},
        {7, u"PageNumber", u"Page Number", RDValueType::int32u, 4, false, true},
        {17, u"PageNofM", u"Page N of M", RDValueType::string, mostTextBytes, false, true},
        {18, u"HPageNumber", u"Horizontal Page Number", RDValueType::int32u, 4, true, false},
        {24, u"ContentLocale", u"Content Locale", RDValueType::string, 28, false, true},
        {25, u"SelectionLocale", u"Selection Locale", RDValueType::string, 28, true, false},
        {FLSpecialField::kindCount, u"", u"", RDValueType::string, mostTextBytes, false, false},
        {-1, u"", u"", RDValueType::string, mostTextBytes, false, false},
    };
    for (const Case& one : cases) {
        RDSpecialVarFieldDefinition field(&report.fields(), one.kind);
        RDSpecialVarFieldDefinition loaded(&report.fields());
        reload(report, field, loaded);
        EXPECT_TRUE(loaded.isEqual(field)) << one.kind;
        EXPECT_EQ(loaded.getFormulaForm(), one.form) << one.kind;
        EXPECT_EQ(loaded.getDisplayName(), one.name) << one.kind;
        EXPECT_EQ(loaded.getValueType(), one.type) << one.kind;
        EXPECT_EQ(loaded.getValueSize(), one.size) << one.kind;
        EXPECT_EQ(loaded.isConstant(), one.isConstant) << one.kind;
        EXPECT_EQ(loaded.isPrintTime(), one.isPrintTime) << one.kind;
    }
}
