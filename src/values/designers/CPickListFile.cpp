// Reading and writing pick-list files.
#include "values/designers/CPickList.h"

#include "ktlib/base/KTError.h"
#include "platform/files/File.h"
#include "platform/locale/CodePages.h"

#include <charconv>

static constexpr std::u16string_view optionMark = u"%%%%";
// The index is the number of the sort method. The empty code at 0 stands for `none`. `unordered`,
// which is 7, has no code and must not be used as an index.
static constexpr std::u16string_view sortCodes[] = {u"", u"aa", u"ad", u"na", u"nd", u"da", u"dd"}; // by sort method

static KTCode checkFile(plat::FileError error, const KTString& path)
{
    return error.failed() ? KTRStoreError(FileErrorFromCause(error.cause), {}, path) : success;
}

// --- Reading

namespace {

struct CPickListFileOptions {
    bool showsDescriptionOnly = false;
    std::int32_t sortMethod = 0;

    void set(const KTString& keyword, KTString value);
};

void CPickListFileOptions::set(const KTString& keyword, KTString value)
{
    value.trim();
    if (keyword.equalsNoCase(u"ShowDescOnly")) {
        std::string digits = value.toUtf8();
        // Text that doesn't begin with a number leaves this at 0, which counts as off.
        std::int64_t number = 0;
        std::from_chars(digits.data(), digits.data() + digits.size(), number);
        showsDescriptionOnly = number > 0;
    } else if (keyword.equalsNoCase(u"Sort")) {
        auto code = std::ranges::find_if(sortCodes, [&](auto each) { return value.equalsNoCase(each); });
        sortMethod = code == std::end(sortCodes) ? 0 : static_cast<std::int32_t>(code - sortCodes);
    }
}

// The mark tells the byte order: after FF FE the bytes 41 00 give "A", after FE FF the bytes 00 41
// do. An odd byte at the end is dropped.
std::u16string decodePickListFile(std::string_view bytes)
{
    const bool isBigEndian = bytes.starts_with("\xFE\xFF");
    if (!isBigEndian && !bytes.starts_with("\xFF\xFE"))
        return plat::fromNarrow(bytes);
    std::u16string text;
    for (std::size_t i = 2; i + 1 < bytes.size(); i += 2) {
        auto low = static_cast<std::uint8_t>(bytes[isBigEndian ? i + 1 : i]);
        auto high = static_cast<std::uint8_t>(bytes[isBigEndian ? i : i + 1]);
        text += static_cast<char16_t>(high << 8 | low);
    }
    return text;
}

} // namespace

void CPickList::addLine(std::u16string_view valueText, KTString description)
{
    if (valueText.empty() && description.isEmpty())
        return;
    if (std::optional<std::vector<std::byte>> value = textToValue(valueType, valueText))
        addValue(*value, std::move(description));
}

KTCode CPickList::loadFromPath(const KTString& path)
{
    if (path.isEmpty())
        return success;
    std::string bytes;
    TRY(checkFile(plat::readFile(path, bytes), path));
    const std::u16string text = decodePickListFile(bytes);

    CPickListFileOptions options;
    bool hasNewOptions = false; // they count only if a value follows
    for (std::u16string_view rest = text; !rest.empty();) {
        // Either character ends a line, so "\r\n" yields an empty line in between, which is
        // skipped below.
        const std::u16string_view line = rest.substr(0, rest.find_first_of(u"\r\n"));
        // The last line may have no break behind it, so the step is limited to what is left.
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
        const std::u16string_view first = line.substr(0, line.find(u'\t'));
        // Columns in the middle are ignored: of "5", "x" and "Five" the value is 5 and the
        // description "Five".
        const std::u16string_view last = first == line ? u"" : line.substr(line.rfind(u'\t') + 1);
        if (first.starts_with(optionMark)) {
            // A colon ends the keyword early, so "%%%%Sort:x" still counts as "Sort".
            options.set(first.substr(0, first.find(u':')).substr(optionMark.size()), last);
            hasNewOptions = true;
        } else if (!line.empty()) {
            // A run of option lines takes effect once, at the first value behind it. Both options
            // are then applied, even if the run named only one: a file that has just ShowDescOnly
            // sets the sort method to `none`.
            if (std::exchange(hasNewOptions, false)) {
                showsDescriptionOnly = options.showsDescriptionOnly;
                setSortMethod(options.sortMethod);
            }
            addLine(first, last);
        }
    }
    return success;
}

// --- Writing

// A tab or line break inside a text would begin another column or entry.
static KTString toOneColumn(KTString text)
{
    for (const char16_t* separator : {u"\t", u"\r", u"\n"})
        text.replace(separator, u" ");
    return text;
}

KTCode CPickList::saveToPath(const KTString& path) const
{
    if (path.isEmpty())
        return success;
    // Written low byte first, as below, this mark becomes FF FE, by which the reader knows the
    // byte order.
    KTString text = u"\uFEFF";
    // A list that is `unordered` loads as `none`, which gives the same order by age. The test also
    // keeps the index below within the codes.
    if (m_sortMethod != SortMethod::none && m_sortMethod != SortMethod::unordered)
        text += KTString(optionMark) + u"Sort\t" + sortCodes[static_cast<std::size_t>(m_sortMethod)] + u"\r\n";
    text += KTString(optionMark) + u"ShowDescOnly\t" + (showsDescriptionOnly ? u"1\r\n" : u"0\r\n");
    for (const CPromptValueData& entry : getEntries()) {
        text += toOneColumn(entry.valueText);
        if (!entry.description.isEmpty())
            text += u"\t" + toOneColumn(entry.description);
        text += u"\r\n";
    }
    std::string bytes;
    for (const char16_t unit : text.view())
        bytes += {static_cast<char>(unit & 0xFF), static_cast<char>(unit >> 8)};
    return checkFile(plat::replaceFile(path, bytes), path);
}
