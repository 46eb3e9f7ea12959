#include "ktlib/base/KTMessages.h"

#include "ktlib/base/KTString.h"
#include "platform/files/Text.h"
#include "platform/locale/Locale.h"

#include <charconv>
#include <filesystem>
#include <fstream>
#include <shared_mutex>

namespace {

using Texts = std::unordered_map<std::uint32_t, std::u16string>;

// Reads the rows of a message file: number, name, text in quotes. Others are passed over.
void readRows(std::istream& file, Texts& texts)
{
    for (std::string row; std::getline(file, row);) {
        std::uint32_t id = 0;
        const std::size_t start = row.find('"');
        const std::size_t end = row.rfind('"');
        if (std::from_chars(row.data(), row.data() + row.size(), id).ec != std::errc() || start >= end)
            continue;
        std::string text;
        for (std::size_t i = start + 1; i < end; ++i) {
            if (row[i] == '\\' && i + 1 < end) {
                ++i;
                text += row[i] == 'n' ? '\n' : row[i] == 't' ? '\t' : row[i];
            } else {
                text += row[i];
            }
        }
        if (!text.empty())
            texts[id] = plat::fromUtf8(text);
    }
}

class Translations {
public:
    void setFolder(std::u16string_view folder)
    {
        const std::unique_lock guard(m_lock);
        m_folder = std::u16string(folder);
        m_texts.clear();
    }
    void setLocale(std::uint32_t localeId) { m_locale = localeId; }

    std::optional<std::u16string> find(KTCode id, std::uint32_t localeId)
    {
        if (localeId == 0)
            localeId = m_locale;
        if (localeId == 0)
            return std::nullopt;
        std::shared_lock guard(m_lock);
        auto texts = m_texts.find(localeId);
        if (texts == m_texts.end()) {
            guard.unlock();
            read(localeId);
            guard.lock();
            texts = m_texts.find(localeId);
        }
        if (texts == m_texts.end())
            return std::nullopt;
        auto found = texts->second.find(id.value());
        return found == texts->second.end() ? std::nullopt : std::optional(found->second);
    }

private:
    void read(std::uint32_t localeId)
    {
        const std::unique_lock guard(m_lock);
        Texts texts;
        const std::string name = plat::toUtf8(plat::localeName(localeId)); // "de-AT"
        readFiles(name.substr(0, name.find('-')), texts);
        readFiles(name, texts);
        m_texts.emplace(localeId, std::move(texts));
    }

    void readFiles(const std::string& language, Texts& texts) const
    {
        std::error_code error; // a folder that is missing holds no texts
        std::filesystem::directory_iterator entry(m_folder, error);
        for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
            if (entry->path().filename().string().ends_with("." + language + ".txt")) {
                std::ifstream file(entry->path());
                readRows(file, texts);
            }
        }
    }

    std::atomic<std::uint32_t> m_locale = 0;
    std::shared_mutex m_lock; // guards what follows
    std::filesystem::path m_folder;
    std::unordered_map<std::uint32_t, Texts> m_texts; // by locale, also for locales without any
};

Translations& translations()
{
    static Translations made;
    return made;
}

std::optional<std::u16string> findText(KTCode id, std::uint32_t localeId)
{
    if (auto translated = translations().find(id, localeId))
        return translated;
    auto messages = getEnglishMessages();
    auto found = std::ranges::lower_bound(messages, id.value(), {}, &KTMessage::id);
    return found != messages.end() && found->id == id.value() ? std::optional(found->text) : std::nullopt;
}

// What an insert at the front of the text stands for: %1s, %2d and %3l name an argument by its number.
struct Insert {
    std::size_t argument; // from 1
    std::size_t length;
};

std::optional<Insert> readInsert(std::u16string_view text)
{
    std::size_t number = 0;
    std::size_t end = 1;
    for (; end < text.size() && plat::isAsciiDigit(text[end]) && number < 100; ++end)
        number = number * 10 + (text[end] - u'0');
    const bool isInsert =
        number > 0 && end < text.size() && (text[end] == u's' || text[end] == u'd' || text[end] == u'l');
    return isInsert ? std::optional(Insert {number, end + 1}) : std::nullopt;
}

// %% is a percent sign, any other % stands for itself. What is inserted is not looked through again.
std::u16string fillMessage(std::u16string_view text, std::span<const KTMessageArgument> arguments)
{
    std::u16string result;
    while (!text.empty()) {
        const std::size_t plain = std::min(text.find(u'%'), text.size());
        result += text.substr(0, plain);
        text.remove_prefix(plain);
        if (text.starts_with(u"%%")) {
            result += u'%';
            text.remove_prefix(2);
        } else if (auto insert = readInsert(text)) {
            if (insert->argument <= arguments.size()) {
                const KTMessageArgument& argument = arguments[insert->argument - 1];
                if (auto inserted = std::get_if<std::u16string_view>(&argument)) {
                    result += *inserted;
                } else {
                    std::string digits = std::to_string(std::get<std::int64_t>(argument));
                    result.append(digits.begin(), digits.end());
                }
            }
            text.remove_prefix(insert->length);
        } else if (!text.empty()) {
            result += u'%';
            text.remove_prefix(1);
        }
    }
    return result;
}

} // namespace

void SetMessageFolder(std::u16string_view folder) { translations().setFolder(folder); }

void SetMessageLocale(std::uint32_t localeId) { translations().setLocale(localeId); }

bool KTString::loadString(KTCode id, std::uint32_t localeId)
{
    auto text = findText(id, localeId);
    m_text = text.value_or(std::u16string());
    return text.has_value();
}

bool KTString::loadMessage(KTCode id, std::initializer_list<KTMessageArgument> arguments, std::uint32_t localeId)
{
    const bool found = loadString(id, localeId);
    m_text = fillMessage(m_text, {arguments.begin(), arguments.size()});
    return found;
}

KTString KTString::fromStringTable(KTCode id)
{
    KTString text;
    text.loadString(id);
    return text;
}

KTString KTString::fromMessage(KTCode id, std::initializer_list<KTMessageArgument> arguments)
{
    KTString text;
    text.loadMessage(id, arguments);
    return text;
}
