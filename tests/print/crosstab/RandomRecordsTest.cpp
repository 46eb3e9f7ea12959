// Random records go through random cross-tabs. Every cell must equal a plain computation over the list of its records.

#include "print/crosstab/CrossTabRun.h"

#include <numeric>
#include <random>

namespace {

using Operation = RDSummaryOperation;

// Records are told apart by their address, so two sales with equal values still count as two.
struct Sale {
    std::array<int, 4> keys; // the first two are for rows, the others for columns
    double amount;
    double weight;
};
using Sales = std::vector<const Sale*>;

constexpr int parameterN = 2;
// With 50, the percentile is the median, which lets compute() use one formula for both.
constexpr int percentile = 50;

// Needs at least one sale, because it divides by their number and reads the ends of the sorted
// list. An empty result means that the operation is undefined for so few or such uniform records.
std::optional<double> compute(Operation operation, const Sales& sales)
{
    const auto n = static_cast<double>(sales.size());
    auto sumOf = [&](auto term) {
        return std::accumulate(
            sales.begin(), sales.end(), 0.0, [&](double sum, const Sale* s) { return sum + term(*s); });
    };
    const double mean = sumOf([](const Sale& s) { return s.amount; }) / n;
    const double meanWeight = sumOf([](const Sale& s) { return s.weight; }) / n;
    const double squares = sumOf([&](const Sale& s) { return std::pow(s.amount - mean, 2); });
    const double weightSquares = sumOf([&](const Sale& s) { return std::pow(s.weight - meanWeight, 2); });
    const double products = sumOf([&](const Sale& s) { return (s.amount - mean) * (s.weight - meanWeight); });
    std::vector<double> sorted;
    std::map<double, int> counts;
    for (const Sale* sale : sales)
        sorted.push_back(sale->amount), ++counts[sale->amount];
    std::ranges::sort(sorted);
    std::vector<std::pair<double, int>> byFrequency(counts.begin(), counts.end());
    // The map yields the amounts in ascending order and the stable sort keeps that order among
    // equal counts, so the lower amount wins a tie. Amounts 3, 3, 5, 5, 1 give 3, 5, 1: the mode
    // is 3 and the second most frequent is 5.
    std::ranges::stable_sort(byFrequency, std::greater(), &std::pair<double, int>::second);
    // The value is passed as a function so that it is computed only if defined. Otherwise the
    // second largest of a single sale would index before the start of the list.
    auto onlyIf = [](bool isDefined, auto value) { return isDefined ? std::optional<double>(value()) : std::nullopt; };

    switch (operation) {
    case Operation::sum:
        return mean * n;
    case Operation::average:
        return mean;
    case Operation::sampleVariance:
        return onlyIf(n > 1, [&] { return squares / (n - 1); });
    case Operation::sampleStandardDeviation:
        return onlyIf(n > 1, [&] { return std::sqrt(squares / (n - 1)); });
    case Operation::maximum:
        return sorted.back();
    case Operation::minimum:
        return sorted.front();
    case Operation::count:
        return n;
    case Operation::populationVariance:
        return squares / n;
    case Operation::populationStandardDeviation:
        return std::sqrt(squares / n);
    case Operation::distinctCount:
        return static_cast<double>(counts.size());
    case Operation::correlation:
        // The product is zero if the amounts or the weights are all equal, apart from rounding.
        // Whole numbers that differ give a sum of squares of at least 0.5 each, far above the
        // limit.
        return onlyIf(squares * weightSquares > 1e-9, [&] { return products / std::sqrt(squares * weightSquares); });
    case Operation::covariance:
        return products / n;
    case Operation::weightedAverage:
        return sumOf([](const Sale& s) { return s.amount * s.weight; }) / (meanWeight * n);
    case Operation::median:
    case Operation::percentile:
        // Both indexes meet in the middle of an odd number of amounts. For 1, 2, 5, 9 they are 1
        // and 2, which gives 3.5.
        return (sorted[(sorted.size() - 1) / 2] + sorted[sorted.size() / 2]) / 2;
    case Operation::nthLargest:
        // Equal amounts count separately here: the second largest of 1, 6, 6 is 6. The second most
        // frequent, by contrast, needs two different amounts.
        return onlyIf(n >= parameterN, [&] { return sorted[sorted.size() - parameterN]; });
    case Operation::nthSmallest:
        return onlyIf(n >= parameterN, [&] { return sorted[parameterN - 1]; });
    case Operation::mode:
        return byFrequency.front().first;
    case Operation::nthMostFrequent:
        return onlyIf(counts.size() >= parameterN, [&] { return byFrequency[parameterN - 1].first; });
    case Operation::placeholder:
        break;
    }
    return {};
}

// A row or column, with the records of all groups around it, from the grand total inwards.
struct Line {
    std::string name;
    // The first entry holds the records of the grand total and the last those of the line itself,
    // so a line at depth 2 has three entries.
    std::vector<Sales> path;
};

struct TopN {
    std::int16_t count = 0; // 0: the groups aren't sorted by their totals
    bool isDescending = false;
    bool discardsOthers = false;
    bool includesTies = false;
};

// Appends the groups inside `line`, then "Others", then `line` itself, so totals follow their
// groups as in the grid. It calls itself with the next key and the remaining levels; without
// levels it appends just the line.
void listLines(const Line& line, std::size_t firstKey, std::span<const TopN> levels, std::vector<Line>& lines)
{
    std::map<int, Sales> byKey;
    for (const Sale* sale : levels.empty() ? Sales() : line.path.back())
        byKey[sale->keys[firstKey]].push_back(sale);
    std::vector<std::pair<int, Sales>> groups(byKey.begin(), byKey.end());
    const TopN top = levels.empty() ? TopN() : levels.front();
    // The amounts are whole, so rounding removes the error of computing a sum from its mean and
    // makes equal totals compare equal. Negating the total sorts it in descending order while ties
    // stay in the order of their keys.
    auto rank = [&](const auto& group) {
        return std::round(*compute(Operation::sum, group.second)) * (top.isDescending ? -1 : 1);
    };
    std::size_t kept = groups.size();
    if (top.count > 0) {
        std::ranges::stable_sort(groups, {}, rank);
        kept = std::min<std::size_t>(kept, top.count);
        // With a count of 1 and totals of 9, 9 and 4, two groups are kept.
        while (top.includesTies && kept < groups.size() && rank(groups[kept]) == rank(groups[kept - 1]))
            ++kept;
    }

    // The empty list added to the path collects the records of the groups that aren't kept. This
    // line isn't divided further.
    Line others {"Others", line.path};
    others.path.emplace_back();
    for (std::size_t i = 0; i < groups.size(); ++i) {
        Line inner {"k" + std::to_string(groups[i].first), line.path};
        inner.path.push_back(groups[i].second);
        if (i < kept)
            listLines(inner, firstKey + 1, levels.subspan(1), lines);
        else
            std::ranges::copy(groups[i].second, std::back_inserter(others.path.back()));
    }
    // Discarding the others removes their line only: their records stay in the path of `line` and
    // count in its total.
    if (kept < groups.size() && !top.discardsOthers)
        lines.push_back(others);
    lines.push_back(line);
}

Sales intersect(const Sales& a, const Sales& b)
{
    Sales both;
    std::ranges::copy_if(
        a, std::back_inserter(both), [&](const Sale* sale) { return std::ranges::count(b, sale) > 0; });
    return both;
}

// For a share, the whole is the group at `percentageLevel` on the path of the chosen axis, crossed
// with the same line of the other axis. A cell of 5 in a whole of 20 gives 25. A line that lies
// above that level, such as the grand total for level 1, counts as 100.
std::optional<double> computeCell(const RDSummarySettings& summary, const Line& row, const Line& column)
{
    std::optional<double> value = compute(summary.operation, intersect(row.path.back(), column.path.back()));
    if (summary.crossTabAxis == 0)
        return value;
    const auto& [own, other] = summary.crossTabAxis == 1 ? std::tie(row, column) : std::tie(column, row);
    if (summary.percentageLevel >= own.path.size())
        return 100;
    double whole = *compute(summary.operation, intersect(own.path[summary.percentageLevel], other.path.back()));
    // Amounts can be negative, so a whole can be zero even with records in it; the share is then
    // 0.
    return std::abs(whole) < 1e-9 ? 0 : *value / whole * 100;
}

class RandomCrossTab {
public:
    // The order of the members matters: makeTable() draws from m_random and fills m_sales, so both
    // must exist before m_data is made. There are 1 to 90 sales.
    explicit RandomCrossTab(std::uint32_t seed)
        : m_random(seed)
        , m_sales(1 + below(90))
        , m_data(makeTable().c_str())
        , m_run(m_data, u"t")
        , m_crossTab(addCrossTab(m_run.report, m_run.report.reportFooter()))
    {
        for (RDGridAxis axis : bothAxes) {
            // At most two levels, as each axis has two keys.
            for (std::size_t count = below(3); count > 0; --count)
                addLevel(axis);
        }
        for (int i = 0; i < static_cast<int>(Operation::placeholder); ++i)
            addOperation(static_cast<Operation>(i), 0);
        for (std::int32_t axis : {1, 2}) {
            addOperation(Operation::sum, axis);
            addOperation(Operation::distinctCount, axis);
        }
    }

    void check()
    {
        Line all {"", {{}}};
        for (const Sale& sale : m_sales)
            all.path[0].push_back(&sale);
        RDPerAxis<std::vector<Line>> lines;
        auto grid = require(m_run.start(m_run.check())->getCrossTabGrid(m_crossTab));
        for (RDGridAxis axis : bothAxes) {
            listLines(all, getFirstKey(axis), m_levels[axis], lines[axis]);
            // The counts must agree before the names and cells are looked up by the same index in
            // both lists.
            ASSERT_EQ(grid->getNNodes(axis), lines[axis].size());
            for (std::size_t i = 0; i < lines[axis].size(); ++i)
                ASSERT_EQ(grid->getGroupName(grid->getNode(axis, i)).toUtf8(), lines[axis][i].name);
        }
        for (std::size_t row = 0; row < grid->getNRows(); ++row) {
            for (std::size_t column = 0; column < grid->getNColumns(); ++column)
                ASSERT_NO_FATAL_FAILURE(checkCell(grid->getCell(row, column), lines.rows[row], lines.columns[column]));
        }
    }

private:
    // The standard fixes the output of mt19937 but not that of its distributions, so the plain
    // remainder makes a seed give the same records everywhere.
    std::size_t below(std::size_t limit) { return m_random() % limit; }
    static std::size_t getFirstKey(RDGridAxis axis) { return axis == RDGridAxis::rows ? 0 : 2; }

    // Writes the same random values to m_sales and to the SQL text, which is what makes the two
    // computations comparable. Keys are 0 to 3, so their text order is also their numeric order.
    std::string makeTable()
    {
        std::string sql = "create table t (k0 text, k1 text, k2 text, k3 text, amount real, weight real); begin;";
        for (Sale& sale : m_sales) {
            sql += "insert into t values (";
            for (int& key : sale.keys)
                sql += "'k" + std::to_string(key = static_cast<int>(below(4))) + "', ";
            // Amounts run from -2 to 6, so totals can be zero or negative. Weights run from 1 to
            // 5, so a weighted average never divides by zero.
            sale.amount = static_cast<double>(below(9)) - 2;
            sale.weight = static_cast<double>(1 + below(5));
            sql += std::to_string(sale.amount) + ", " + std::to_string(sale.weight) + ");";
        }
        return sql + "commit";
    }

    void addLevel(RDGridAxis axis)
    {
        // The number of levels so far picks the next key, so the name must be made before the new
        // level is appended: rows take t.k0, then t.k1, and columns t.k2, then t.k3.
        KTString name = KTString::fromUtf8("t.k" + std::to_string(getFirstKey(axis) + m_levels[axis].size()));
        RDGroupOptions& options = addGroup(m_crossTab, axis, m_run.report.databaseField(name)).options;
        TopN& top = m_levels[axis].emplace_back();
        // The default entry stays in the list, so listLines() finds one TopN for each level. Only
        // row groups get limits.
        if (axis == RDGridAxis::columns || below(2) == 0)
            return;
        top = {static_cast<std::int16_t>(1 + below(3)), below(2) == 0, below(2) == 0, below(2) == 0};
        options.setSortKeys({{top.isDescending, 0}});
        options.setGroupSortLimits(top.count, top.discardsOthers, top.includesTies);
    }

    void addOperation(Operation operation, std::int32_t percentageAxis)
    {
        // Relies on correlation, covariance and weighted average being neighbours in the
        // enumeration.
        bool hasSecondField = operation >= Operation::correlation && operation <= Operation::weightedAverage;
        m_summaries.push_back({.field = &m_run.report.databaseField(u"t.amount"),
            .operation = operation,
            .secondField = hasSecondField ? &m_run.report.databaseField(u"t.weight") : nullptr,
            .parameter = static_cast<std::uint16_t>(operation == Operation::percentile ? percentile : parameterN),
            .percentageLevel = static_cast<std::uint16_t>(below(2)),
            .crossTabAxis = percentageAxis});
        require(m_crossTab.getDefinition().addSummarizedField(m_summaries.back()));
    }

    // Cells hold a hundred times their number, hence the division. A missing value becomes NAN,
    // which fails the comparison, while an operation that compute() calls undefined isn't
    // compared.
    void checkCell(const DSGridCell& cell, const Line& row, const Line& column)
    {
        ASSERT_EQ(cell.isEmpty(), intersect(row.path.back(), column.path.back()).empty());
        for (std::size_t i = 0; i < m_summaries.size() && !cell.isEmpty(); ++i) {
            if (std::optional<double> expected = computeCell(m_summaries[i], row, column)) {
                ASSERT_NEAR(cell.getNumericValue(i).value_or(NAN) / 100, *expected, 1e-6)
                    << "summary " << i << " at " << row.name << ", " << column.name;
            }
        }
    }

    std::mt19937 m_random;
    std::vector<Sale> m_sales;
    DataFile m_data;
    TestRun m_run;
    RDCrossTabObject& m_crossTab;
    RDPerAxis<std::vector<TopN>> m_levels;
    std::vector<RDSummarySettings> m_summaries;
};

TEST(RandomRecords, giveTheTotalsOfAPlainComputation)
{
    // Stops after the first seed that fails; the trace names it, so that it can be run alone.
    for (std::uint32_t seed = 1; seed <= 60 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        RandomCrossTab(seed).check();
    }
}

} // namespace
