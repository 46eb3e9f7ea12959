/*
 * Replaces totals in footers by subtotal functions, where a recalculation from the numbers on the
 * sheet gives the same value. The constructor notes by object name which fields the details show
 * and which functions the summaries use. For each block, insertFunctions then records rows,
 * columns and groups of details and collects the plain numbers, against which findFunction checks
 * each total. That state grows from block to block, so blocks must come in order, with beginSheet
 * between two sheets.
 */
#include "plugins/worksheet/Totals.h"

#include <numeric>

namespace worksheet {

namespace {

using Function = xls::Subtotal::Function;
using Kind = pages::Section::Kind;

// In the order of QPFSummaryFieldRecord::Operation.
constexpr Function functions[] = {Function::sum, Function::average, Function::maximum, Function::minimum,
    Function::count, Function::sampleVariance, Function::sampleDeviation, Function::populationVariance,
    Function::populationDeviation};

// Needs at least one value, which findFunction ensures, since a maximum of none is undefined. For
// 2, 4 and 6 the squares add up to 8, so the sample variance is 8 / 2 = 4 and the population
// variance 8 / 3. A single value makes the sample variance 0 / 0, which equals nothing, so such a
// total stays a number.
double calculate(Function function, std::span<const double> values)
{
    const auto count = static_cast<double>(values.size());
    const double sum = std::accumulate(values.begin(), values.end(), 0.0);
    double squares = 0;
    for (const double value : values)
        squares += std::pow(value - sum / count, 2);
    switch (function) {
    case Function::average:
        return sum / count;
    case Function::count:
        return count;
    case Function::maximum:
        return std::ranges::max(values);
    case Function::minimum:
        return std::ranges::min(values);
    case Function::sampleDeviation:
        return std::sqrt(squares / (count - 1));
    case Function::populationDeviation:
        return std::sqrt(squares / count);
    case Function::sampleVariance:
        return squares / (count - 1);
    case Function::populationVariance:
        return squares / count;
    case Function::sum:
        break;
    }
    return sum;
}

} // namespace

Totals::Totals(const QPFReportRecord& report)
{
    for (const QPFAreaRecord* area : report.areas) {
        for (const QPFSectionRecord* section : area->sections) {
            for (const QPFObjectRecord* object : section->objects) {
                const QPFFieldRecord* field = object->kind == QPFObjectKind::field ? object->field->field : nullptr;
                if (field && area->kind == QPFAreaKind::details)
                    m_detailFields[object->name] = field->name;
                else if (field && field->kind == QPFFieldKind::summary
                    && field->summary->operation < std::size(functions))
                    m_summaries[object->name] = {functions[field->summary->operation], field->summary->field->name};
            }
        }
    }
}

void Totals::beginSheet()
{
    // Both hold rows of one sheet. Without groups, noteDetail also starts m_lastDetailRow afresh.
    m_numbers.clear();
    m_groups.clear();
}

void Totals::insertFunctions(xls::Block& block, std::size_t firstRow, std::span<const CellSource> sources)
{
    for (const CellSource& source : sources) {
        const std::size_t row = firstRow + source.row;
        // Details are noted in the same pass that tests the footers, so a footer finds those that
        // precede it in its own block.
        if (source.section && source.section->kind == Kind::detail)
            noteDetail(source, row);
        xls::Cell& cell = block.rows[source.row].cells[source.column];
        if (const double* value = std::get_if<double>(&cell.value)) {
            if (const std::optional subtotal = source.section ? findFunction(source, row, *value) : std::nullopt) {
                cell.value = *subtotal;
            } else {
                // Kept in the order of rows even if the sources aren't, because findFunction
                // searches it by halves. A total that became a function isn't entered, so an outer
                // total doesn't count it in addition to the details.
                std::vector<Number>& numbers = m_numbers[source.column];
                const Number number {row, *value};
                numbers.insert(std::ranges::upper_bound(numbers, number.row, {}, &Number::row), number);
            }
        }
    }
}

void Totals::noteDetail(const CellSource& source, std::size_t row)
{
    if (auto field = m_detailFields.find(source.object->name.view()); field != m_detailFields.end())
        m_columns[field->second] = source.column;
    m_lastDetailRow = m_groups.empty() ? row : std::max(m_lastDetailRow, row);

    const pages::GroupPath& path = source.section->groupPath;
    for (std::size_t level = 0; level <= path.size(); ++level) {
        const auto part = std::span(path).first(level);
        if (level < m_groups.size() && std::ranges::equal(m_groups[level].path, part)) {
            // In a report with columns, a later detail may stand higher than the first one.
            m_groups[level].firstRow = std::min(m_groups[level].firstRow, row);
        } else {
            // A new group ends the old one of its level and all deeper ones. If the path changes
            // from A, B to A, C, levels 0 and 1 stay and level 2 begins at this row.
            m_groups.resize(level);
            m_groups.push_back({{part.begin(), part.end()}, row});
        }
    }
}

std::optional<xls::Subtotal> Totals::findFunction(const CellSource& source, std::size_t row, double value) const
{
    const auto summary = m_summaries.find(source.object->name.view());
    const std::size_t level = source.section->level;
    const bool isFooter = source.section->kind == Kind::groupFooter || source.section->kind == Kind::reportFooter;
    // A group stays in m_groups until a detail of another one comes, so its footer still finds it.
    // If the paths differ, the rows belong to other records.
    if (summary == m_summaries.end() || !isFooter || level >= m_groups.size()
        || m_groups[level].path != source.section->groupPath)
        return {};
    const auto column = m_columns.find(summary->second.field);
    if (column == m_columns.end() || !m_numbers.contains(column->second))
        return {};

    const xls::Subtotal subtotal {
        summary->second.function, column->second, m_groups[level].firstRow, m_lastDetailRow, value};
    const std::vector<Number>& numbers = m_numbers.at(subtotal.column);
    std::vector<double> values;
    std::transform(std::ranges::lower_bound(numbers, subtotal.firstRow, {}, &Number::row),
        std::ranges::upper_bound(numbers, subtotal.lastRow, {}, &Number::row), std::back_inserter(values),
        std::mem_fn(&Number::value));
    // The tolerance grows with the value: for 1000 it is about 0.000001.
    constexpr double precision = 1e-9;
    // A function whose range includes its own cell would be a circular reference.
    const bool coversItself = source.column == subtotal.column && row <= subtotal.lastRow; // in a report with columns
    const bool isSame = !coversItself && !values.empty()
        && std::abs(calculate(subtotal.function, values) - value) <= precision * (1 + std::abs(value));
    return isSame ? std::optional(subtotal) : std::nullopt;
}

} // namespace worksheet
