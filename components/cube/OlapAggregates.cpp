/*
 * Merges partial figures into totals and keeps them by key, with the figures of all keys in one
 * vector and the map holding where each key's run starts.
 */
#include "cube/OlapAggregates.h"

void OlapFigure::merge(const OlapFigure& other, OlapMeasure::Function function)
{
    hasRows |= other.hasRows;
    if (other.count == 0)
        return;
    // The initial 0 must not take part in a minimum or maximum.
    if (count == 0)
        value = other.value;
    else if (function == OlapMeasure::Function::minimum)
        value = std::min(value, other.value);
    else if (function == OlapMeasure::Function::maximum)
        value = std::max(value, other.value);
    else
        value += other.value;
    count += other.count;
}

std::optional<double> OlapFigure::getResult(OlapMeasure::Function function) const
{
    // Rows without values still give a count of 0; no rows give an empty cell.
    if (function == OlapMeasure::Function::count)
        return hasRows ? std::optional(count) : std::nullopt;
    if (count == 0)
        return {};
    return function == OlapMeasure::Function::average ? value / count : value;
}

// The span points into m_figures, so adding another key may invalidate it.
std::span<OlapFigure> OlapAggregates::findOrAdd(const Key& key)
{
    auto [entry, isNew] = m_starts.try_emplace(key, m_figures.size());
    if (isNew)
        m_figures.resize(m_figures.size() + m_measureCount);
    return std::span(m_figures).subspan(entry->second, m_measureCount);
}

std::span<const OlapFigure> OlapAggregates::find(const Key& key) const
{
    auto entry = m_starts.find(key);
    if (entry == m_starts.end())
        return {};
    return std::span(m_figures).subspan(entry->second, m_measureCount);
}
