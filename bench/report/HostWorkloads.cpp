// Work that goes through the public interface. Each command prints its measurement, if any.
//
//   host-workloads first-page DATABASE FOLDER           seconds until page 1 of an unsorted listing is in a print file
//   host-workloads listing DATABASE FILE                exports the table "orders" in the file's format
//   host-workloads csv DATABASE FILE                    exports the table "wide"
//   host-workloads save DATABASE FILE                   seconds for saving a listing with its data
//   host-workloads pictures DATABASE TABLE FILE         exports the columns "id" and "picture"
//   host-workloads scans DATABASE FILE N                exports "scan1" to "scanN" of a record in their own size
//   host-workloads small DATABASE FOLDER THREADS N      one-page reports a second, and the growth of memory in KiB
//   host-workloads invoices REPORT FILE kept|opened N   exports N invoices of a report that is opened once or N times
//   host-workloads subreports DATABASE FILE N           exports N records with a linked subreport each
//   host-workloads formulas DATABASE FILE               exports the table "orders" through formulas of many kinds
//   host-workloads parameter DATABASE FILE N            exports the records that match one of N values of a parameter
//   host-workloads sorted DATABASE FILE engine|database exports the view "sales", sorted by one or the other
//   host-workloads groups DATABASE FILE                 exports the totals of five groups within each other
//   host-workloads cross-tab DATABASE FILE              exports the sales of each product in each region

#include "Designer.h"

#include <chrono>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <thread>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;

// The steady clock never goes back, even if the system's time is set meanwhile.
double secondsSince(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

// The file counts in pages, first the whole size and then the resident part. With pages of 4 KiB,
// 1000 resident pages give 4000.
long residentKiB()
{
    long size = 0;
    long resident = 0;
    std::ifstream("/proc/self/statm") >> size >> resident;
    return resident * 4;
}

// Designs the plain listing on which several commands build: those for the first page, saving,
// parameters and small reports add their own steps to the report that comes back.
Ref<IReport> designListing(const Engine& engine, const std::string& database)
{
    Ref<IReport> report = engine.newReport();
    Designer design(engine, report);
    design.addTable(database, u"orders");
    design.startSection(u"D", points(12), {.size = 8});
    // The fields start at 0, 90 and 180 points and are 80 wide, which leaves gaps of 10.
    for (std::int32_t left = 0; auto field : {u"{orders.id}", u"{orders.ordered_on}", u"{orders.quantity}"})
        design.addField(field, {std::exchange(left, left + points(90)), points(80)});
    return report;
}

// Takes the best of 20 rounds, since disturbances can only make a round slower. One engine serves
// them all, so its start is not in the time.
void firstPage(const std::string& database, const std::string& folder)
{
    Engine engine;
    double best = 1e9;
    for (int round = 0; round < 20; ++round) {
        // Each round gets a new report, designed before the clock starts, so that it can't profit
        // from what an earlier report has read.
        Ref<IReport> report = designListing(engine, database);
        auto start = Clock::now();
        engine.check(report->PrintOutEx(false, 1, true, 1, 1, plat::fromUtf8(folder + "/first.pdf")));
        best = std::min(best, secondsSince(start));
    }
    std::cout << best << "\n";
}

void exportListing(const std::string& database, const std::string& output)
{
    Engine engine;
    // The temporary reference lives until the end of this statement, so the report outlasts the
    // export.
    engine.exportReport(*designListing(engine, database), output);
}

void exportWideTable(const std::string& database, const std::string& output)
{
    constexpr int columnCount = 20;
    Engine engine;
    Ref<IReport> report = engine.newReport();
    Designer design(engine, report);
    design.addTable(database, u"wide");
    design.startSection(u"D", points(12), {.size = 8});
    // The columns are named from c0 to c19. They start 25 points apart and are 24 wide, so the
    // last one ends at 499 points.
    for (int column = 0; column < columnCount; ++column)
        design.addField(plat::fromUtf8("{wide.c" + std::to_string(column) + "}"), {points(25 * column), points(24)});
    engine.exportReport(*report, output);
}

void exportPictures(const std::string& database, const std::string& table, const std::string& output)
{
    Engine engine;
    Ref<IReport> report = engine.newReport();
    Designer design(engine, report);
    design.addTable(database, plat::fromUtf8(table));
    Ref<ISection> details = design.startSection(u"D", points(80), {.size = 8});
    design.addField(plat::fromUtf8("{" + table + ".id}"), {0, points(40)});
    Ref<IBlobFieldObject> picture;
    // The object takes its size from the picture when it is added. Width and height can therefore
    // be set only afterwards, and the section's height last of all.
    engine.check(details->AddBlobFieldObject(plat::fromUtf8("{" + table + ".picture}"), points(50), 0, picture));
    engine.check(picture->put_Width(points(100)));
    engine.check(picture->put_Height(points(75)));
    engine.check(details->put_Height(points(80))); // it had grown with the picture's own size
    engine.exportReport(*report, output);
}

void exportScans(const std::string& database, const std::string& output, int count)
{
    Engine engine;
    Ref<IReport> report = engine.newReport();
    Designer design(engine, report);
    design.addTable(database, u"scans");
    Ref<ISection> details = design.startSection(u"D", points(80), {.size = 8});
    // The columns count from 1. All pictures have the same position and keep the size they come
    // with, as nothing here sets a width or a height.
    for (int number = 1; number <= count; ++number) {
        const std::string column = "{scans.scan" + std::to_string(number) + "}";
        Ref<IBlobFieldObject> picture;
        engine.check(details->AddBlobFieldObject(plat::fromUtf8(column), 0, 0, picture));
    }
    engine.exportReport(*report, output);
}

void saveWithData(const std::string& database, const std::string& output)
{
    Engine engine;
    Ref<IReport> report = designListing(engine, database);
    // The records are read before the clock starts, so the time is that of saving alone.
    engine.check(report->ReadRecords());
    const auto start = Clock::now();
    engine.check(report->SaveAs(plat::fromUtf8(output), vxDefaultFileFormat));
    std::cout << secondsSince(start) << "\n";
}

// Compares a report that stays open with one that is opened anew for each invoice. Both ways set
// the same parameters and write to the same output path, so only the opening differs.
void exportInvoices(const std::string& path, const std::string& output, bool isKept, int count)
{
    Engine engine;
    Ref<IReport> report = engine.openReport(path);
    for (int number = 0; number < count; ++number) {
        if (!isKept) {
            // Letting go of the old report first avoids holding two of them at once.
            report = nullptr;
            report = engine.openReport(path);
        }
        // Both ends of the range get the same number, so each export shows a single invoice.
        for (std::int32_t position : {1, 2}) { // the first and the last invoice
            Ref<IParameterFieldDefinition> limit;
            engine.check(engine.get(*report, &IReport::get_ParameterFields)->get_Item(position, limit));
            // A report that is kept still has the value of the previous round. Without clearing,
            // the new value would be added to it.
            engine.check(limit->ClearCurrentValueAndRange());
            // The numbers run from 1001 to 1144 and then start again: round 143 takes 1144, round
            // 144 takes 1001.
            engine.check(limit->AddCurrentValue(1001.0 + number % 144));
        }
        engine.exportReport(*report, output);
    }
}

void exportSubreports(const std::string& database, const std::string& output, int count)
{
    Engine engine;
    Ref<IReport> report = engine.newReport();
    Designer design(engine, report);
    design.addTable(database, u"orders");
    // The limit applies to the outer report, and thereby sets how many times the subreport runs.
    design.select(plat::fromUtf8("{orders.id} <= " + std::to_string(count)));
    design.startSection(u"D", points(12), {.size = 8});
    design.addField(u"{orders.id}", {0, points(60)});
    Ref<ISubreportObject> subreport = design.addSubreport(u"Date", {points(70), points(200)});
    // The subreport is a report of its own, with its own table and sections, so it gets a designer
    // of its own.
    Designer inner(engine, engine.get(*subreport, &ISubreportObject::OpenSubreport));
    inner.addTable(database, u"orders");
    // Without its report header and footer, the subreport takes no more room than its details
    // need.
    inner.suppress({u"RH", u"RF"});
    inner.startSection(u"D", points(12), {.size = 8});
    inner.addField(u"{orders.ordered_on}", {0, points(180)});
    Ref<ISubreportLink> link;
    // The link ties the id of the outer record to the id inside. For order 7 the subreport reads
    // just the rows with id 7, not the whole table.
    engine.check(engine.get(*subreport, &ISubreportObject::get_Links)->Add(u"{orders.id}", u"{orders.id}", link));
    engine.exportReport(*report, output);
}

void exportFormulas(const std::string& database, const std::string& output)
{
    // Each formula exercises another part of the language: arithmetic, conditions, text, dates,
    // loops and a variable that lives on from record to record. In "kind", a quantity of 2 gives
    // few, 9 gives some and 10 gives many. In "loop", n goes 1, 3, 6, then 10 is halved to 5, and
    // the next 10 to 5 again. In "sum", quantities of 3 and 5 give 3 and then 8.
    static constexpr std::pair<const char16_t*, const char16_t*> formulas[] = {
        {u"price", u"{orders.quantity} * 1.19 - 0.05"},
        {u"kind",
            u"if {orders.quantity} in [1, 2, 3] then 'few' else if {orders.quantity} > 9 then 'many' else 'some'"},
        {u"text", u"UpperCase(Left(ToText({orders.ordered_on}), 4)) & '-' & Trim(ToText({orders.id}, 0))"},
        {u"week", u"DateDiff('d', {orders.ordered_on}, DateAdd('m', 1, {orders.ordered_on})) + Round({orders.id} / 7)"},
        {u"loop",
            u"local numbervar n := 0; local numbervar i; for i := 1 to 50 do n := n + i; while n > 9 do n := n / 2; n"},
        {u"sum", u"whileprintingrecords; numbervar sum; sum := sum + {orders.quantity}; sum"},
    };
    Engine engine;
    Ref<IReport> report = engine.newReport();
    Designer design(engine, report);
    design.addTable(database, u"orders");
    design.startSection(u"D", points(12), {.size = 8});
    for (std::int32_t left = 0; const auto& [name, text] : formulas) {
        Ref<IFormulaFieldDefinition> formula;
        // The formula has to exist before a field can refer to it by its name with the @ in front.
        engine.check(engine.get(*report, &IReport::get_FormulaFields)->Add(name, text, formula));
        // Six fields at steps of 85 points end at 505.
        design.addField(std::u16string(u"{@") + name + u"}", {std::exchange(left, left + points(85)), points(80)});
    }
    engine.exportReport(*report, output);
}

void exportMatches(const std::string& database, const std::string& output, int valueCount)
{
    Engine engine;
    Ref<IReport> report = designListing(engine, database);
    Ref<IParameterFieldDefinition> wanted;
    // The parameter is added before the selection formula below, which refers to it by name.
    engine.check(engine.get(*report, &IReport::get_ParameterFields)->Add(u"Wanted", vxNumberField, wanted));
    // This comes before the values, as the parameter is to hold more than one of them.
    engine.check(wanted->put_EnableMultipleValues(true));
    for (int value = 1; value <= valueCount; ++value)
        engine.check(wanted->AddCurrentValue(7.0 * value));
    // Comparing with a parameter of many values is true if one of them matches. With three values,
    // the orders 7, 14 and 21 are selected.
    engine.check(report->put_RecordSelectionFormula(u"{orders.id} = {?Wanted}"));
    engine.exportReport(*report, output);
}

// A field by which only the engine can sort. It gives the same order as the column does.
Ref<IFieldDefinition> addQuantityFormula(const Engine& engine, IReport& report)
{
    Ref<IFormulaFieldDefinition> formula;
    // Doubling keeps both the order and the ties: 3, 3 and 5 become 6, 6 and 10. So the formula
    // sorts and groups the records just as the column would.
    engine.check(engine.get(report, &IReport::get_FormulaFields)->Add(u"Pieces", u"2 * {sales.quantity}", formula));
    return plat::query<IFieldDefinition>(formula.get());
}

// Only the first sort key differs between the two ways. The other two are the same columns each
// time and settle the order among equal quantities.
void exportSorted(const std::string& database, const std::string& output, bool byEngine)
{
    Engine engine;
    Ref<IReport> report = engine.newReport();
    Designer design(engine, report);
    design.addTable(database, u"sales");
    // The formula must be there before the sort fields name it.
    if (byEngine)
        addQuantityFormula(engine, *report);
    design.sortBy({byEngine ? u"{@Pieces}" : u"{sales.quantity}", u"{sales.customer}", u"{sales.product}"});
    design.startSection(u"D", points(12), {.size = 8});
    // The fields are 125 points wide and start 130 apart, from 0 to 390.
    for (std::int32_t left = 0;
         auto field : {u"{sales.customer}", u"{sales.product}", u"{sales.ordered_on}", u"{sales.quantity}"})
        design.addField(field, {std::exchange(left, left + points(130)), points(125)});
    engine.exportReport(*report, output);
}

void exportGroups(const std::string& database, const std::string& output)
{
    Engine engine;
    Ref<IReport> report = engine.newReport();
    Designer design(engine, report);
    design.addTable(database, u"sales");
    // The details are hidden, so the file has the totals without the single sales.
    design.suppress({u"D"});
    for (auto column : {u"{sales.region}", u"{sales.customer}", u"{sales.product}", u"{sales.price}"})
        design.addGroup(column);
    // The fifth group is on the formula field, which is handed over as an object, while the four
    // above go by the names of their columns.
    engine.check(report->AddGroup(-1, addQuantityFormula(engine, *report).get(), vxGCAnyValue, vxAscendingOrder));
    // A group footer exists only once its group does, so this loop follows the grouping. The
    // levels count from 1, and two sums in each of five footers make ten totals.
    for (int level = 1; level <= 5; ++level) {
        design.startSection(plat::fromUtf8("GF" + std::to_string(level)), points(12), {.size = 8});
        design.addSum(u"{sales.quantity}", {points(290), points(60)});
        design.addSum(u"{sales.amount}", {points(360), points(100)});
    }
    engine.exportReport(*report, output);
}

void exportCrossTab(const std::string& database, const std::string& output)
{
    Engine engine;
    Ref<IReport> report = engine.newReport();
    Designer design(engine, report);
    design.addTable(database, u"sales");
    design.suppress({u"D"});
    // In the report footer the table comes once, after all records, and covers them all.
    design.startSection(u"RF", points(60), {.size = 8});
    // Products make the rows, regions the columns, and the amounts fill the cells.
    design.addCrossTab({u"{sales.product}"}, u"{sales.region}", u"{sales.amount}", {});
    engine.exportReport(*report, output);
}

// Does the work of one request: opens the saved report, sets its parameter and exports it. Nothing
// is kept for the next call but what the engine itself holds.
void runSmallReport(const Engine& engine, const std::string& path, const std::string& output, int number)
{
    Ref<IReport> report = engine.openReport(path);
    Ref<IParameterFieldDefinition> first;
    engine.check(engine.get(*report, &IReport::get_ParameterFields)->get_Item(1, first));
    // The selection formula takes 20 ids from this value on. Number 0 gives the orders 1 to 20,
    // number 899 gives 900 to 919, and number 900 starts again at 1.
    engine.check(first->SetCurrentValue(1.0 + number % 900, {}));
    engine.exportReport(*report, output);
}

// Saves one report as a file, then has several threads open, fill and export it over and over.
// Speed and memory are measured only after a shorter run of the same work.
void smallReports(const std::string& database, const std::string& folder, int threadCount, int reportsEach)
{
    Engine engine;
    std::string path = folder + "/small.rpt";
    Ref<IReport> report = designListing(engine, database);
    Ref<IParameterFieldDefinition> first;
    engine.check(engine.get(*report, &IReport::get_ParameterFields)->Add(u"First", vxNumberField, first));
    // Both ends count, so the range holds 20 ids. The parameter has to be added first, as the
    // formula names it twice.
    engine.check(report->put_RecordSelectionFormula(u"{orders.id} in {?First} to {?First} + 19"));
    engine.check(first->SetCurrentValue(1.0, {}));
    engine.check(report->SaveAs(plat::fromUtf8(path), vxDefaultFileFormat));
    // The references are dropped before the threads start, so from here on they work from the
    // saved file alone.
    first = nullptr;
    report = nullptr;

    auto runAll = [&](int count) {
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < threadCount; ++thread) {
            // The thread's number is captured by value, because the loop changes it while the
            // threads run. The rest may be captured by reference: the vector joins all threads
            // before runAll returns.
            threads.emplace_back([&, thread] {
                // The system changes a folder for one thread at a time.
                const std::string ownFolder = folder + "/" + std::to_string(thread);
                // An existing folder is no error, which matters because the second run uses the
                // same folders as the first.
                std::filesystem::create_directory(ownFolder);
                // Every thread has its own engine, and its start is part of the measured time.
                Engine own;
                for (int number = 0; number < count; ++number)
                    runSmallReport(own, path, ownFolder + "/small.pdf", number);
            });
        }
    };
    // With N = 200, each thread makes 20 reports here. Below 10 the division gives 0, and nothing
    // is warmed up.
    runAll(reportsEach / 10); // fills the caches
    // Taken after the first run, so the difference shows what further reports add, not what the
    // first ones needed.
    long memory = residentKiB();
    auto start = Clock::now();
    runAll(reportsEach);
    // Four threads with 200 reports each in 2 seconds give 400 a second. The time is read before
    // the memory, as the output is evaluated from left to right.
    std::cout << threadCount * reportsEach / secondsSince(start) << " " << residentKiB() - memory << "\n";
}

} // namespace

int main(int argumentCount, char** arguments)
{
    // Leaves out the program's name, so position 0 is the command and its own arguments start at
    // 1.
    const std::vector<std::string> given(arguments + 1, arguments + argumentCount);
    // An argument that is missing or is no number throws an exception, and only when a command
    // asks for it.
    auto number = [&given](std::size_t position) { return std::stoi(given.at(position)); };
    // The entries only hold the calls. An argument is looked up when its command runs, so each
    // command needs no more than its own.
    const std::map<std::string, std::function<void()>> commands = {
        {"first-page", [&] { firstPage(given.at(1), given.at(2)); }},
        {"listing", [&] { exportListing(given.at(1), given.at(2)); }},
        {"csv", [&] { exportWideTable(given.at(1), given.at(2)); }},
        {"save", [&] { saveWithData(given.at(1), given.at(2)); }},
        {"pictures", [&] { exportPictures(given.at(1), given.at(2), given.at(3)); }},
        {"scans", [&] { exportScans(given.at(1), given.at(2), number(3)); }},
        {"small", [&] { smallReports(given.at(1), given.at(2), number(3), number(4)); }},
        {"invoices", [&] { exportInvoices(given.at(1), given.at(2), given.at(3) == "kept", number(4)); }},
        {"subreports", [&] { exportSubreports(given.at(1), given.at(2), number(3)); }},
        {"formulas", [&] { exportFormulas(given.at(1), given.at(2)); }},
        {"parameter", [&] { exportMatches(given.at(1), given.at(2), number(3)); }},
        {"sorted", [&] { exportSorted(given.at(1), given.at(2), given.at(3) == "engine"); }},
        {"groups", [&] { exportGroups(given.at(1), given.at(2)); }},
        {"cross-tab", [&] { exportCrossTab(given.at(1), given.at(2)); }},
    };
    // Both lookups throw if the command is missing or unknown. They stand inside the function so
    // that this happens within runProgram.
    return runProgram("host-workloads", [&] { commands.at(given.at(0))(); });
}
