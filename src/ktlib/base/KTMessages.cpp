#include "ktlib/base/KTMessages.h"

#include "ktlib/base/KTString.h"
#include "platform/files/Folder.h"
#include "platform/files/Text.h"
#include "platform/locale/Cache.h"
#include "platform/locale/IcuMemory.h"
#include "platform/locale/Locale.h"

#include <unicode/uloc.h>

namespace {

// The locale "zh-HK" stands for "zh_Hant_HK", which takes the texts of "zh_Hant".
std::span<const KTMessage> chooseTranslation(plat::LocaleId locale)
{
    std::array<char, ULOC_FULLNAME_CAPACITY> name {};
    UErrorCode error = U_ZERO_ERROR;
    uloc_addLikelySubtags(plat::toUtf8(plat::localeName(locale)).c_str(), name.data(), name.size() - 1, &error);
    plat::requireIcuMemory(error);
    const auto translations = getTranslations();
    const auto found = std::ranges::find_if(translations, [&](const KTTranslation& translation) {
        return std::string_view(name.data()).starts_with(std::string(translation.language) + '_');
    });
    return found == translations.end() ? std::span<const KTMessage>() : found->messages;
}

const char16_t* findText(std::span<const KTMessage> messages, KTCode id)
{
    const auto found = std::ranges::lower_bound(messages, id.value(), {}, &KTMessage::id);
    return found != messages.end() && found->id == id.value() ? found->text : nullptr;
}

const char16_t* findText(KTCode id, plat::LocaleId locale)
{
    static plat::Cache<plat::LocaleId, std::span<const KTMessage>> translations;
    locale = plat::resolveLocale(locale);
    const char16_t* text = findText(translations.get(locale, [&] { return chooseTranslation(locale); }), id);
    return text ? text : findText(getEnglishMessages(), id);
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

bool KTString::loadString(KTCode id, std::uint32_t localeId)
{
    const char16_t* text = findText(id, localeId);
    m_text = text ? text : u"";
    return text != nullptr;
}

bool KTString::loadMessage(KTCode id, std::initializer_list<KTMessageArgument> arguments, std::uint32_t localeId)
{
    const char16_t* text = findText(id, localeId);
    m_text = fillMessage(text ? text : u"", {arguments.begin(), arguments.size()});
    return text != nullptr;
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
