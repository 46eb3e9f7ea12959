// Work that goes through the public interface. Each command prints its measurement.
//
//   host-workloads first-page DATABASE FOLDER         seconds until page 1 of an unsorted listing is in a print file
//   host-workloads csv DATABASE FILE                  prints nothing; exports the table "wide"
//   host-workloads save DATABASE FILE                 seconds for saving a listing with its data
//   host-workloads pictures DATABASE TABLE FILE       prints nothing; exports the columns "id" and "picture"
//   host-workloads small DATABASE FOLDER THREADS N    one-page reports a second, and the growth of memory in KiB

#include "Designer.h"

#include <chrono>
#include <fstream>
#include <iostream>
#include <thread>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;

double secondsSince(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

long residentKiB()
{
    long size = 0;
    long resident = 0;
    std::ifstream("/proc/self/statm") >> size >> resident;
    return resident * 4;
}

Ref<IReport> designListing(const Engine& engine, const std::string& database)
{
    Ref<IReport> report = engine.newReport();
    Designer design(engine, report);
    design.addTable(database, u"orders");
    design.startSection(u"D", points(12), {.size = 8});
    for (std::int32_t left = 0; auto field : {u"{orders.id}", u"{orders.ordered_on}", u"{orders.quantity}"})
        design.addField(field, {std::exchange(left, left + points(90)), points(80)});
    return report;
}

void firstPage(const std::string& database, const std::string& folder)
{
    Engine engine;
    double best = 1e9;
    for (int round = 0; round < 20; ++round) {
        Ref<IReport> report = designListing(engine, database);
        auto start = Clock::now();
        engine.check(report->PrintOutEx(false, 1, true, 1, 1, plat::fromUtf8(folder + "/first.pdf")));
        best = std::min(best, secondsSince(start));
    }
    std::cout << best << "\n";
}

void exportWideTable(const std::string& database, const std::string& output)
{
    constexpr int columnCount = 20;
    Engine engine;
    Ref<IReport> report = engine.newReport();
    Designer design(engine, report);
    design.addTable(database, u"wide");
    design.startSection(u"D", points(12), {.size = 8});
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
    engine.check(details->AddBlobFieldObject(plat::fromUtf8("{" + table + ".picture}"), points(50), 0, picture));
    engine.check(picture->put_Width(points(100)));
    engine.check(picture->put_Height(points(75)));
    engine.check(details->put_Height(points(80))); // it had grown with the picture's own size
    engine.exportReport(*report, output);
}

void saveWithData(const std::string& database, const std::string& output)
{
    Engine engine;
    Ref<IReport> report = designListing(engine, database);
    engine.check(report->ReadRecords());
    const auto start = Clock::now();
    engine.check(report->SaveAs(plat::fromUtf8(output), vxDefaultFileFormat));
    std::cout << secondsSince(start) << "\n";
}

void runSmallReport(const Engine& engine, const std::string& path, const std::string& output, int number)
{
    Ref<IReport> report = engine.openReport(path);
    Ref<IParameterFieldDefinition> first;
    engine.check(engine.get(*report, &IReport::get_ParameterFields)->get_Item(1, first));
    engine.check(first->SetCurrentValue(1.0 + number % 900, {}));
    engine.exportReport(*report, output);
}

void smallReports(const std::string& database, const std::string& folder, int threadCount, int reportsEach)
{
    Engine engine;
    std::string path = folder + "/small.rpt";
    Ref<IReport> report = designListing(engine, database);
    Ref<IParameterFieldDefinition> first;
    engine.check(engine.get(*report, &IReport::get_ParameterFields)->Add(u"First", vxNumberField, first));
    engine.check(report->put_RecordSelectionFormula(u"{orders.id} in {?First} to {?First} + 19"));
    engine.check(first->SetCurrentValue(1.0, {}));
    engine.check(report->SaveAs(plat::fromUtf8(path), vxDefaultFileFormat));
    first = nullptr;
    report = nullptr;

    auto runAll = [&](int count) {
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < threadCount; ++thread) {
            threads.emplace_back([&, thread] {
                Engine own;
                for (int number = 0; number < count; ++number)
                    runSmallReport(own, path, folder + "/small" + std::to_string(thread) + ".pdf", number);
            });
        }
    };
    runAll(reportsEach / 10); // fills the caches
    long memory = residentKiB();
    auto start = Clock::now();
    runAll(reportsEach);
    std::cout << threadCount * reportsEach / secondsSince(start) << " " << residentKiB() - memory << "\n";
}

} // namespace

int main(int argumentCount, char** arguments)
{
    return runProgram("host-workloads", [&] {
        if (argumentCount == 4 && arguments[1] == std::string_view("save"))
            saveWithData(arguments[2], arguments[3]);
        else if (argumentCount == 4 && arguments[1] == std::string_view("csv"))
            exportWideTable(arguments[2], arguments[3]);
        else if (argumentCount == 5)
            exportPictures(arguments[2], arguments[3], arguments[4]);
        else if (argumentCount == 4)
            firstPage(arguments[2], arguments[3]);
        else if (argumentCount == 6)
            smallReports(arguments[2], arguments[3], std::stoi(arguments[4]), std::stoi(arguments[5]));
        else
            throw std::runtime_error("wrong arguments");
    });
}
