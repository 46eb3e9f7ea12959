#pragma once

#include <cstdint>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>

// Functions by the type of a record. Upper rooms register theirs while reports may be loading on other threads.
template <typename Maker>
class RDRecordMakers {
public:
    RDRecordMakers(std::initializer_list<std::pair<const std::uint16_t, Maker>> makers)
        : m_makers(makers)
    {
    }

    void add(std::uint16_t recordType, Maker maker)
    {
        std::unique_lock lock(m_mutex);
        m_makers.insert_or_assign(recordType, maker);
    }

    Maker find(std::uint16_t recordType) // null when there is none
    {
        std::shared_lock lock(m_mutex);
        auto found = m_makers.find(recordType);
        return found == m_makers.end() ? nullptr : found->second;
    }

private:
    std::shared_mutex m_mutex; // guards m_makers
    std::unordered_map<std::uint16_t, Maker> m_makers;
};
