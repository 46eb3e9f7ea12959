/*
 * Calls the members listed in the type descriptions by name on live objects and judges them by
 * their result codes. The loops read the function lists at run time, so a member added to a list
 * is tested without a new line here. callBlindly() makes up arguments from the parameter
 * descriptions, while the property tests put real values. The tests share the fixture's report and
 * application.
 */
#include "lumo/Host.h"
#include "platform/com/TypeInfo.h"

using namespace plat;

// Walks the members in the type descriptions. A late-bound call goes through the typed member, so both are tested.
class Members : public HostTest {
protected:
    Members() { addOrders(); }

    static std::string nameOf(const FunctionDescription& member) { return KTString(member.name).toUtf8(); }

    // Calls the member with zeros, empty texts and null objects.
    static HResult callBlindly(const Late& object, const FunctionDescription& member)
    {
        // By-reference parameters point to this number, so it has to outlive the call. Several of
        // them in one call share it.
        std::int32_t number = 0;
        std::vector<Variant> arguments;
        for (const ParameterDescription& parameter : member.parameters) {
            const VariantType type = parameter.type.type;
            // Comes before the tests of the type, since a by-reference parameter needs storage
            // whatever its type is.
            if (parameter.isReference)
                arguments.push_back(Variant::reference(number));
            else if (type == vt::dispatch || type == vt::pointer)
                arguments.push_back(Ref<IDispatch>());
            else if (type == vt::variant)
                arguments.push_back(Variant::missing());
            else
                arguments.push_back(type == vt::bstr ? Variant(u"") : Variant(0));
        }
        return object.invoke(member.name, member.kind, arguments).result;
    }
};

TEST_F(Members, everyPropertyCanBeReadAndPutBack)
{
    for (const FunctionDescription& member : types::IReport.functions) {
        SCOPED_TRACE(nameOf(member));
        if (member.kind == CallKind::get) {
            EXPECT_EQ(report.tryCall(member.name), S_OK);
        } else if (member.kind == CallKind::put) {
            const Late before = report(member.name);
            EXPECT_EQ(report.tryPut(member.name, before), S_OK);
            // Compared as text, so that one check fits numbers, truth values and strings.
            EXPECT_EQ(report(member.name).string(), before.string());
        }
    }
}

TEST_F(Members, propertiesAreSavedWithTheReport)
{
    // The four margins differ, so one saved in the place of another would show.
    const struct {
        const char16_t* name;
        Variant value;
    } properties[] = {
        {u"ReportTitle", u"Títle"},
        {u"ReportSubject", u"Subject"},
        {u"ReportAuthor", u"Author"},
        {u"ReportComments", u"Two\nlines"},
        {u"ReportTemplate", u"Template"},
        {u"KeywordsInReport", u"Key words"},
        {u"ApplicationName", u"Billing"},
        {u"SavePreviewPicture", true},
        {u"PrinterDuplex", std::int32_t {vxPRDPVertical}},
        {u"UseIndexForSpeed", false},
        {u"ConvertNullFieldToDefault", true},
        {u"VerifyOnEveryPrint", true},
        {u"EnableAsyncQuery", true},
        {u"EnableSelectDistinctRecords", true},
        {u"CaseInsensitiveSQLData", false},
        {u"ConvertDateTimeType", std::int32_t {vxConvertDateTimeToDate}},
        {u"PaperOrientation", std::int32_t {vxLandscape}},
        {u"PaperSize", std::int32_t {vxPaperA5}},
        {u"LeftMargin", 401},
        {u"RightMargin", 402},
        {u"TopMargin", 403},
        {u"BottomMargin", 404},
        {u"RecordSelectionFormula", u"{orders.amount} > 15"},
    };
    // All values are put before the one reopening, so a property that overwrites another is found
    // too.
    for (const auto& [name, value] : properties)
        report.put(name, value);
    reopen();
    for (const auto& [name, value] : properties)
        EXPECT_EQ(report(name).string(), Late(value).string()) << KTString(name).toUtf8();
}

TEST_F(Members, everyMethodSurvivesEmptyArguments)
{
    // The list is complete before the loop starts. The database objects are thus taken from the
    // report before its own methods run with empty arguments.
    for (const auto& [object, type] : {std::pair {application, &types::IApplication}, {report, &types::IReport},
             {report(u"Database"), &types::IDatabase}, {report(u"Database")(u"Links"), &types::ITableLinks},
             {report(u"Database")(u"Tables")[1], &types::IDatabaseTable},
             {report(u"Database")(u"Tables"), &types::IDatabaseTables}}) {
        for (const FunctionDescription& member : type->functions) {
            // Other failures are fine. The first two codes would mean that the call and the
            // description disagree about a name or the parameters.
            EXPECT_THAT(callBlindly(object, member),
                testing::Not(testing::AnyOf(DISP_E_UNKNOWNNAME, DISP_E_BADPARAMCOUNT, E_UNEXPECTED)))
                << nameOf(member);
        }
    }
}

TEST_F(Members, aRemovedSubreportRefusesEverything)
{
    // The subreport has to be opened while its object still exists; the handle then outlives the
    // deletion.
    const Late object = details()(u"AddSubreportObject", u"Sub", 0, 0);
    const Late subreport = object(u"OpenSubreport");
    details()(u"DeleteObject", object);
    for (const FunctionDescription& member : types::IReport.functions)
        EXPECT_EQ(callBlindly(subreport, member), E_POINTER) << nameOf(member);
}

TEST_F(Members, aRunningReportRefusesChanges)
{
    // These are left out of the check below, which doesn't mean that they have to succeed.
    const std::set<std::string> allowed = {"ReportSubject", "ReportTemplate", "KeywordsInReport", "ApplicationName",
        "EnableGeneratingDataForHiddenObject", "FormulaSyntax", "OpenSubreport", "CancelPrinting",
        "GetReportVariableValue", "SetReportVariableValue"};
    int pages = 0;
    const ReportEvent event(report, IReportEvent::BeforeFormatPage, [&](auto&) {
        ++pages;
        EXPECT_FALSE(application(u"CanClose").isTrue());
        for (const FunctionDescription& member : types::IReport.functions) {
            if (member.kind != CallKind::get && !allowed.contains(nameOf(member))) {
                EXPECT_EQ(callBlindly(report, member), E_ACCESSDENIED) << nameOf(member);
            }
        }
    });
    EXPECT_EQ(countPages(), 1);
    // Without this, an event that didn't come would let the test pass with nothing checked.
    EXPECT_GE(pages, 1);
    EXPECT_TRUE(application(u"CanClose").isTrue());
}
