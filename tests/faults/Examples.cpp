/*
 * Prepares the example reports, runs them as a host would, and turns what they write into values
 * that tests can compare. An OpenReport writes an Output into its own folder, and Files reads that
 * folder back without what differs from run to run. EveryEvent and EveryRead let a test step in
 * while a report runs. Both go through a static handler, since the hooks that they install are
 * plain functions without a context.
 */
#include "faults/Examples.h"

#include "platform/threads/TaskQueue.h"

namespace fs = std::filesystem;

// The folder is made while the static is initialized, so threads that call this at the same time
// wait for the one that makes it. The name isn't checked.
std::string getExample(const std::string& name)
{
    static const std::string folder = [] {
        const std::string made = testing::TempDir() + "examples/";
        fs::create_directory(made);
        outputOf(EXAMPLE_REPORTS " " + made);
        // With small pages, SQLite reads its file every few rows.
        sqlite3* database = nullptr;
        sqlite3_open((made + "shop.db").c_str(), &database);
        EXPECT_EQ(sqlite3_exec(database, "pragma page_size = 512; vacuum", nullptr, nullptr, nullptr), SQLITE_OK);
        sqlite3_close(database);
        return made;
    }();
    return folder + name + ".rpt";
}

bool Output::canShow(const std::string& example) const
{
    return example != "top-ten" || (format != vxEFTDataInterchange && format != vxEFTRecordStyle);
}

// The order matters: planRound() and chooseExports() pair formats with examples by their position
// here.
std::span<const Output> getExports()
{
    static const Output exports[] = {
        asPdf,
        asCsv,
        asCopy,
        {"report.txt", vxEFTText},
        {"report.dif", vxEFTDataInterchange},
        {"report.rec", vxEFTRecordStyle},
        {"tabs.txt", vxEFTTabSeparatedText},
        {"pages.txt", vxEFTPaginatedText},
        {"definition.txt", vxEFTReportDefinition},
        {"exact.rtf", vxEFTExactRichText},
        {"editable.rtf", vxEFTEditableRichText},
        {"report.doc", vxEFTWordForWindows},
        {"report.xls", vxEFTExcel97},
        {"tabular.xls", vxEFTExcel80Tabular},
        {"data.xls", vxEFTExcelDataOnly},
        {"report.html", vxEFTHTML40},
        {"other.html", vxEFTHTML40, u"HTMLEnableSeparatedPages"},
        {"report.xml", vxEFTXML},
        {"single.xml", vxEFTXML, u"XMLAllowMultipleFiles"},
    };
    return exports;
}

// Otherwise the step is 5 and each example starts at its own index: "invoice" gets the exports 0,
// 5, 10 and 15, "letter" 4, 9 and 14. Together they cover all 19 once. In a thorough run the step
// is 1 and the start 0, so only canShow() leaves any out.
std::vector<Output> chooseExports(const std::string& name)
{
    const std::size_t step = isThorough() ? 1 : std::size(exampleNames);
    const auto example = static_cast<std::size_t>(std::ranges::find(exampleNames, name) - exampleNames);
    std::vector<Output> chosen;
    for (std::size_t i = example % step; i < getExports().size(); i += step)
        chosen.push_back(getExports()[i]);
    std::erase_if(chosen, [&](const Output& output) { return !output.canShow(name); });
    return chosen;
}

// The pairs are grouped by example. In a thorough run there are 93, as "top-ten" lacks two of its
// 19.
std::vector<std::pair<std::string, Output>> chooseExports()
{
    std::vector<std::pair<std::string, Output>> chosen;
    for (const std::string& name : exampleNames) {
        for (const Output& output : chooseExports(name))
            chosen.emplace_back(name, output);
    }
    return chosen;
}

void PrintTo(const Output& output, std::ostream* out) { *out << output.file; }

// GoogleTest accepts only letters, digits and underscores in the name of a parameter:
// "top-ten_report.pdf" becomes "top_ten_report_pdf".
std::string makeTestName(std::string text)
{
    std::ranges::replace_if(
        text, [](char c) { return c == '-' || c == '.'; }, '_');
    return text;
}

// --- Files

Files Files::read(const std::string& folder)
{
    Files files;
    // Subfolders aren't entered. One counts by its name alone, through the fixed text.
    for (const fs::directory_entry& entry : fs::directory_iterator(folder))
        files.contents[entry.path().filename()] = entry.is_directory() ? "a folder" : contentOf(entry.path());
    return files;
}

// Stands for a report file by whether it has saved data and by the PDF that it gives when opened
// again. That PDF is read through readComparably() too, but its folder holds no report file, so
// the recursion ends there. A std::runtime_error becomes the description, so a broken file shows
// up as a difference.
static std::string describeReport(const std::string& path)
try {
    const OpenReport opened(path);
    const bool hasData = opened.report(u"HasSavedData").isTrue();
    return (hasData ? "with data " : "") + opened.produce().contents[asPdf.file];
} catch (const std::runtime_error& error) {
    return error.what();
}

Files Files::readComparably(const std::string& folder)
{
    // Serves as the pattern and as the length: the part before the colon is searched for, and 30
    // characters are erased from there, up to the seconds. The last occurrence is taken, in any
    // file that isn't a report.
    constexpr std::string_view pdfDate = "/CreationDate(D:yyyymmddhhmmss";
    Files files = read(folder);
    for (auto& [name, content] : files.contents) {
        if (name.ends_with(".rpt"))
            content = describeReport(fs::path(folder) / name);
        else if (std::size_t date = content.rfind(pdfDate.substr(0, pdfDate.find(':'))); date != std::string::npos)
            content.erase(date, pdfDate.size());
    }
    return files;
}

// Shows a size and a short hash in place of whole documents. Different contents can print alike,
// since the hash is cut to four digits.
void PrintTo(const Files& files, std::ostream* out)
{
    for (const auto& [name, content] : files.contents)
        *out << name << " (" << content.size() << " bytes, hash " << std::hash<std::string>()(content) % 10000 << ") ";
}

// --- Reports

OpenReport::OpenReport(const std::string& path)
    : report(application(u"OpenReport", text(path)))
{
}

// All that the host must allocate or set is done here, so a fault around the returned function
// meets the engine's call alone. The function holds its own reference to the report, but the
// folder is deleted with the OpenReport.
std::function<HResult()> OpenReport::prepare(const Output& output) const
{
    const std::string path = folder / output.file;
    const Ref<IReport> typed = report.as<IReport>();
    if (output.format == vxEFTNoFormat)
        return [typed, target = KTString::fromUtf8(path)] { return typed->SaveAs(target, vxDefaultFileFormat); };
    const Late options = report(u"ExportOptions");
    // The options belong to the report and outlast an export. Without the reset, the format and
    // toggled option of the last one would carry over.
    options(u"Reset");
    options.put(u"FormatType", std::int32_t {output.format});
    options.put(u"DestinationType", vxEDTDiskFile);
    for (const char16_t* name : {u"DiskFileName", u"HTMLFileName", u"XMLFileName"})
        options.put(name, text(path));
    // Reads the value after the reset, so that this is always the opposite of the default and
    // doesn't flip back with every second export.
    if (output.option)
        options.put(output.option, !options(output.option).isTrue());
    return [typed] { return typed->Export(false); };
}

HResult OpenReport::write(const Output& output) const
{
    const HResult result = prepare(output)();
    // The description is taken only after a failure. The result itself is left for the caller to
    // judge.
    EXPECT_TRUE(!failed(result) || !plat::takeErrorDescription().view().empty()) << "a failure without a message";
    return result;
}

// Emptying the folder first means that the returned files come from this write alone. The checks
// don't end the function, so a failed write still returns what it left.
Files OpenReport::produce(const Output& output) const
{
    emptyFolder();
    EXPECT_EQ(write(output), plat::S_OK) << output.file;
    EXPECT_TRUE(fs::exists(folder / output.file)) << output.file;
    return Files::readComparably(folder.getPath());
}

void OpenReport::emptyFolder() const
{
    // Removes what is in the folder, including subfolders with their contents, but keeps the
    // folder for the next write.
    for (const fs::directory_entry& entry : fs::directory_iterator(folder.getPath()))
        fs::remove_all(entry);
}

VXPrintingProgress OpenReport::getProgress() const
{
    return static_cast<VXPrintingProgress>(report(u"PrintingStatus")(u"Progress").number());
}

std::vector<Late> itemsOf(const Late& collection)
{
    std::vector<Late> items;
    // Positions in these collections start at 1, and the count is read once, before the first
    // item.
    for (std::int32_t position = 1, count = collection(u"Count").number(); position <= count; ++position)
        items.push_back(collection[position]);
    return items;
}

// The main report comes first, then the subreports in the order of their sections. Subreports
// aren't searched for further ones.
std::vector<Late> OpenReport::getWithSubreports() const
{
    std::vector<Late> reports {report};
    for (const Late& section : itemsOf(report(u"Sections"))) {
        for (const Late& object : itemsOf(section(u"ReportObjects"))) {
            if (object.as<ISubreportObject>())
                reports.push_back(object(u"OpenSubreport"));
        }
    }
    return reports;
}

// --- Events

namespace {

// Passes a report's changes on to a function. An exception from it becomes a test failure here and
// doesn't travel into the engine that made the call.
struct ChangeSink final : plat::Implements<plat::Object, IReportChangeSink> {
    explicit ChangeSink(std::function<void()> its)
        : handler(std::move(its))
    {
    }
    IReportChangeSink* asSink() { return this; }

    HResult onChange(std::int32_t, plat::IUnknown*) override
    {
        EXPECT_NO_THROW(handler());
        return plat::S_OK;
    }

    std::function<void()> handler;
};

} // namespace

ChangeListener::ChangeListener(const Late& report, std::function<void()> handler)
    : Connection(report, IReportChangeSink::iid, plat::makeObject<ChangeSink>(std::move(handler))->asSink())
{
}

// Listens to the report and its subreports for events of pages and sections, but to the main
// report alone for changes. Members are destroyed in reverse order, so the listeners go before the
// sections that they listen to.
EveryEvent::EveryEvent(const OpenReport& opened, const std::function<void()>& handler)
    : m_changes(opened.report, handler)
{
    auto handle = [handler](std::vector<Variant>&) { handler(); };
    for (const Late& report : opened.getWithSubreports()) {
        for (std::int32_t event : {IReportEvent::NoData, IReportEvent::BeforeFormatPage, IReportEvent::AfterFormatPage})
            m_events.emplace_back(report, event, handle);
        for (const Late& section : itemsOf(report(u"Sections")))
            m_events.emplace_back(m_sections.emplace_back(section), ISectionEvent::format, handle, ISectionEvent::iid);
    }
    // Set before the pump is installed. The handler is local to this thread, so a pump call on
    // another thread finds it empty and does nothing.
    s_handler = handler;
    plat::setHostPump([]() noexcept {
        if (const std::function<void()> copy = s_handler) // which may remove itself
            copy();
        return false;
    });
}

// Must run on the thread that constructed the object, as it clears that thread's handler. The pump
// goes first.
EveryEvent::~EveryEvent()
{
    plat::setHostPump(nullptr);
    s_handler = nullptr;
}

// Changes SQLite's default file system for the whole process, not for one database. A null
// function restores the original call.
static int replaceRead(sqlite3_syscall_ptr function)
{
    sqlite3_vfs* files = sqlite3_vfs_find(nullptr);
    return files->xSetSystemCall(files, "pread64", function);
}

// The handler must be in place before the hook, since another thread may read at once. It isn't
// local to a thread, so reads on any thread reach it. A refused read looks like a failed pread:
// -1, with errno set.
EveryRead::EveryRead(std::function<bool()> handler)
{
    s_handler = std::move(handler);
    auto read = [](int descriptor, void* buffer, std::size_t count, off_t position) -> ssize_t {
        if (s_handler())
            return pread(descriptor, buffer, count, position);
        errno = EIO;
        return -1;
    };
    EXPECT_EQ(replaceRead(reinterpret_cast<sqlite3_syscall_ptr>(+read)), SQLITE_OK);
}

EveryRead::~EveryRead() { replaceRead(nullptr); }
