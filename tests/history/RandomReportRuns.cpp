/*
 * Runs one report in the ways that a host program can and turns what it shows into text that can
 * be compared between runs. The functions that export, print, view or read rows return a string;
 * those that cancel, discard, save or browse return nothing and act on the same m_report. Choices
 * are drawn from seeded Draw objects, so they can be repeated. Files go to m_folder under fixed
 * names, and saveAndOpen replaces m_report itself.
 */
#include "automation/Survey.h"
#include "history/RandomReport.h"
#include "platform/system/UserInterface.h"
#include "platform/threads/TaskQueue.h"

#include <numeric>

// --- What a report shows

std::uint32_t readNumber(const char* variable, std::uint32_t fallback)
{
    const char* const value = std::getenv(variable);
    // A variable that is set but starts with no number gives 0 and not the fallback, since strtoul
    // returns 0 then.
    return value ? static_cast<std::uint32_t>(std::strtoul(value, nullptr, 10)) : fallback;
}

static std::string withoutDate(std::string pdf)
{
    // The last date is cut from its slash through the closing parenthesis: with these at 100 and
    // 120, 120 + 1 - 100 = 21 characters go.
    const std::size_t date = pdf.rfind("/CreationDate(");
    return date == pdf.npos ? pdf : pdf.erase(date, pdf.find(')', date) + 1 - date);
}

std::string exportTo(const Late& report, const std::string& path, std::int32_t format)
{
    // Without this, an export that writes no file would leave the one of an earlier call to be
    // read as its result.
    std::filesystem::remove(path);
    const Late options = report(u"ExportOptions");
    options.put(u"FormatType", format);
    options.put(u"DestinationType", vxEDTDiskFile);
    options.put(u"DiskFileName", text(path));
    report(u"Export", false);
    return format == vxEFTPortableDocFormat ? withoutDate(contentOf(path)) : contentOf(path);
}

std::string showDifference(const std::string& shown, const std::string& expected)
{
    const ScratchFolder folder;
    for (const auto& [name, page] : {std::pair("shown", shown), {"expected", expected}}) {
        std::ofstream(folder / name, std::ios::binary) << page;
        if (page.starts_with("%PDF")) {
            runCommand("pdftotext -layout " + (folder / name) + " " + (folder / "text") + " && mv " + (folder / "text")
                + " " + (folder / name));
            // The alerts that exportPdf appends come after the last end mark, where pdftotext
            // would lose them, so that tail is added again. A page that starts as a PDF must have
            // the mark, or substr throws.
            std::ofstream(folder / name, std::ios::app) << page.substr(page.rfind("%%EOF"));
        }
    }
    // The awk program counts lines by their first character and prints up to 11 for each, so that
    // a long run from one side can't crowd out the other.
    return "shown (<) and expected (>):\n"
        + runCommand("diff -a " + (folder / "shown") + " " + (folder / "expected")
            + " | cut -c 1-200 | awk '{ if (++n[substr($0, 1, 1)] < 12) print }'")
              .output;
}

std::string listAlerts(const Late& report)
{
    // Sorted, so that the order in which alerts are listed makes no difference, while equal
    // messages are kept and their number still counts.
    std::multiset<std::string> messages;
    const Late alerts = report(u"ReportAlerts");
    for (int index = 1; index <= alerts(u"Count").number(); ++index) {
        const Late instances = alerts[index](u"AlertInstances");
        for (int instance = 1; instance <= instances(u"Count").number(); ++instance)
            messages.insert("\nalert: " + instances[instance](u"AlertMessage").string());
    }
    return std::accumulate(messages.begin(), messages.end(), std::string());
}

std::string RandomReport::exportTo(std::int32_t format, const char* extension)
{
    return ::exportTo(m_report, m_folder + "/out." + extension, format);
}

std::string RandomReport::exportPdf(Draw&)
{
    // A statement of its own, because the operands of + have no fixed order and the alerts must be
    // listed after the export.
    const std::string pages = exportTo(vxEFTPortableDocFormat, "pdf");
    return pages + listAlerts(m_report);
}

std::string RandomReport::exportRecords(Draw& draw)
{
    return exportTo(draw.pick<std::int32_t>({vxEFTCommaSeparatedValues, vxEFTText, vxEFTXML, vxEFTRecordStyle}), "txt");
}

std::string RandomReport::exportDocument(Draw& draw)
{
    return exportTo(draw.pick<std::int32_t>({vxEFTHTML40, vxEFTExactRichText, vxEFTExcel97}), "doc");
}

std::string RandomReport::print(Draw&)
{
    const std::string path = m_folder + "/print.pdf";
    std::filesystem::remove(path);
    m_report(u"PrintOutEx", false, 1, true, 1, -1, text(path));
    return withoutDate(contentOf(path));
}

static Variant makePath(std::vector<std::int32_t> numbers) { return plat::SafeArray(std::move(numbers)); }

std::string textOf(const Late& html)
{
    const std::vector<std::uint8_t>& bytes = *html.getArray()->getIf<std::uint8_t>();
    return {bytes.begin(), bytes.end()};
}

std::string RandomReport::viewPage(Draw& draw)
{
    const Variant path = makePath(draw.chance(25) ? std::vector {draw.below(3)} : std::vector<int>());
    const Late pages = m_report(u"PageEngine")(u"CreatePageGenerator", path)(u"Pages");
    const int page = draw.chance(50) ? 1 : 1 + draw.below(pages(u"Count").number());
    return textOf(
        pages[page](u"RenderHTML", true, +vxPlainPageStyle, +vxToolbarRefreshButton, u"base", +vxUISafeArrayType));
}

std::string RandomReport::viewTree(Draw&)
{
    return textOf(m_report(u"PageEngine")(u"RenderTotallerHTML", makePath({}), 1, std::int16_t {2}, makePath({9, 9}),
        makePath({0}), true, u"base", +vxUISafeArrayType));
}

std::string RandomReport::readRows(Draw& draw)
{
    std::int32_t count = 60;
    Variant rows;
    const plat::HResult result = m_report.as<IReport>()->GetNextRows(draw.below(5), count, rows);
    std::string all = std::to_string(count);
    Variant value;
    for (std::int32_t row = 0; !failed(result) && row < count; ++row) {
        // The columns end where getElement fails, so their number needn't be known. Two rows of a,
        // nothing and b, c give the lines "2", "a,-" and "b,c".
        for (std::int32_t column = 0; rows.getArray()->getElement({row, column}, value) == plat::S_OK; ++column)
            all += (column ? "," : "\n") + (Late(value).isMissing() ? "-" : Late(value).string());
    }
    return all;
}

// --- What must leave no trace

void RandomReport::cancelPages(Draw& draw)
{
    // With 1, the first event lowers it to 0 and the second cancels. Later events find it
    // negative, so this cancels once at most, and not at all if there are too few pages.
    int left = draw.below(3);
    const ReportEvent event(m_report, IReportEvent::AfterFormatPage, [&](auto&) {
        if (left-- == 0)
            m_report(u"CancelPrinting");
    });
    exportTo(vxEFTPortableDocFormat, "pdf");
}

void RandomReport::cancelReading(Draw& draw)
{
    static Ref<IReport> toCancel;
    toCancel = m_report.as<IReport>();
    plat::setHostPump([]() noexcept {
        // The reference is cleared before the call, so that a pump that runs again during
        // CancelPrinting doesn't cancel twice.
        if (toCancel)
            std::exchange(toCancel, nullptr)->CancelPrinting();
        return false;
    });
    (void)m_report.tryCall(u"DiscardSavedData");
    (void)(draw.chance(50) ? m_report.tryCall(u"ReadRecords") : m_report(u"PrintingStatus").tryCall(u"NumberOfPages"));
    // The pump goes, so that later work isn't cancelled, and then the static reference, which
    // would keep the report alive.
    plat::setHostPump(nullptr);
    toCancel = nullptr;
}

void RandomReport::cancelPrompt(Draw&)
{
    // Registers itself for as long as it lives, so the interface is withdrawn even if the export
    // throws. It overrides no answers, so those of plat::UserInterface apply.
    struct Person : plat::UserInterface {
        Person() { plat::setUserInterface(this); }
        ~Person() override { plat::setUserInterface(nullptr); }
    } person;
    exportTo(vxEFTPortableDocFormat, "pdf");
}

void RandomReport::discardData(Draw& draw)
{
    const std::vector<Late> subreports = listObjects(vxSubreportObject);
    if (!subreports.empty() && draw.chance(50))
        draw.pick(subreports)(u"OpenSubreport")(u"DiscardSavedData");
    else
        m_report(u"DiscardSavedData");
}

void RandomReport::readRecords(Draw&) { m_report(u"ReadRecords"); }
void RandomReport::saveWithData(Draw&) { m_report(u"SaveAs", text(m_folder + "/saved.rpt"), +vxDefaultFileFormat); }

void RandomReport::saveAndOpen(Draw& draw)
{
    const Variant path = text(m_folder + "/saved.rpt");
    if (failed(m_report.tryCall(u"SaveAs", path, +vxDefaultFileFormat))) { // as the data that it has is incomplete
        m_report(u"DiscardSavedData");
        saveWithData(draw);
    }
    // The handlers go with the report that is about to be replaced; the opened one gets none here.
    m_handlers.clear();
    m_report = m_application(u"OpenReport", path);
    m_hasDataOfFile = true;
    m_report.put(u"PrintDate", m_date);
    giveParameters(); // which are saved only with data
}

// Gives a report the settings that it would have after saveAndOpen. Returns false if there are
// handlers, as those don't outlast saveAndOpen.
bool RandomReport::prepareForFile()
{
    m_report.put(u"ReportTitle", u"Title");
    m_report.put(u"EnableParameterPrompting", true);
    for (const Late& crossTab : listObjects(vxCrossTabObject))
        crossTab.put(u"KeepTogether", false); // as opening does
    giveParameters();
    return m_handlers.empty();
}

void RandomReport::reopen()
{
    // The seed is of no account, as neither saveAndOpen nor saveWithData draws anything. Data is
    // discarded first, so that the file holds no records.
    Draw draw(0);
    m_report(u"DiscardSavedData");
    saveAndOpen(draw);
}

void RandomReport::lookAround(Draw&)
{
    std::string* const kept = std::exchange(Late::log, nullptr);
    Survey survey(m_report);
    Late::log = kept;
}

void RandomReport::changeForAMoment(Draw& draw)
{
    // Puts one of the other values in place and then the present one back. Reading in between may
    // fail, as with the unfinished formula "{orders.id} +", so its result is ignored.
    auto change = [&](const Late& object, const char16_t* property, std::initializer_list<Variant> others) {
        const Variant present = object(property);
        object.put(property, draw.pick(others));
        if (draw.chance(30))
            (void)m_report.invoke(u"ReadRecords", CallKind::method, {});
        object.put(property, present);
    };
    const Late table = m_report(u"Database")(u"Tables")[1];
    const Late expressions = m_report(u"SQLExpressionFields");
    switch (draw.below(6)) {
    case 0: {
        const Late formula = pickFrom(draw, m_report(u"FormulaFields"));
        Variant isSound = false;
        Variant fault = u"";
        formula(u"Check", Variant::reference(isSound), Variant::reference(fault));
        if (!Late(isSound).isTrue())
            return; // one with a fault keeps the type that it had before
        return change(formula, u"Text",
            {u"ToText({orders.id})", u"Date(2020, 1, {orders.id})", u"{orders.id} > 3", u"{orders.id} +"});
    }
    case 1: // of a total that is shown, as one that only formulas use ends with the change
        return change(
            pickObject(draw, vxFieldObject)(u"Field"), u"SummaryType", {+vxSTCount, +vxSTMaximum, +vxSTAverage});
    case 2:
        return change(pickObject(draw, vxFieldObject), u"DecimalPlaces", {0, 1, 5});
    case 3: // An SQL expression that has found no record is a text until its database is asked again, as here.
        for (int i = 1; i <= expressions(u"Count").number(); ++i) {
            if (expressions[i](u"ValueType").number() == vxStringField)
                return;
        }
        return change(table, u"Name", {u"sales", u"Orders of {today}"});
    case 4:
        return change(table, u"ConnectBufferString", {text("Data File=" + m_shop.pickPath(draw))});
    default:
        return change(m_report(u"Areas")[u"GH1"], u"GroupCondition", {+vxGCAnyValue, +vxGCMonthly});
    }
}

void RandomReport::browse(Draw& draw)
{
    // Seeded by the step and not taken from draw, so that viewPage makes the same choices each
    // time within a step.
    Draw again(m_step);
    std::int32_t found = 1;
    switch (draw.below(5)) {
    case 0:
        viewPage(again);
        return;
    case 1:
        (void)m_report(u"PrintingStatus")(u"NumberOfPages");
        return;
    case 2:
        (void)m_report(u"SQLQueryString");
        return;
    case 3:
        (void)m_report(u"PageEngine")(u"CreatePageGenerator", makePath({}))
            .as<IPageGenerator>()
            ->SearchForText(u"o", vxForward, found);
        return;
    default:
        viewTree(again);
    }
}
