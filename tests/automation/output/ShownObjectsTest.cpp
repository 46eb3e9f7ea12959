// Every format exports the objects that the pages show, whatever decides that: the design, a formula or a handler.
#include "automation/Model.h"
#include "automation/base/VCOMValues.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

namespace {

// Prints customers with their ids, so that a row has content even where a test hides the name.
// Each test changes what is shown and then looks for the names in the exported files.
class ShownObjects : public HostTest {
protected:
    ShownObjects()
    {
        addTable(u"customers");
        addField(u"{customers.id}");
    }
    // The assertion leaves only this helper when it fails; the test itself goes on.
    static void setCondition(const Late& object, std::int32_t type, const char16_t* formula)
    {
        ASSERT_EQ(object.invoke(u"ConditionFormula", CallKind::put, {type, formula}).result, plat::S_OK);
    }
    std::string exportAs(std::int32_t format) const
    {
        // All exports of a test share this path, so a file has to be read before the next export.
        const std::string file = folder / "out";
        const Late options = report(u"ExportOptions");
        options.put(u"FormatType", format);
        options.put(u"DestinationType", vxEDTDiskFile);
        options.put(u"DiskFileName", text(file));
        // Comparing the error text, not just a flag, puts the reason into the failure message.
        EXPECT_EQ(report.invoke(u"Export", CallKind::method, {false}).error, "");
        return contentOf(file);
    }
    // Tells for each customer whether the format has the name.
    std::string findNames(std::int32_t format) const
    {
        // The digits stand for Ames, Bode and Cruz in this order: "101" means that only Bode is
        // missing.
        std::string content = exportAs(format);
        std::erase(content, '\0'); // worksheets hold texts in UTF-16
        std::string found;
        for (const char* name : {"Ames", "Bode", "Cruz"})
            found += content.find(name) == content.npos ? '0' : '1';
        return found;
    }

    static constexpr std::int32_t formats[] = {vxEFTCommaSeparatedValues, vxEFTTabSeparatedText, vxEFTText, vxEFTXML,
        vxEFTRecordStyle, vxEFTDataInterchange, vxEFTExcelDataOnly, vxEFTHTML40, vxEFTEditableRichText};
};

} // namespace

TEST_F(ShownObjects, obeyFormulas)
{
    const Late name = addField(u"{customers.name}");
    name.put(u"Left", 3000);
    // The fixed value hides every name. Only a format that lets the formula overrule it can give
    // "101".
    name.put(u"Suppress", true);
    setCondition(name, vxEnableSuppressConditionFormulaType, u"{customers.country} <> 'US'");
    for (std::int32_t format : formats)
        EXPECT_EQ(findNames(format), "101") << format;
}

TEST_F(ShownObjects, obeyFormatEvents)
{
    const Late name = addField(u"{customers.name}");
    name.put(u"Left", 3000);
    name.put(u"Suppress", true);
    const Late id = report(u"Database")(u"Tables")[1](u"Fields")[1];
    // The design hides the name, and the handler decides anew before each record is shown: id 2 is
    // Bode. A format that doesn't raise the event would give "000".
    const FormatEvent show(details(), [&](const Late&) { name.put(u"Suppress", id(u"Value").number() == 2); });
    for (std::int32_t format : formats)
        EXPECT_EQ(findNames(format), "101") << format;
}

// Nothing else in the report uses the special fields.
TEST_F(ShownObjects, obeyFormulasOfFormatEvents)
{
    const Late name = addField(u"{customers.name}");
    name.put(u"Left", 3000);
    // Both conditions hold for every record, so all names vanish. They are set only while a
    // section is being formatted, so the design alone doesn't tell that page numbers or the locale
    // will be needed.
    for (const char16_t* formula : {u"PageNofM like 'Page*'", u"Length(ContentLocale) > 0"}) {
        const FormatEvent hide(details(), [&](const Late&) { putFormula(name, u"Suppress", formula); });
        for (std::int32_t format : formats)
            EXPECT_EQ(findNames(format), "000") << KTString(formula).toUtf8() << " in " << format;
    }
}

TEST_F(ShownObjects, blankSectionsLeaveNoRow)
{
    data.run("update customers set name = '' where id = 2");
    // Removes the id that the constructor added, since with it the section of customer 2 wouldn't
    // be blank.
    details()(u"DeleteObject", 1);
    addField(u"{customers.name}");
    details().put(u"SuppressIfBlank", true);
    EXPECT_EQ(exportAs(vxEFTCommaSeparatedValues), "\"Ames\"\r\n\"Cruz\"\r\n");
    EXPECT_EQ(exportAs(vxEFTTabSeparatedText), "\"Ames\"\n\"Cruz\"\n");
    // The count in the header has to leave out the blank row too: two tuples, not three.
    EXPECT_THAT(exportAs(vxEFTDataInterchange), testing::HasSubstr("TUPLES\r\n0,0000000002"));
    EXPECT_THAT(exportAs(vxEFTXML), testing::Not(testing::HasSubstr("Type=\"Details\">\n<FormattedSection>\n</")));
}

TEST_F(ShownObjects, onDemandSubreportsHaveTheirCaption)
{
    const Late object = details()(u"AddSubreportObject", u"Orders", 3000, 0);
    // Set on the object behind the automation wrapper.
    objectFromVariant<RDSubreportObject>(object)->isOnDemand = true;
    // The caption depends on the record, so finding Bode shows that it is evaluated for each one
    // and not just for the first.
    setCondition(object, vxCaptionConditionFormulaType, u"'Orders of ' + {customers.name}");
    for (std::int32_t format : {vxEFTCommaSeparatedValues, vxEFTTabSeparatedText, vxEFTText, vxEFTXML, vxEFTHTML40})
        EXPECT_THAT(exportAs(format), testing::HasSubstr("Orders of Bode")) << format;
}

TEST_F(ShownObjects, mayReachTheEndOfTheNumbers)
{
    const Late name = addField(u"{customers.name}");
    name.put(u"Left", 3000);
    // The right edge, 3000 + 2147483647, is beyond the 32-bit range; the name must be printed all
    // the same.
    name.put(u"Width", INT32_MAX);
    EXPECT_THAT(print(), testing::HasSubstr("Ames"));
}
