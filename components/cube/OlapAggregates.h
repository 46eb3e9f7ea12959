#pragma once

#include "cube/OlapDescription.h"

// A measure over some rows, in a form in which it can be merged with that over other rows.
struct OlapFigure {
    double value = 0; // their sum, minimum or maximum
    double count = 0; // how many had a value
    bool hasRows = false;

    void merge(const OlapFigure&, OlapMeasure::Function);
    std::optional<double> getResult(OlapMeasure::Function) const;
};

// The result of one grouped query. A key holds the index of one member for each dimension but the measures.
class OlapAggregates {
public:
    using Key = std::u32string;

    explicit OlapAggregates(std::size_t measureCount)
        : m_measureCount(measureCount)
    {
    }

    std::span<OlapFigure> findOrAdd(const Key&);
    std::span<const OlapFigure> find(const Key&) const; // one for each measure, or none

    template <typename Visitor>
    void forEach(Visitor visit) const
    {
        for (const auto& [key, start] : m_starts)
            visit(key, std::span(m_figures).subspan(start, m_measureCount));
    }

private:
    std::size_t m_measureCount;
    std::unordered_map<Key, std::size_t> m_starts;
    std::vector<OlapFigure> m_figures;
};
