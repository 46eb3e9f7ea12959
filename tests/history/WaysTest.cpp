// However one comes to a page, it says the same: each way makes a random design in an unusual manner, and compares it
// with the plain one.
//
//   DESIGNS=100000 FIRST_DESIGN=500 build/bin/test-history --gtest_filter='*Ways*'     tries more than ./check does

#include "UserLocale.h"
#include "history/Design.h"

#include <chrono>
#include <ranges>
#include <regex>
#include <sys/syscall.h>

// --- The machine's clock

static std::atomic<std::time_t> clockOffset = 0;

// Takes the place of the system's function in the whole process.
extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept
{
    const auto result = static_cast<int>(syscall(SYS_clock_gettime, clock, time));
    if (clock == CLOCK_REALTIME)
        time->tv_sec += clockOffset;
    return result;
}

namespace {

// The day and the locale in which reports run. It is noon, so that no day begins during a comparison.
class Surroundings {
public:
    explicit Surroundings(std::chrono::sys_days day, const char* locale = "en_US.UTF-8")
        : m_locale(locale)
    {
        clockOffset = 0;
        const auto now = std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now());
        clockOffset = (day + std::chrono::hours(12) - now).count();
    }
    Surroundings(const Surroundings&) = delete;
    Surroundings& operator=(const Surroundings&) = delete;
    ~Surroundings() { clockOffset = m_outerOffset; }

private:
    const UserLocale m_locale;
    const std::time_t m_outerOffset = clockOffset;
};

const std::u16string idFormula = u"'id ' & ToText({orders.id}, 0, '') & ';'";

// Lists the orders of which that formula tells.
std::string listIds(const std::string& text)
{
    static const std::regex id("id (\\d+);");
    std::set<int> numbers;
    for (std::sregex_iterator found(text.begin(), text.end(), id), end; found != end; ++found)
        numbers.insert(std::stoi((*found)[1]));
    std::string ids;
    for (const int number : numbers)
        ids += (ids.empty() ? "" : ", ") + std::to_string(number);
    return ids;
}

// --- The ways

class Comparison {
public:
    Comparison(const ShopDatabase& database, const ShopDatabase& changing, const Design& design, std::uint32_t seed)
        : m_database(database)
        , m_changing(changing)
        , m_design(design)
        , m_draw(seed)
    {
    }

    void changeSurroundings();
    void changeStructure();
    void select();
    void embed();
    void changeColumns();
    void exportFormats();
    void groupOnServer();

    std::string difference; // the first that was found
    bool hasShown = false; // something else than errors

private:
    Late make(const Design& design) const { return make(design, m_database); }
    Late make(const Design&, const ShopDatabase&) const;
    std::set<int> addParts(const Late& report, const Design& design) const
    {
        return addParts(report, design, m_database);
    }
    // Returns the numbers of those that were refused.
    static std::set<int> addParts(const Late& report, const Design&, const ShopDatabase&);
    Late open(const std::string& path) const;
    std::string show(const Late& report, std::int32_t format = vxEFTPortableDocFormat) const;
    void compare(const char* what, const std::string& shown, const std::string& expected);
    std::optional<std::string> listTrue(const std::u16string& condition) const;
    Design getSettings() const;
    Design without(std::initializer_list<Part::Kind>) const;

    const ShopDatabase& m_database;
    const ShopDatabase& m_changing;
    const Design& m_design;
    Draw m_draw;
    ScratchFolder m_folder;
    Late m_application {createObject<plat::IDispatch>(classes::Application)};
};

Late Comparison::make(const Design& design, const ShopDatabase& database) const
{
    const Late report = m_application(u"NewReport");
    database.addTables(report);
    addParts(report, design, database);
    return report;
}

std::set<int> Comparison::addParts(const Late& report, const Design& design, const ShopDatabase& database)
{
    std::set<int> refused;
    for (const Part& part : design) {
        try {
            addPart(report, part, database);
        } catch (const std::runtime_error&) {
            refused.insert(part.number);
        }
    }
    return refused;
}

Late Comparison::open(const std::string& path) const
{
    const Late report = m_application(u"OpenReport", text(path), 1);
    m_database.logOn(report);
    return report;
}

std::string Comparison::show(const Late& report, std::int32_t format) const
{
    try {
        const std::string shown = exportTo(report, m_folder / "shown", format);
        return shown + listAlerts(report);
    } catch (const std::runtime_error& error) {
        return std::string("error: ") + error.what();
    }
}

void Comparison::compare(const char* what, const std::string& shown, const std::string& expected)
{
    const bool isError = expected.starts_with("error");
    hasShown |= !isError;
    if (shown == expected || !difference.empty() || (isError && shown.starts_with("error")))
        return;
    difference = std::string(what) + ": " + showDifference(shown, expected);
}

Design Comparison::without(std::initializer_list<Part::Kind> kinds) const
{
    Design fewer;
    std::ranges::copy_if(m_design, std::back_inserter(fewer),
        [&](const Part& part) { return std::ranges::find(kinds, part.kind) == kinds.end(); });
    return fewer;
}

// The day, the locale and the file's name are others than at the last run, or when the records were saved.
void Comparison::changeSurroundings()
{
    using namespace std::chrono_literals;
    constexpr std::chrono::sys_days before = 2024y / 3 / 28, newYear = 2024y / 1 / 1, leapDay = 2024y / 2 / 29,
                                    lastDay = 2024y / 12 / 31, later = 2024y / 9 / 10;
    const std::string path = m_folder / "saved.rpt";
    Late plain, kept;
    {
        const Surroundings surroundings(m_draw.pick({before, newYear, leapDay, lastDay}));
        plain = make(m_design);
        plain(u"SaveAs", text(path), +vxDefaultFileFormat);
        std::filesystem::rename(path, m_folder / "plain.rpt");
        kept = make(m_design);
        show(kept);
        if (failed(kept.tryCall(u"SaveAs", text(path), +vxDefaultFileFormat)))
            return; // as its records can't be read
    }
    const Surroundings surroundings(m_draw.pick({later, newYear, leapDay, lastDay}),
        m_draw.pick({"en_US.UTF-8", "de_DE.UTF-8", "en_GB.UTF-8", "tr_TR.UTF-8"}));
    for (const Late& report : {plain, kept})
        report.put(u"ReportTitle", u"Ames");
    compare("kept open", show(kept), show(plain));
    if (std::ranges::find(m_design, Part::Kind::parameter, &Part::kind) != m_design.end())
        return; // Its values are saved with the data only.

    const std::string renamed = m_folder / "renamed.rpt";
    std::filesystem::rename(path, renamed);
    const std::string shown = show(open(renamed));
    std::filesystem::rename(m_folder / "plain.rpt", renamed);
    compare("saved with data", shown, show(open(renamed)));
}

// Groups, tables and columns get their final order when totals, charts and cross-tabs are there.
void Comparison::changeStructure()
{
    Design parts = m_design;
    const auto first = std::ranges::find(parts, Part::Kind::group, &Part::kind);
    const auto last =
        std::ranges::find_if(first, parts.end(), [](const Part& part) { return part.kind != Part::Kind::group; });
    const auto count = static_cast<int>(last - first);
    std::vector<std::array<int, 2>> swaps(count > 0 ? static_cast<std::size_t>(m_draw.below(4)) : 0);
    for (auto& [group, other] : swaps) {
        group = m_draw.below(count);
        other = m_draw.below(count);
        std::swap(first[group], first[other]);
    }

    const Late plain = m_application(u"NewReport");
    m_database.addTables(plain);
    const Late changed = m_application(u"NewReport");
    m_database.addTables(changed);
    const int extra = m_draw.below(4); // among the groups; the last is none
    const Late tables = changed(u"Database")(u"Tables");
    const bool addsFirst = m_draw.chance(50);
    auto addExtra = [&] {
        if (extra < 3)
            changed(u"AddGroup", std::min(extra, changed(u"NumberOfGroup").number()),
                findField(changed, u"{orders.id}"), +vxGCAnyValue, +vxAscendingOrder);
    };
    if (addsFirst)
        addExtra();
    if (addParts(plain, m_design) != addParts(changed, parts) || plain(u"NumberOfGroup").number() != count)
        return; // Some totals need the final order.
    if (!addsFirst)
        addExtra();
    if (m_draw.chance(50))
        show(changed);
    if (extra < 3)
        changed(u"DeleteGroup", findGroup(changed, u"{orders.id}"));
    for (const auto& [group, other] : swaps | std::views::reverse)
        changed(u"SwapGroups", group + 1, other + 1);
    if (m_draw.chance(40))
        tables[1].put(u"Name", u"sales");
    compare("changed", show(changed), show(plain));
}

// Returns what decides whether a condition is true.
Design Comparison::getSettings() const
{
    Design settings;
    std::ranges::copy_if(m_design, std::back_inserter(settings),
        [](const Part& part) { return part.kind == Part::Kind::parameter || part.kind == Part::Kind::option; });
    return settings;
}

// Returns the orders for which the condition itself prints true; none if it can't be printed.
std::optional<std::string> Comparison::listTrue(const std::u16string& condition) const
{
    Design design = getSettings();
    design.push_back(
        {.kind = Part::Kind::formula, .number = 99, .field = u"if " + condition + u" then " + idFormula + u" else ''"});
    design.push_back({.kind = Part::Kind::field, .field = u"{@f99}"});
    const std::string listed = show(make(design), vxEFTCommaSeparatedValues);
    return listed.starts_with("error") ? std::nullopt : std::optional(listIds(listed));
}

// The database selects, and so does the engine among records that it has.
void Comparison::select()
{
    Design chosen = m_design;
    const auto selection = std::ranges::find(chosen, Part::Kind::selection, &Part::kind);
    if (selection == chosen.end())
        return;
    const std::u16string condition = selection->field;
    if (const std::optional<std::string> ids = listTrue(condition))
        selection->field =
            KTString::fromUtf8(ids->empty() ? "{orders.id} < 0" : "{orders.id} in [" + *ids + "]").string();
    const std::string expected = show(make(chosen));
    compare("selected by the database", show(make(m_design)), expected);

    const Late kept = make(without({Part::Kind::selection}));
    show(kept);
    kept.put(u"RecordSelectionFormula", condition);
    compare("selected among kept records", show(kept), expected);

    const auto alert = std::ranges::find(m_design, Part::Kind::alert, &Part::kind);
    if (alert == m_design.end())
        return;
    Design alone = getSettings();
    alone.push_back({.kind = Part::Kind::selection, .field = condition});
    alone.push_back(*alert);
    const std::string shown = show(make(alone));
    if (const std::optional<std::string> ids = listTrue(u"(" + condition + u") and " + alert->field))
        compare("alerts", listIds(shown), *ids);
}

// As a subreport, linked by values or ranges.
void Comparison::embed()
{
    const int values = m_draw.below(range + 1);
    // Which has no subreport itself, nor pages.
    const Design design = without({Part::Kind::subreport, Part::Kind::special, Part::Kind::suppression});
    const Late plain = m_application(u"NewReport");
    m_database.addTables(plain);
    addParts(plain, design);
    addParameter(plain, u"Chosen", values);
    plain.put(u"ReportTitle", u"inner"); // A subreport's title is its name.
    const std::string selection = plain(u"RecordSelectionFormula").string();
    plain.put(u"RecordSelectionFormula",
        text((selection.empty() ? "" : "(" + selection + ") and ") + "{orders.customer} = {?Chosen}"));

    const Late outer = m_application(u"NewReport");
    addParameter(outer, u"Chosen", values);
    const Late object = outer(u"Sections")[u"RH"](u"AddSubreportObject", u"inner", 0, 0);
    const Late inner = object(u"OpenSubreport");
    m_database.addTables(inner);
    addParts(inner, design);
    object(u"Links")(u"Add", u"{?Chosen}", u"{orders.customer}");
    auto words = [&](const Late& report) { // An error names the subreport.
        return std::regex_replace(show(report, vxEFTText), std::regex("\\s+(Subreport 'inner'$)?"), "\n");
    };
    compare("as a subreport", words(outer), words(plain));
}

// A column gets another type or length while the process stays up. An error may say so.
void Comparison::changeColumns()
{
    const std::string path = m_folder / "plain.rpt";
    const std::string column = m_draw.pick({"pieces", "city", "day"});
    m_changing.fill();
    const std::u16string field = KTString::fromUtf8("{orders." + column + "}").string();
    const bool isSummarized = m_draw.chance(20); // by the database
    const std::u16string group = u"{orders.customer}";
    Late design = make(isSummarized ? Design {{.kind = Part::Kind::group, .number = 1, .field = group},
                           {.kind = Part::Kind::total, .field = field, .group = group, .choice = vxSTMaximum}}
                                    : m_design,
        m_changing);
    if (isSummarized)
        design(u"Areas")[u"D"].put(u"Suppress", true);
    else
        design(u"Sections")[u"D"](u"AddFieldObject", field, 0, 750);
    design.put(u"PerformGroupingOnServer", isSummarized);
    design.put(u"VerifyOnEveryPrint", m_draw.chance(70));
    design(u"SaveAs", text(path), +vxDefaultFileFormat);
    Late kept = open(path);
    show(kept);
    m_changing.fill(column);
    kept(u"DiscardSavedData");
    const std::string shown = show(kept);
    design = kept = {}; // Their connection ends with them.
    const Late fresh = open(path);
    fresh.put(u"VerifyOnEveryPrint", true);
    if (!shown.starts_with("error") || shown.find("." + column) == shown.npos)
        compare("after the change", shown, show(fresh));
}

// All formats show the values of the pages, but for charts and cross-tabs, and GetNextRows returns the same records.
void Comparison::exportFormats()
{
    using enum Part::Kind;
    Design design = without({chart, crossTab, Part::Kind::alert, special, suppression, groupOption});
    // A formula may fail in a record whose value is on no page.
    std::erase_if(design, [](const Part& part) { return part.field.find(u" / ") != part.field.npos; });
    design.push_back({.kind = Part::Kind::formula, .number = 99, .field = idFormula});
    design.push_back({.kind = Part::Kind::field, .number = 30, .field = u"{@f99}"});
    const Late report = make(design);
    const std::string ids = listIds(show(report, vxEFTText));
    if (ids.empty())
        return; // A report without records has its empty details on pages only.
    constexpr std::pair<const char*, std::int32_t> formats[] = {{"pdf", vxEFTPortableDocFormat},
        {"csv", vxEFTCommaSeparatedValues}, {"tsv", vxEFTTabSeparatedValues}, {"txt", vxEFTText}, {"xml", vxEFTXML},
        {"html", vxEFTHTML40}, {"rtf", vxEFTEditableRichText}, {"xls", vxEFTExcel97}};
    for (const auto& [extension, format] : formats)
        exportTo(report, m_folder / "report." + extension, format);
    std::ofstream view(m_folder / "report.view", std::ios::binary);
    const Late pages =
        report(u"PageEngine")(u"CreatePageGenerator", plat::SafeArray(std::vector<std::int32_t>()))(u"Pages");
    for (int page = 1; page <= pages(u"Count").number(); ++page)
        view << textOf(
            pages[page](u"RenderHTML", true, +vxPlainPageStyle, +vxToolbarRefreshButton, u"", +vxUISafeArrayType));
    view.close();
    compare("other formats", runCommand("/usr/bin/python3 formats.py " + (m_folder / "")).output, "");

    std::int32_t count = 60;
    Variant rows;
    if (failed(report.as<IReport>()->GetNextRows(0, count, rows)))
        count = 0;
    std::string all;
    Variant value;
    for (std::int32_t row = 0; row < count; ++row) {
        for (std::int32_t column = 0; rows.getArray()->getElement({row, column}, value) == plat::S_OK; ++column)
            all += Late(value).isMissing() ? "" : Late(value).string();
    }
    compare("rows", listIds(all), ids);
}

// The database forms the groups.
void Comparison::groupOnServer()
{
    const bool ignoresCase = m_draw.chance(50);
    // Only SQLite returns the records in the same order each time.
    const bool isSorted = m_database.kind != ShopDatabase::Kind::sqlite || m_draw.chance(50);
    const bool hasTotalsOnly = m_draw.chance(50); // which the database can make
    auto isLeftOut = [&](const Part& part) {
        using enum Part::Kind;
        if (part.kind == sorting) // The database has no use for formulas that decide the order, and which may fail.
            return !isSorted || part.field.find(u'@') != part.field.npos;
        // A sum of codes can have more digits than the engine's numbers keep, so the last ones differ.
        if (part.kind == total && part.field == u"{orders.code}" && part.choice == vxSTSum)
            return true;
        const bool isEasy = part.kind == total
            ? part.choice == vxSTSum || part.choice == vxSTMaximum || part.choice == vxSTCount
            : part.kind == Part::Kind::group || part.kind == selection || part.kind == parameter;
        return hasTotalsOnly && !isEasy;
    };
    Design design = m_design;
    std::erase_if(design, isLeftOut);
    auto hideDetails = [&](bool onServer) {
        const Late report = make(design);
        report(u"Areas")[u"D"].put(u"Suppress", true);
        report.put(u"CaseInsensitiveSQLData", ignoresCase);
        report.put(u"PerformGroupingOnServer", true); // which ends ConvertNullFieldToDefault
        report.put(u"PerformGroupingOnServer", onServer);
        return show(report);
    };
    compare("grouped by the database", hideDetails(true), hideDetails(false));
}

struct Way {
    const char* name;
    void (Comparison::*compare)();
};

constexpr Way allWays[] = {
    {"Surroundings", &Comparison::changeSurroundings},
    {"Structure", &Comparison::changeStructure},
    {"Selection", &Comparison::select},
    {"Subreport", &Comparison::embed},
    {"Columns", &Comparison::changeColumns},
    {"Formats", &Comparison::exportFormats},
    {"Grouping", &Comparison::groupOnServer},
};

// Faults that are known: the way is tried without these parts, or not at all. Delete a row when its fault is mended.
struct OpenFault {
    void (Comparison::*way)(); // null for all
    std::string_view part; // a piece of its description; empty for the whole way
    const char* fault;
};
constexpr std::array<OpenFault, 0> openFaults {};

const char* findOpenFault(const Way& way, const std::string& part)
{
    const auto open = std::ranges::find_if(openFaults, [&](const OpenFault& fault) {
        return (!fault.way || fault.way == way.compare) && part.find(fault.part) != part.npos;
    });
    return open == openFaults.end() ? nullptr : open->fault;
}

class Ways : public testing::TestWithParam<std::tuple<Way, ShopDatabase::Kind>> { };

} // namespace

TEST_P(Ways, leadToTheSamePage)
{
    const auto& [way, kind] = GetParam();
    if (const char* const fault = findOpenFault(way, ""))
        GTEST_SKIP() << fault;
    const ShopDatabase database(kind);
    const ShopDatabase changing(kind, "new_");
    const std::uint32_t first = readNumber("FIRST_DESIGN", 0);
    const std::uint32_t count = readNumber("DESIGNS", 15);
    std::uint32_t shown = 0;
    for (std::uint32_t seed = first; seed < first + count; ++seed) {
        auto findDifference = [&](const Design& design) {
            const Surroundings surroundings(std::chrono::year(2024) / 9 / 10);
            Comparison comparison(database, changing, design, seed);
            (comparison.*way.compare)();
            shown += comparison.hasShown;
            return comparison.difference;
        };
        Draw draw(seed);
        Design design = drawDesign(draw);
        std::erase_if(design, [&](const Part& part) { return findOpenFault(way, describe(part)) != nullptr; });
        std::string difference = findDifference(design);
        if (difference.empty())
            continue;
        // Leaves out what isn't needed for the difference, but for the last part, which decides the order.
        for (std::size_t place = 0; place + 1 < design.size();) {
            Design fewer = design;
            fewer.erase(fewer.begin() + static_cast<std::ptrdiff_t>(place));
            if (std::string found = findDifference(fewer); found.empty()) {
                ++place;
            } else {
                design = std::move(fewer);
                difference = std::move(found);
            }
        }
        std::string parts;
        for (const Part& part : design)
            parts += "  " + describe(part) + "\n";
        ADD_FAILURE() << "design " << seed << "\n" << parts << difference;
    }
    EXPECT_GT(shown, count / 8);
    std::cout << shown << " of " << count << " designs were shown\n";
}

static std::string nameTest(const testing::TestParamInfo<Ways::ParamType>& info)
{
    const char* const databases[] = {"Sqlite", "PostgreSql", "MariaDb"};
    return std::string(std::get<0>(info.param).name) + databases[static_cast<int>(std::get<1>(info.param))];
}

INSTANTIATE_TEST_SUITE_P(All, Ways,
    testing::Combine(testing::ValuesIn(allWays),
        testing::Values(ShopDatabase::Kind::sqlite, ShopDatabase::Kind::postgreSql, ShopDatabase::Kind::mariaDb)),
    nameTest);
