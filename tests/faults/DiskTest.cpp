/*
 * Makes saves, exports and changes of a report fail on purpose, or kills the process in the middle
 * of a write, and then checks what is left on disk and in memory. The expected result comes from a
 * run without a fault, and sweep then calls an attempt with one Fault after another. Within an
 * attempt just the call under test runs inside fault.during; opening, preparing and comparing
 * happen outside it, so that they aren't disturbed. Disk and kill tests put recognisable earlier
 * files in the folder first, so that old, new and torn files can be told apart. The design tests
 * let their first, undisturbed attempt store the result that later attempts must match.
 */
#include "faults/Examples.h"

#include <sys/wait.h>

namespace {

using Prepare = std::function<void(const OpenReport&)>;

void leaveAsItIs(const OpenReport&) { }
void readRecords(const OpenReport& opened) { opened.report(u"ReadRecords"); }
// The order matters: the records are read with the old selection and the formula changes
// afterwards, so the report holds data that no longer fits its formula.
void selectOtherRecords(const OpenReport& opened)
{
    readRecords(opened);
    opened.report.put(u"RecordSelectionFormula", u"{notes.id} < 100");
}

// Puts an earlier file in the place of each one that will be written, and returns them.
Files writeEarlier(const OpenReport& opened, const Files& coming)
{
    // The names come from a run without a fault, because an output can consist of several files.
    // The content includes the name, so a file that ends up under another's name is noticed too.
    for (const auto& [name, content] : coming.contents)
        std::ofstream(opened.folder / name) << "the earlier " << name;
    // Reading the folder back gives a value made in the same way as the one it is later compared
    // with.
    return Files::read(opened.folder.getPath());
}

// Collects just names, so a caller that compares two listings notices added and removed files, but
// not changed content.
std::set<std::string> listTemporaryFiles()
{
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(testing::TempDir()))
        names.insert(entry.path().filename());
    return names;
}

// The report is closed on return, so a later attempt on the same path starts from a newly opened
// one.
Files produceWithoutFault(const std::string& path, const Output& output, const Prepare& prepare)
{
    const OpenReport opened(path);
    prepare(opened);
    return opened.produce(output);
}

// Writes the output with a fault. That either fails and leaves the earlier files, or succeeds; then all is as before.
class Refusal {
public:
    Refusal(std::string path, const Output& output, Prepare prepare)
        : right(produceWithoutFault(path, output, prepare))
        , m_path(std::move(path))
        , m_output(output)
        , m_prepare(std::move(prepare))
    {
    }

    // Each call opens a new report, so attempts don't influence one another through its state. The
    // call checks the outcome of the write, then repeats it on the same report without the fault,
    // and last looks for temporary files.
    void operator()(const Fault& fault) const
    {
        // Listed before the report is opened and compared after the inner block has closed it, so
        // files that an open report may rightly hold don't count as left behind.
        const std::set<std::string> temporaryFiles = listTemporaryFiles();
        {
            const OpenReport opened(m_path);
            m_prepare(opened);
            const Files earlier = writeEarlier(opened, right);
            // The call is made ready before the fault begins, so a refusal strikes the write and
            // not its preparation.
            const std::function<HResult()> write = opened.prepare(m_output);
            HResult result = plat::S_OK;
            // A failure must come with a refusal, but a refusal need not lead to a failure: the
            // write may manage without what it was denied, and then its files have to be right.
            const bool isRefused = fault.during([&] { result = write(); });
            if (failed(result)) {
                EXPECT_TRUE(isRefused);
                // A full disk must be named in the error description. For a lack of memory no text
                // is demanded.
                if (fault.seam != Seam::memory) {
                    EXPECT_THAT(KTString(plat::takeErrorDescription().view()).toUtf8(),
                        testing::ContainsRegex("Disk full|No space left"));
                }
                Files left = Files::read(opened.folder.getPath());
                if (fault.seam == Seam::memory) { // which is also needed after the first file has got its name
                    // Treats each finished new file as if it were still the earlier one. If the
                    // first of two files is already new and the second is still the earlier one,
                    // the first is replaced in left and the comparison below passes. A
                    // half-written file equals neither version, stays in left as it is, and fails
                    // the comparison.
                    for (auto& [name, content] : Files::readComparably(opened.folder.getPath()).contents) {
                        if (auto made = right.contents.find(name);
                            made != right.contents.end() && made->second == content)
                            left.contents[name] = earlier.contents.at(name);
                    }
                }
                // Compares the whole result of the read and not just the expected names, so an
                // additional file that was read fails the test too.
                EXPECT_EQ(left, earlier);
            } else { // Scratch data that the disk refuses stays in memory while there is room.
                EXPECT_EQ(Files::readComparably(opened.folder.getPath()), right);
            }
            // Uses the report that has just been refused something, so this also shows that the
            // failure did no harm to its state in memory.
            EXPECT_EQ(opened.produce(m_output), right) << "when there is room again";
        }
        EXPECT_EQ(listTemporaryFiles(), temporaryFiles);
    }

    // Must stay declared before m_path and m_prepare. Members are initialised in the order of
    // their declaration, and this one needs path and prepare before the constructor moves them
    // away.
    const Files right;

private:
    const std::string m_path;
    const Output m_output;
    const Prepare m_prepare;
};

// Returns the number of writes.
int fillDisk(const std::string& path, const Output& output, int usualPoints, const Prepare& prepare = leaveAsItIs)
{
    SCOPED_TRACE(output.file);
    const Refusal attempt(path, output, prepare);
    // If the second of two renames were refused, the first file would already be new, and Refusal
    // accepts such a mixture just for a lack of memory.
    if (attempt.right.contents.size() == 1) // Several files can't be renamed in one step.
        sweep({Seam::naming}, 1, attempt);
    if (isThorough())
        sweep({Seam::write, Fault::Kind::lasting}, 1, attempt);
    // Callers check this number, since a sweep that never met a write would prove nothing.
    return sweep({Seam::write, Fault::Kind::once}, usualPoints, attempt);
}

// Both sweeps share one Refusal, so the run that yields the right files happens once.
void refuseMemory(const std::string& path, const Output& output, const Prepare& prepare = leaveAsItIs)
{
    SCOPED_TRACE(output.file);
    const Refusal attempt(path, output, prepare);
    sweep({Seam::memory, Fault::Kind::once}, 2, attempt);
    sweep({Seam::memory, Fault::Kind::lasting}, 2, attempt);
}

// The child gets a copy of the open report through fork, so its death leaves the parent's report
// untouched; the two share the files on disk. The parent waits, so the folder no longer changes
// when this returns normally.
void writeInChildProcess(const OpenReport& opened, const Output& output, const Fault& fault)
{
    const pid_t child = fork();
    ASSERT_GE(child, 0);
    if (child == 0) {
        fault.during([&] { (void)opened.write(output); });
        // Reached if the fault didn't kill the child, which the parent then reports. _exit skips
        // the exit handlers and static destructors that the child has inherited, so it can't clean
        // up or print on behalf of the parent's test run.
        _exit(EXIT_SUCCESS);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    // WTERMSIG has a meaning just when WIFSIGNALED is true, hence the order. A normal exit or a
    // crash by another signal fails the test.
    EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL) << status;
}

void killWhileWriting(const std::string& path, const Output& output, const Prepare& prepare = leaveAsItIs)
{
    SCOPED_TRACE(output.file);
    const Files right = produceWithoutFault(path, output, prepare);
    auto attempt = [&](const Fault& fault) {
        const OpenReport opened(path);
        prepare(opened);
        Files earlier = writeEarlier(opened, right);
        // Nothing is killed here, so writeInChildProcess, which demands a SIGKILL, would fail. The
        // write runs in this process, where its result can be checked.
        if (fault.point == Fault::nowhere) {
            fault.during([&] { EXPECT_EQ(opened.write(output), plat::S_OK); });
            return;
        }
        writeInChildProcess(opened, output, fault);

        // Two views of the same folder: the raw one is compared with the earlier files, the
        // comparable one with the files of the undisturbed run.
        Files left = Files::read(opened.folder.getPath());
        Files comparable = Files::readComparably(opened.folder.getPath());
        // The index operator adds an empty entry for a missing name, which is why these objects
        // aren't const. A missing file thus counts as neither earlier nor right, and is reported
        // as torn.
        auto isEarlier = [&](const std::string& name) { return left.contents[name] == earlier.contents[name]; };
        for (const auto& [name, content] : right.contents) {
            EXPECT_TRUE(isEarlier(name) || comparable.contents[name] == content) << name << " is torn";
            // The main document has to change last. With a page and an image, a new image beside
            // the earlier page passes, but a new page beside the earlier image fails, because the
            // page would refer to something that isn't there yet. For the main document itself the
            // condition holds trivially.
            EXPECT_TRUE(isEarlier(output.file) || !isEarlier(name))
                << "the new document refers to the earlier " << name;
        }
        // The parent's report has written nothing so far, and now has to cope with whatever the
        // killed child left in the folder.
        EXPECT_EQ(opened.write(output), plat::S_OK);
        EXPECT_EQ(Files::readComparably(opened.folder.getPath()), right) << "the next run removes what was left";
    };
    // The count has to be positive, or no child was killed and the checks above never ran.
    EXPECT_GT(sweep({Seam::write, Fault::Kind::fatal}, 1, attempt), 0);
    EXPECT_GT(sweep({Seam::naming, Fault::Kind::fatal}, 1, attempt), 0);
}

// The empty classes give each group of tests a suite name of its own, so each can be instantiated
// separately; they inherit everything else.
class FullDisk : public ExampleTest { };
class NoMemory : public ExampleTest { };
class Killed : public ExampleTest { };
class ExportOnFullDisk : public ExportTest { };
class ExportWithoutMemory : public ExportTest { };
class KilledExport : public ExportTest { };

// A saved report on a table of notes.
class NotesTest : public HostTest {
protected:
    // The text is an expression of SQLite.
    NotesTest(int count, const std::string& text)
    {
        // The recursive query yields the ids from 1 to count: the row with count - 1 still passes
        // the condition and adds the last one. The text is pasted in as SQL, so it can refer to id
        // and differ from row to row.
        data.run(("create table notes (id integer, note varchar(250));"
                  "with recursive ids(id) as (select 1 union all select id + 1 from ids where id < "
            + std::to_string(count) + ") insert into notes select id, " + text + " from ids")
                     .c_str());
        m_columns = addTable(u"notes")(u"Fields");
    }
    // The tests open the file at path anew, so the sort key and the field must be in the report
    // before it is saved.
    void saveSortedBy(const Late& key)
    {
        report(u"RecordSortFields")(u"Add", key, vxAscendingOrder);
        addField(u"{notes.id}");
        report(u"SaveAs", text(path), vxDefaultFileFormat);
    }

    Late m_columns;
};

// The records don't fit into the memory that a document has for them, and the engine sorts them itself.
class Spilling : public NotesTest {
protected:
    // Each note is one letter repeated 240 times, followed by the id. For id 27 the letter is
    // char(65 + 1), a B, and the note ends in 27. The longest has 244 characters, which fits
    // varchar(250), and 9000 of them make about 2.2 million characters.
    Spilling()
        : NotesTest(9000, "printf('%.240c%d', char(65 + id % 26), id)")
    {
        // The key begins with the last two characters of the note, so id 1234 sorts under 34. The
        // sorted order therefore differs widely from the order in which the rows were inserted.
        saveSortedBy(report(u"FormulaFields")(u"Add", u"Key", u"Right({notes.note}, 2) + {notes.note}"));
    }
};

// SQLite sorts these texts, and calls the engine to compare them.
class Comparing : public NotesTest {
protected:
    // The notes begin with the same 140 letters and an é, so a comparison has to read past them to
    // the number. As 7 and 300 have no common factor, the numbers 0 to 299 each occur once, but
    // not in the order of the ids: id 1 gets 7, and id 43 gets 301 % 300 = 1.
    Comparing()
        : NotesTest(300, "printf('%.140cé%d', 'a', id * 7 % 300)")
    {
        saveSortedBy(m_columns[2]);
    }
};

// Fetches the interfaces, a text object and its font before the fault begins, so that a
// DesignChange consists of little more than the one call under test.
struct DesignedParts {
    explicit DesignedParts(const Late& report)
        : section(report(u"Sections")[u"D"].as<ISection>())
        , sections(report(u"Areas")[u"D"](u"Sections").as<ISections>())
        , alerts(report(u"ReportAlerts").as<IReportAlerts>())
        , text(report(u"Sections")[u"D"](u"AddTextObject", u"Old", 0, 0).as<ITextObject>())
    {
        EXPECT_EQ(text->get_Font(font), plat::S_OK);
    }

    Ref<ISection> section;
    Ref<ISections> sections;
    Ref<IReportAlerts> alerts;
    Ref<ITextObject> text;
    Ref<IFontDisp> font;
};

using DesignChange = HResult (*)(const DesignedParts&);

// The lambdas capture nothing, so they convert to plain function pointers. A failing test shows
// the index in this array: 0 adds a text object, 7 sets the bold font.
constexpr DesignChange designChanges[] = {
    [](const DesignedParts& parts) {
        Ref<ITextObject> added;
        return parts.section->AddTextObject(u"New", 0, 0, Variant::missing(), added);
    },
    [](const DesignedParts& parts) {
        Ref<IBoxObject> added;
        return parts.section->AddBoxObject(0, 0, 9, 9, Variant::missing(), added);
    },
    [](const DesignedParts& parts) {
        Ref<ILineObject> added;
        return parts.section->AddLineObject(0, 0, 0, 9999, Variant::missing(), added); // makes the section higher
    },
    [](const DesignedParts& parts) {
        Ref<ISubreportObject> added;
        return parts.section->AddSubreportObject(u"New", 0, 0, added);
    },
    [](const DesignedParts& parts) {
        Ref<ISection> added;
        return parts.sections->Add(Variant::missing(), added);
    },
    [](const DesignedParts& parts) {
        Ref<IReportAlert> added;
        return parts.alerts->Add(u"New", u"", true, u"true", u"", added);
    },
    [](const DesignedParts& parts) { return parts.text->put_Name(u"New"); },
    [](const DesignedParts& parts) { return parts.font->put_Bold(true); },
};

// A saved report with several parts of each kind, so that a second deletion finds another part.
class Deletion : public HostTest {
protected:
    Deletion()
    {
        const Late customers = addTable(u"customers")(u"Fields");
        const Late orders = addTable(u"orders")(u"Fields");
        const Late database = report(u"Database");
        const Late tables = database(u"Tables");
        // These become tables 3 to 5. The third is linked below as customers_1, while 4 and 5 stay
        // without links; the deletion at position 4 thus has another table behind it.
        for (int unused = 0; unused < 3; ++unused)
            addTable(u"customers");
        for (const auto& [from, to, column] : {std::tuple(1, 2, u"{orders.customer}"), {1, 3, u"{customers_1.id}"}}) {
            database(u"Links")(
                u"Add", tables[from], tables[to], u"{customers.id}", column, +vxJTEqual, +vxLTLookupParallel, false, 0);
        }
        for (const std::u16string name : {u"A", u"B", u"C"}) {
            report(u"FormulaFields")(u"Add", name, u"1");
            report(u"ParameterFields")(u"Add", name, +vxNumberField);
            report(u"RunningTotalFields")(u"Add", name);
        }
        for (const Late& field : {orders[3], orders[2]})
            report(u"RecordSortFields")(u"Add", field, +vxDescendingOrder);
        addGroups({customers[3], customers[2], orders[1]});
        for (const std::u16string name : {u"A", u"B"})
            report(u"ReportAlerts")(u"Add", name, name, true, u"Sum({orders.amount}, {customers.name}) > 50");
        report(u"Areas")[u"D"](u"Sections")(u"Add");
        report(u"Areas")[u"D"](u"Sections")(u"Add");
        addField(u"{orders.amount}");
        addCrossTab();
        report(u"SaveAs", text(path), +vxDefaultFileFormat);
    }

private:
    void addGroups(std::initializer_list<Late> fields) const
    {
        for (const Late& field : fields)
            report(u"AddGroup", -1, field, +vxGCAnyValue, +vxAscendingOrder);
        // The footers are numbered from 1, as GF1 to GF3 for three groups. Each gets a total,
        // which then serves as the key by which its group is sorted.
        for (int group = 1; group <= std::ssize(fields); ++group) {
            const Late footer = report(u"Sections")[text("GF" + std::to_string(group))];
            const Late total = footer(u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 0, 0)(u"Field");
            report(u"GroupSortFields")(u"Add", total, +vxDescendingOrder);
            footer(u"AddFieldObject", report(u"GroupNameFields")[group], 2000, 0);
        }
        // Must come after the loop, because the chart shows the first summary field, which the
        // loop has created.
        const Late chart = report(u"Sections")[u"RH"](u"AddGraphObject", +vxGroupGraph, 0, 0);
        chart(u"ConditionFields")(u"Add", u"{customers.country}");
        chart(u"SummaryFields")(u"Add", report(u"SummaryFields")[1]);
    }
    void addCrossTab() const
    {
        const Late crossTab = report(u"Sections")[u"RF"](u"AddCrossTabObject", 0, 0);
        for (const std::u16string field : {u"{customers.country}", u"{customers.name}", u"{orders.id}"}) {
            crossTab(u"RowGroups")(u"Add", field);
            crossTab(u"ColumnGroups")(u"Add", field);
        }
        crossTab(u"SummaryFields")(u"Add", u"{orders.amount}");
        crossTab(u"SummaryFields")(u"Add", u"{orders.id}");
    }
};

// addCrossTab puts the cross-tab into the report footer, and it is looked up there as the first
// object.
Late findCrossTab(const Late& report) { return report(u"Sections")[u"RF"](u"ReportObjects")[1]; }

// Describes one deletion: where to find the object that has the method, which position to pass,
// and the names of the method and of the property that counts what is left. The defaults suit the
// collections; groups are deleted through the report itself and need other names.
struct Deletable {
    Late (*findList)(const Late& report);
    std::int32_t position = 1;
    std::u16string_view deletion = u"Delete";
    std::u16string_view count = u"Count";
};

constexpr Deletable deletables[] = {
    {[](const Late& report) { return report; }, 1, u"DeleteGroup", u"NumberOfGroup"},
    {[](const Late& report) { return findCrossTab(report)(u"RowGroups"); }},
    {[](const Late& report) { return findCrossTab(report)(u"ColumnGroups"); }},
    {[](const Late& report) { return findCrossTab(report)(u"SummaryFields"); }},
    {[](const Late& report) { return report(u"Areas")[u"D"](u"Sections"); }},
    {[](const Late& report) { return report(u"RecordSortFields"); }},
    {[](const Late& report) { return report(u"GroupSortFields"); }},
    {[](const Late& report) { return report(u"FormulaFields"); }},
    {[](const Late& report) { return report(u"ParameterFields"); }},
    {[](const Late& report) { return report(u"RunningTotalFields"); }},
    {[](const Late& report) { return report(u"ReportAlerts"); }},
    {[](const Late& report) { return report(u"Database")(u"Links"); }},
    {[](const Late& report) { return report(u"Database")(u"Tables"); }, 4},
};

// Refuses memory to a change of the design, at each of its last requests.
void refuseMemoryToChange(const std::function<void(const Fault&)>& attempt)
{
    attempt({Seam::memory}); // learns what is right; a thorough sweep runs in other processes
    const int count = sweep({Seam::memory, Fault::Kind::once}, 0, attempt);
    if (isThorough()) {
        sweep({Seam::memory, Fault::Kind::lasting}, 0, attempt);
        return;
    }
    constexpr int requestsSinceTheChangeBegan = 40;
    // Goes backwards from the last request. With a count of 100 it tries the points 100 to 61;
    // with a count of 25 it stops at 1, because max keeps the lower bound at 0.
    for (int point = count; point > std::max(0, count - requestsSinceTheChangeBegan); --point) {
        SCOPED_TRACE(point);
        attempt({Seam::memory, Fault::Kind::once, point});
        attempt({Seam::memory, Fault::Kind::lasting, point});
    }
}

} // namespace

TEST_P(FullDisk, savingWithoutData) { EXPECT_GT(fillDisk(path, asSaved, 2), 0); }
TEST_P(FullDisk, savingWithData) { EXPECT_GT(fillDisk(path, asSaved, 2, readRecords), 0); }

FOR_EACH_EXAMPLE(FullDisk);

TEST_P(ExportOnFullDisk, leavesTheEarlierFiles) { EXPECT_GT(fillDisk(path, output, 1), 0); }
FOR_EACH_EXPORT(ExportOnFullDisk);

TEST_P(NoMemory, savingWithoutData) { refuseMemory(path, asSaved); }
TEST_P(NoMemory, savingWithData) { refuseMemory(path, asSaved, readRecords); }

// A host closes reports just when there is no memory left.
TEST_P(NoMemory, closingAndOpening)
{
    const Files right = OpenReport(path).produce();
    const KTString file = KTString::fromUtf8(path);
    auto attempt = [&](const Fault& fault) {
        OpenReport opened(path);
        opened.produce();
        // The typed interface is fetched beforehand and keeps the application within reach while
        // its report is dropped and opened again under the fault.
        const Ref<IApplication> application = opened.application.as<IApplication>();
        HResult result = plat::S_OK;
        Ref<IReport> other;
        const bool isRefused = fault.during([&] {
            // Releasing the old report is part of the test, so it happens under the fault too,
            // before the file is opened again.
            opened.report = {};
            result = application->OpenReport(file, Variant::missing(), other);
        });
        EXPECT_TRUE(!failed(result) || isRefused);
        // After a failure the same application must still be able to open the file. After a
        // success the report that was opened under the fault is the one to be checked.
        opened.report = failed(result) ? opened.application(u"OpenReport", text(path))
                                       : Late(plat::query<plat::IDispatch>(other.get()));
        EXPECT_EQ(opened.produce(), right);
    };
    sweep({Seam::memory, Fault::Kind::once}, 2, attempt);
    sweep({Seam::memory, Fault::Kind::lasting}, 2, attempt);
}

// The next run must not include an incomplete subreport.
TEST_P(NoMemory, importingASubreport)
{
    const Files right = OpenReport(path).produce();
    const KTString file = KTString::fromUtf8(path);
    auto attempt = [&](const Fault& fault) {
        const OpenReport opened(path);
        const Ref<ISection> section = opened.report(u"Sections")[1].as<ISection>();
        HResult result = plat::S_OK;
        fault.during([&] {
            Ref<ISubreportObject> added;
            result = section->ImportSubreport(file, 0, 0, added);
        });
        // A successful import adds a subreport, so the output can't be expected to equal right;
        // just the failure is comparable.
        if (failed(result)) {
            EXPECT_EQ(opened.produce(), right);
        }
    };
    sweep({Seam::memory, Fault::Kind::once}, 2, attempt);
    sweep({Seam::memory, Fault::Kind::lasting}, 2, attempt);
}

FOR_EACH_EXAMPLE(NoMemory);

TEST_P(ExportWithoutMemory, leavesTheEarlierFiles) { refuseMemory(path, output); }
FOR_EACH_EXPORT(ExportWithoutMemory);

// If memory runs out after the new file was renamed, the report can still be saved under the same name.
TEST(OwnFile, isStillKnownAfterASaveWithoutMemory)
{
    if (isThorough()) // The NoMemory tests have tried these allocations.
        return;
    const ScratchFolder folder;
    const std::string path = folder / "own.rpt";
    std::filesystem::copy_file(getExample("labels"), path);
    const OpenReport opened(path);
    // Holds the interface and the converted file name, so calling it under a fault asks for
    // nothing but the save itself.
    const std::function<HResult()> save = [report = opened.report.as<IReport>(), file = KTString::fromUtf8(path)] {
        return report->SaveAs(file, vxDefaultFileFormat);
    };
    const int count = sweep({Seam::memory}, 0, [&](const Fault& fault) { fault.during(save); });
    constexpr int requestsBehindTheNaming = 150;
    // With a count of 1000 this covers the points 1000 to 851, the part of the save in which the
    // renaming and what follows it are expected.
    for (int point = count; point > count - requestsBehindTheNaming; --point) {
        Fault {Seam::memory, Fault::Kind::once, point}.during(save);
        // The same report is used for each point, so the state left by one refusal carries over to
        // the next. The assertion therefore stops at the first point after which saving fails.
        ASSERT_EQ(save(), plat::S_OK) << point;
    }
}

// A call that fails changes nothing, so a second attempt must give what the first one would have given.
TEST(Design, canBeChangedAfterALackOfMemory)
{
    const Output asDefinition {"definition.txt", vxEFTReportDefinition};
    for (const DesignChange& change : designChanges) {
        SCOPED_TRACE(&change - designChanges);
        // Shared by the attempts for one change. The attempt without a fault fills them, so it has
        // to run first, as refuseMemoryToChange makes sure.
        Files before, right;
        auto attempt = [&](const Fault& fault) {
            const OpenReport opened(getExample("labels"));
            const DesignedParts parts(opened.report);
            if (fault.point == Fault::nowhere)
                before = opened.produce(asDefinition);
            HResult result = plat::S_OK;
            fault.during([&] { result = change(parts); });
            // First the definition must be as it was before the change, then the repeated change
            // must succeed. The comparison at the end applies to both ways, so a half-made change
            // that shows up twice in the definition is found.
            if (failed(result)) {
                EXPECT_EQ(opened.produce(asDefinition), before);
                EXPECT_EQ(change(parts), plat::S_OK);
            }
            const Files files = opened.produce(asDefinition);
            if (fault.point == Fault::nowhere)
                right = files;
            EXPECT_EQ(files, right);
        };
        refuseMemoryToChange(attempt);
    }
}

// A second attempt must not delete the next part.
TEST_F(Deletion, canBeRepeatedAfterALackOfMemory)
{
    for (const Deletable& deletable : deletables) {
        SCOPED_TRACE(&deletable - deletables);
        std::pair<int, Files> right;
        refuseMemoryToChange([&](const Fault& fault) {
            const OpenReport opened(path);
            const ChangeListener listener(opened.report, [] {});
            const Late list = deletable.findList(opened.report);
            std::int32_t member = 0;
            // The name is resolved before the fault, so the refused requests belong to the
            // deletion and not to the lookup.
            ASSERT_EQ(list.object()->getIDsOfNames({&deletable.deletion, 1}, &member), plat::S_OK);
            auto remove = [&, object = list.object()] {
                Variant position = deletable.position;
                return object->invoke(member, CallKind::method, {{&position, 1}, {}}, nullptr, nullptr, nullptr);
            };
            HResult result = plat::S_OK;
            fault.during([&] { result = remove(); });
            if (failed(result)) {
                EXPECT_EQ(remove(), plat::S_OK);
            }
            // The count reveals a deletion that reported failure but had taken effect. Of the
            // formulas A, B and C, one deletion leaves 2; if the failed call had already removed
            // A, the repeated one would remove B and leave 1.
            const std::pair<int, Files> left(list(deletable.count).number(), opened.produce());
            if (fault.point == Fault::nowhere)
                right = left;
            EXPECT_EQ(left, right);
        });
    }
}

TEST_F(Spilling, onAFullDiskWhileExporting)
{
    constexpr int writesWithoutSpilling = 10;
    // More than ten writes are demanded as a sign that the sort did go to the disk; otherwise the
    // test would pass without having tried what it is for.
    EXPECT_GT(fillDisk(path, asCsv, 2), writesWithoutSpilling);
}

TEST_F(Spilling, withoutMemory)
{
    if (isThorough()) // A small report reaches most of the same places in a fraction of the time.
        refuseMemory(getExample("labels"), asCsv);
    refuseMemory(path, asCsv);
}

// The next run must still notice what has changed since the records were read.
TEST_F(Spilling, withoutMemoryAfterAnEdit) { refuseMemory(path, asCsv, selectOtherRecords); }

TEST_F(Comparing, withoutMemory) { refuseMemory(path, asCsv); }

TEST_P(Killed, savingWithoutData) { killWhileWriting(path, asSaved); }
TEST_P(Killed, savingWithData) { killWhileWriting(path, asSaved, readRecords); }

FOR_EACH_EXAMPLE(Killed);

// An export may consist of several files, and then the check on the order of renaming in
// killWhileWriting matters; with a single file that check can't fail.
TEST_P(KilledExport, leavesWholeFiles) { killWhileWriting(path, output); }
FOR_EACH_EXPORT(KilledExport);
