#include "query/base/QEAlignment.h"

#include <unordered_map>
#include <unordered_set>

QEPlaces QEAlign(
    std::size_t formerSize, std::size_t presentSize, const std::function<bool(std::size_t, std::size_t)>& areSame)
{
    QEPlaces places(formerSize);
    std::size_t start = 0;
    for (; start < std::min(formerSize, presentSize) && areSame(start, start); ++start)
        places[start] = start;
    std::size_t end = formerSize, presentEnd = presentSize;
    for (; end > start && presentEnd > start && areSame(end - 1, presentEnd - 1); --end, --presentEnd)
        places[end - 1] = presentEnd - 1;

    // Between them, the longest series counts that both have.
    constexpr std::size_t mostMemory = 4'000'000;
    const std::size_t width = presentEnd - start + 1;
    if ((end - start + 1) * width > mostMemory)
        return places;
    std::vector<std::uint32_t> lengths((end - start + 1) * width); // of the series in the rests of both
    auto lengthAt = [&](std::size_t i, std::size_t j) -> std::uint32_t& {
        return lengths[(i - start) * width + j - start];
    };
    for (std::size_t i = end; i-- > start;) {
        for (std::size_t j = presentEnd; j-- > start;) {
            lengthAt(i, j) =
                areSame(i, j) ? lengthAt(i + 1, j + 1) + 1 : std::max(lengthAt(i + 1, j), lengthAt(i, j + 1));
        }
    }
    for (std::size_t i = start, j = start; i < end && j < presentEnd;) {
        if (areSame(i, j))
            places[i++] = j++;
        else
            ++(lengthAt(i + 1, j) >= lengthAt(i, j + 1) ? i : j);
    }
    return places;
}

static KTString inLowerCase(KTString name)
{
    name.makeLower();
    return name;
}

static bool hasTwins(std::span<const KTString> names)
{
    std::unordered_set<KTString> seen;
    return !std::ranges::all_of(names, [&](const KTString& name) { return seen.insert(inLowerCase(name)).second; });
}

// A table gets new columns behind its others, so those of the tables after it come last. That is why the lists are
// compared from their ends.
static QEPlaces followInOrder(std::span<const KTString> former, std::span<const KTString> present)
{
    auto areSame = [&](std::size_t i, std::size_t j) {
        return former[former.size() - 1 - i] == present[present.size() - 1 - j];
    };
    QEPlaces places = QEAlign(former.size(), present.size(), areSame);
    std::ranges::reverse(places);
    for (std::optional<std::size_t>& place : places) {
        if (place)
            place = present.size() - 1 - *place;
    }
    return places;
}

QEPlaces QEFollowColumns(std::span<const KTString> former, std::span<const KTString> present)
{
    QEPlaces places = hasTwins(former) || hasTwins(present) ? followInOrder(former, present) : QEPlaces(former.size());
    std::vector<bool> isTaken(present.size());
    for (const std::optional<std::size_t>& place : places) {
        if (place)
            isTaken[*place] = true;
    }
    // The others by their names alone. PostgreSQL can have two that differ in letter case.
    for (const bool isExact : {true, false}) {
        auto keyOf = [isExact](const KTString& name) { return isExact ? name : inLowerCase(name); };
        std::unordered_map<KTString, std::vector<std::size_t>> left; // the first one last
        for (std::size_t i = present.size(); i-- > 0;) {
            if (!isTaken[i])
                left[keyOf(present[i])].push_back(i);
        }
        for (std::size_t i = 0; i < former.size() && !left.empty(); ++i) {
            const auto found = places[i] ? left.end() : left.find(keyOf(former[i]));
            if (found == left.end() || found->second.empty())
                continue;
            places[i] = found->second.back();
            isTaken[found->second.back()] = true;
            found->second.pop_back();
        }
    }
    return places;
}
