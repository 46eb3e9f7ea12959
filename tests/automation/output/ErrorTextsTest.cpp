// What a beginner does wrong: each text names the thing.
#include "automation/Model.h"
#include "platform/com/SafeArray.h"

using testing::AllOf;
using testing::HasSubstr;

class ErrorTexts : public HostTest {
protected:
    ErrorTexts() { addOrders(); }

    static std::string call(const Late& object, std::u16string_view member, const std::vector<Variant>& arguments)
    {
        return object.invoke(member, CallKind::method | CallKind::get, arguments).error;
    }
    std::string open(const std::string& file) const { return call(application, u"OpenReport", {text(file)}); }
    std::string saveAs(const std::string& file) const
    {
        return call(report, u"SaveAs", {text(file), vxDefaultFileFormat});
    }
};

TEST_F(ErrorTexts, nameTheFile)
{
    const std::string other = folder / "other.rpt";
    std::ofstream(other) << "not a report";
    EXPECT_THAT(open(other), HasSubstr(other + " is no report file"));
    EXPECT_EQ(saveAs(other), "");
    const std::string sound = contentOf(other);
    std::ofstream(other, std::ios::binary) << sound.substr(0, sound.size() / 2);
    EXPECT_THAT(open(other), HasSubstr(other + " is no report file, or it is damaged"));
    EXPECT_THAT(open("/nowhere/a.rpt"), AllOf(HasSubstr("File not found"), HasSubstr("/nowhere/a.rpt")));
    EXPECT_THAT(saveAs("/nowhere/a.rpt"), HasSubstr("/nowhere/a.rpt"));
    EXPECT_THAT(exportPdf(report, "/nowhere/a.pdf"), HasSubstr("/nowhere/a.pdf"));
    EXPECT_THAT(call(report, u"PrintOutEx", {false, 1, true, 1, 1, u"/nowhere/a.pdf"}), HasSubstr("/nowhere/a.pdf"));
}

TEST_F(ErrorTexts, nameThePlaceOfTemporaryFiles)
{
    // A report with so many records doesn't wait in memory while it is saved.
    data.run("with recursive n(i) as (select 5 union all select i + 1 from n where i < 30000) "
             "insert into orders select i, i % 7, i from n");
    report(u"ReadRecords");
    const std::string before = std::getenv("TMPDIR") ? std::getenv("TMPDIR") : "";
    setenv("TMPDIR", "/sys", 1); // where nobody can create files
    EXPECT_THAT(saveAs(folder / "a.rpt"), HasSubstr("Temporary files are written to /sys/"));
    const Late options = report(u"ExportOptions");
    options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
    options.put(u"DiskFileName", text(folder / "out"));
    for (const VXExportFormatType format : {vxEFTVortaneReport, vxEFTExcel97, vxEFTExactRichText}) {
        options.put(u"FormatType", std::int32_t {format});
        EXPECT_THAT(call(report, u"Export", {false}), HasSubstr("/sys/")) << format;
    }
    before.empty() ? unsetenv("TMPDIR") : setenv("TMPDIR", before.c_str(), 1);
}

TEST_F(ErrorTexts, nameTheMargins)
{
    report(u"SetUserPaperSize", 100, 100);
    EXPECT_THAT(exportPdf(report, folder / "a.pdf"), HasSubstr("The margins leave no room"));
}

TEST_F(ErrorTexts, nameThePage)
{
    const Late pages =
        report(u"PageEngine")(u"CreatePageGenerator", Variant(plat::SafeArray::of<std::int32_t>(0)))(u"Pages");
    (void)report(u"RecordSortFields").tryCall(u"Delete", 1);
    EXPECT_EQ(call(pages, u"Item", {3}), "There is no item 3 of 1.");
}

// What was asked for may exist, so "none" would be wrong.
TEST_F(ErrorTexts, sayThatARequestWasCancelled)
{
    report(u"AddGroup", 0, report(u"Database")(u"Tables")[1](u"Fields")[2], +vxGCAnyValue, +vxAscendingOrder);
    const Late view = report(u"PageEngine")(u"CreatePageGenerator", Variant(plat::SafeArray::of<std::int32_t>(0)));
    const ReportEvent event(report, IReportEvent::BeforeFormatPage, [&](auto&) { report(u"CancelPrinting"); });
    std::int32_t page = 1;
    EXPECT_EQ(call(view(u"Pages"), u"Item", {1}), "User cancelled.");
    EXPECT_EQ(call(view, u"SearchForText", {u"80", +vxForward, Variant::reference(page)}), "User cancelled.");
    EXPECT_EQ(call(view, u"GetPageNumberForGroup", {Variant(plat::SafeArray::of<std::int32_t>(1))}), "User cancelled.");
}

TEST_F(ErrorTexts, sayWhyAGroupIsNotReached)
{
    report(u"AddGroup", 0, report(u"Database")(u"Tables")[1](u"Fields")[2], +vxGCAnyValue, +vxAscendingOrder);
    report(u"FormulaFields")(u"Add", u"share", u"WhilePrintingRecords; 1 / ({orders.id} - 2)");
    addField(u"{@share}");
    const Late view = report(u"PageEngine")(u"CreatePageGenerator", Variant(plat::SafeArray::of<std::int32_t>(0)));
    const Variant first = plat::SafeArray::of<std::int32_t>(1);
    EXPECT_THAT(call(view, u"GetPageNumberForGroup", {first}), HasSubstr("Division by zero"));
}

TEST_F(ErrorTexts, nameTheDatabaseAndTheTable)
{
    const Late tables = report(u"Database")(u"Tables");
    EXPECT_THAT(call(tables, u"Add", {text(data.getPath()), u"ordres"}), HasSubstr("ordres"));
    EXPECT_THAT(call(tables, u"Add", {u"/nowhere/shop.db", u"orders"}), HasSubstr("/nowhere/shop.db"));
    data.run("alter table orders rename to older");
    EXPECT_THAT(exportPdf(report, folder / "a.pdf"), HasSubstr("orders"));
    std::filesystem::remove(data.getPath());
    EXPECT_THAT(exportPdf(report, folder / "a.pdf"), HasSubstr(data.getPath()));
    std::int32_t count = 1;
    EXPECT_THAT(call(report, u"GetNextRows", {0, Variant::reference(count)}), HasSubstr(data.getPath()));
}

TEST_F(ErrorTexts, nameTheArgument)
{
    const struct {
        Late object;
        const char16_t* member;
        std::vector<Variant> arguments;
        const char* part;
    } cases[] = {
        {details(), u"AddFieldObject", {u"{orders.amonut}", 0, 0}, "no field {orders.amonut}"},
        {report(u"Sections"), u"Item", {u"DX"}, "no section or area DX"},
        {report(u"Sections"), u"Item", {44}, "no item 44 of 5"},
        {report(u"FormulaFields"), u"GetItemByName", {u"nix"}, "nix"},
        {report(u"ParameterFields"), u"GetItemByName", {u"nix"}, "nix"},
        {details(), u"AddSummaryFieldObject", {u"{orders.amount}", +vxSTSum, 0, 0}, "header or footer"},
        {details(), u"AddGraphObject", {+vxGroupGraph, 0, 0}, "header or footer"},
        {details(), u"AddCrossTabObject", {0, 0}, "header or footer"},
        {report(u"Sections")[u"PH"], u"AddCrossTabObject", {0, 0}, "header or footer"},
        {details()(u"ReportObjects")[1], u"ConditionFormula", {9999}, "9999"},
        {details()(u"ReportObjects"), u"Item", {2.5}, "another type"},
        {details()(u"AddTextObject", u"Word", 0, 0)(u"FieldElements"), u"Delete", {1}, "no item 1 of 0"},
        {report(u"ReportAlerts"), u"Delete", {u"nix"}, "no item nix"},
        {report(u"Database"), u"LogOnServer", {u"vxdb_odbc.dll", u"nix"}, "nix"},
        {report(u"Database"), u"AddADOCommand", {report, u"select 1"}, "no item ConnectionString"},
    };
    for (const auto& [object, member, arguments, part] : cases)
        EXPECT_THAT(call(object, member, arguments), HasSubstr(part)) << KTString(member).toUtf8();
    const Late foreign = application(u"NewReport")(u"FormulaFields")(u"Add", u"one", u"1");
    EXPECT_THAT(call(details(), u"AddFieldObject", {foreign, 0, 0}), HasSubstr("another report"));
    EXPECT_THAT(details()(u"ReportObjects")[1].invoke(u"Left", CallKind::put, {-5}).error, HasSubstr("range"));
}
