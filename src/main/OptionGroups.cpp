/*
 * Reads options from the settings and keeps the groups made of them for the whole process.
 * OptionReader changes a value only where it finds a usable text, so what the caller put there
 * beforehand is the default. The constructors of the groups then bring values that don't fit
 * together into range. loadOptionGroup() creates a group on first use and keeps it until
 * freeAllOptionGroups(), under the same lock that guards the last export folder.
 */
#include "main/OptionGroups.h"

#include "platform/files/Path.h"
#include "platform/files/Settings.h"
#include "platform/files/Text.h"

#include <cstdlib>

OptionReader::OptionReader(std::u16string_view section, std::u16string_view keyPrefix)
    : m_section(section)
    , m_keyPrefix(keyPrefix)
{
}

std::vector<std::u16string> OptionReader::getTexts(std::u16string_view key) const
{
    std::vector<std::u16string> texts;
    // The callers apply the texts in this order, a later one over an earlier one. The user's
    // setting therefore has to come last to outrank the machine's.
    for (const plat::SettingsRoot root : {plat::SettingsRoot::machine, plat::SettingsRoot::user}) {
        if (auto text = plat::readSetting(root, m_section, m_keyPrefix + std::u16string(key)))
            texts.push_back(std::move(*text));
    }
    return texts;
}

std::int32_t OptionReader::readChoice(
    std::u16string_view key, std::span<const std::u16string_view> names, std::int32_t value) const
{
    for (const std::u16string& text : getTexts(key)) {
        // The value is the position in names. The comparison is exact, and an unlisted text is
        // passed over, so a misspelt user setting leaves the machine's choice in force.
        if (auto found = std::ranges::find(names, text); found != names.end())
            value = static_cast<std::int32_t>(found - names.begin());
    }
    return value;
}

void OptionReader::read(std::u16string_view key, bool& value) const { read(key, {u"No", u"Yes"}, value); }

void OptionReader::read(std::u16string_view key, std::int32_t& value) const
{
    for (const std::u16string& text : getTexts(key))
        value = plat::settingToInt(text).value_or(value);
}

void OptionReader::read(std::u16string_view key, std::int16_t& value) const
{
    // Read in full width and then limited, so that 40000 becomes 32767 and doesn't wrap round to
    // -25536.
    std::int32_t wide = value;
    read(key, wide);
    value = static_cast<std::int16_t>(std::clamp<std::int32_t>(wide, INT16_MIN, INT16_MAX));
}

void OptionReader::read(std::u16string_view key, KTString& value) const
{
    for (const std::u16string& text : getTexts(key))
        value = text;
}

void OptionReader::readColour(std::u16string_view key, std::uint32_t& value) const
{
    for (const std::u16string& text : getTexts(key)) {
        const std::string digits = plat::toUtf8(text);
        char* end = nullptr;
        // Base 0 accepts "0x" for hexadecimal and takes a leading 0 as octal, so "010" is 8. If no
        // number can be read, end stays at the start and the value is kept.
        auto number = static_cast<std::uint32_t>(std::strtoul(digits.c_str(), &end, 0));
        if (end != digits.c_str())
            value = number;
    }
}

ExportOptionGroup::ExportOptionGroup()
    : exportDirectory(options.get(u"ExportDirectory", KTString(plat::documentsFolder())))
{
    constexpr std::int64_t largestTenths = 125;
    const std::int64_t numerator = bitMapMagnifNumerator, denominator = bitMapMagnifDenominator;
    // Allows ratios from 1 to about 12.5 and otherwise sets 1 to 1. In tenths, 25 / 2 gives 125
    // and passes, while 63 / 5 gives 126 and doesn't. The denominator is tested first, which rules
    // out a division by zero.
    if (denominator <= 0 || numerator < denominator || numerator * 10 / denominator > largestTenths)
        bitMapMagnifNumerator = bitMapMagnifDenominator = 1;
}

DatabaseOptionGroup::DatabaseOptionGroup()
{
    // An option that needs another one is turned off along with it, here and in the next line.
    groupingOnServer = groupingOnServer && indexSpeed;
    saveSummariesWithReport = saveSummariesWithReport && saveDataWithReport;
    constexpr std::int32_t millisecondsInSecond = 1000;
    // Turns seconds into milliseconds. The limit of 2147483 seconds is applied before the
    // multiplication, which could overflow otherwise; negative values become 0.
    browseTimeout = std::clamp(browseTimeout, 0, INT32_MAX / millisecondsInSecond) * millisecondsInSecond;
    constexpr std::int32_t longestPattern = 128;
    tableNameLike = tableNameLike.left(longestPattern);
    ownerNameLike = ownerNameLike.left(longestPattern);
}

namespace {

struct GroupTable {
    struct Entry {
        std::atomic<const void*>* cache;
        // Remembers how to destroy the group's real type, though it points to void.
        std::shared_ptr<const void> group;
    };

    std::recursive_mutex lock; // Loading one group may use another.
    std::vector<Entry> groups;
    KTString lastExportFolder;
};

} // namespace

static GroupTable& getGroupTable()
{
    static GroupTable table;
    return table;
}

const void* loadOptionGroup(std::atomic<const void*>& cache, std::shared_ptr<const void> (*load)())
{
    GroupTable& table = getGroupTable();
    const std::scoped_lock lock(table.lock);
    if (!cache) {
        // load() may enter this function again for another group and append that one first. This
        // entry is added only after load() has returned, so back() is the right one.
        table.groups.push_back({&cache, load()});
        cache = table.groups.back().group.get();
    }
    return cache;
}

KTString getLastExportFolder()
{
    GroupTable& table = getGroupTable();
    const std::scoped_lock lock(table.lock);
    // getExportOptionGroup() may have to load its group and lock the table again, which the
    // recursive mutex permits.
    return table.lastExportFolder.isEmpty() ? getExportOptionGroup().exportDirectory : table.lastExportFolder;
}

void setLastExportFolder(std::u16string_view filePath)
{
    if (filePath.empty())
        return;
    const plat::PathParts parts = plat::splitPath(filePath);
    GroupTable& table = getGroupTable();
    const std::scoped_lock lock(table.lock);
    table.lastExportFolder = parts.drive + parts.folder;
}

void freeAllOptionGroups()
{
    GroupTable& table = getGroupTable();
    const std::scoped_lock lock(table.lock);
    // Clearing the caches makes the next use load the groups anew. Pointers obtained earlier are
    // invalid once the list is cleared, so nobody may still be using one. The last export folder
    // is kept.
    for (const GroupTable::Entry& entry : table.groups)
        *entry.cache = nullptr;
    table.groups.clear();
}
