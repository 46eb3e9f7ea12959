/*
 * Builds the tree of groups from a stream of records that must begin with the tree's own. The
 * header fixes the number of levels, against which the later level and group records are checked,
 * so it has to be read first. Records of other types are passed over until the end of the file.
 */
#include "plugins/pagereader/PageReader.h"
#include "plugins/pagereader/RecordReader.h"

namespace pages {

static constexpr std::uint16_t maxLevels = 25;

static KTCode readHeader(RecordReader& reader, GroupTree& tree)
{
    std::int16_t levelCount = 0;
    std::uint32_t shownLevels = 0;
    TRY(reader.read(Compressed(levelCount), shownLevels, Compressed(tree.groupCount)));
    if (levelCount < 0 || levelCount > maxLevels)
        return storeDamageError();
    // Level 1 is tested with bit 1, so bit 0 has no level, and is stored at index 0. With 3 levels
    // and the bits 0110, levels 1 and 2 are shown and level 3 is suppressed. The limit of 25 keeps
    // the shift within the 32 bits.
    for (int level = 1; level <= levelCount; ++level)
        tree.levels.push_back({.isSuppressed = !(shownLevels >> level & 1)});
    return success;
}

static KTCode readLevel(RecordReader& reader, GroupTree& tree)
{
    constexpr std::uint8_t hiddenForDrillDown = 2;
    std::uint16_t level = 0;
    std::uint8_t flags = 0;
    TRY(reader.read(Compressed(level), flags));
    TRY(getEntry(tree.levels, level - 1))->isHiddenForDrillDown = flags & hiddenForDrillDown;
    return success;
}

// The groups come level by level, each level in the order of their paths.
static void addGroup(GroupTree& tree, Group group)
{
    // For the path 2,1,3 this looks for 2 at the top, then for 2,1 among its children, and appends
    // the group there. A missing ancestor is skipped, so the group lands under the nearest one
    // found. The binary search relies on siblings arriving sorted by path, as they are only
    // appended.
    std::vector<Group>* siblings = &tree.groups;
    for (std::size_t length = 1; length < group.path.size(); ++length) {
        const GroupPath path(group.path.begin(), group.path.begin() + static_cast<std::ptrdiff_t>(length));
        const auto ancestor = std::ranges::lower_bound(*siblings, path, {}, &Group::path);
        if (ancestor != siblings->end() && ancestor->path == path)
            siblings = &ancestor->children;
    }
    siblings->push_back(std::move(group));
}

static KTCode readGroup(RecordReader& reader, GroupTree& tree)
{
    Group group;
    std::uint16_t length = 0;
    TRY(reader.read(Compressed(length), group.name));
    if (length < 1 || length > tree.levels.size())
        return storeDamageError();
    // The path itself counts the steps: each turn adds an element and reads into it.
    while (group.path.size() < length)
        TRY(reader.read(Compressed(group.path.emplace_back())));
    TRY(reader.read(Compressed(group.childCount), Compressed(group.hierarchyLevel)));
    addGroup(tree, std::move(group));
    return success;
}

KTResult<GroupTree> readGroupTree(std::span<const std::byte> bytes)
{
    RecordReader reader(bytes);
    GroupTree tree;
    if (TRY(reader.next()) != PageRecordType::groupTree)
        return storeDamageError();
    TRY(readHeader(reader, tree));
    for (PageRecordType type; (type = TRY(reader.next())) != PageRecordType::endOfFile;) {
        if (type == PageRecordType::groupLevel)
            TRY(readLevel(reader, tree));
        else if (type == PageRecordType::group)
            TRY(readGroup(reader, tree));
    }
    return tree;
}

} // namespace pages
