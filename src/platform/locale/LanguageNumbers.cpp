/*
 * Converts stored language numbers to tags and back. Both directions ask the table of exceptions
 * first and then ICU, and accept ICU's answer only if the way back leads to where it began, so a
 * near match counts as unknown.
 */
#include "platform/locale/LanguageNumbers.h"

#include "platform/files/Text.h"
#include "platform/locale/IcuMemory.h"

#include <unicode/uloc.h>

namespace plat {

// ICU lacks these numbers, or has other tags for them than the ones that are stored with saved data.
static constexpr struct {
    std::uint16_t number;
    const char* tag;
} exceptions[] = {
    {0x0086, "quc"},
    {0x008C, "fa-AF"},
    {0x0404, "zh-TW"},
    {0x040A, "es-ES-tradnl"},
    {0x0467, "ff-Latn-NG"},
    {0x0471, "kr-Latn-NG"},
    {0x0486, "quc-GT"},
    {0x0803, "ca-ES-valencia"},
    {0x0C04, "zh-HK"},
    {0x1004, "zh-SG"},
    {0x1404, "zh-MO"},
    {0x4C09, "en-AE"},
    {0x5009, "en-BH"},
    {0x5409, "en-EG"},
    {0x5809, "en-JO"},
    {0x5C09, "en-KW"},
    {0x6009, "en-TR"},
    {0x6409, "en-YE"},
    {0x7C46, "pa-Arab"},
};

std::string getLanguageTag(std::uint16_t number)
{
    for (const auto& exception : exceptions) {
        if (exception.number == number)
            return exception.tag;
    }
    char name[ULOC_FULLNAME_CAPACITY] = {};
    UErrorCode status = U_ZERO_ERROR;
    uloc_getLocaleForLCID(number, name, sizeof name, &status);
    requireIcuMemory(status);
    if (U_FAILURE(status) || number == 0 || uloc_getLCID(name) != number) // ICU drops a country that it doesn't know.
        return {};
    std::string tag = name;
    std::ranges::replace(tag, '_', '-');
    return tag;
}

std::uint16_t findLanguageNumber(std::string_view tag)
{
    const std::string text(tag);
    for (const auto& exception : exceptions) {
        if (equalsIgnoreCase(fromUtf8(exception.tag), fromUtf8(text)))
            return exception.number;
    }
    char name[ULOC_FULLNAME_CAPACITY] = {};
    UErrorCode status = U_ZERO_ERROR;
    // The array is zeroed and its last place is kept from ICU, because a name that fills the whole
    // capacity comes without a closing zero and still counts as success.
    uloc_getName(text.c_str(), name, sizeof name - 1, &status);
    requireIcuMemory(status);
    auto number = static_cast<std::uint16_t>(U_SUCCESS(status) ? uloc_getLCID(name) : 0);
    // For an unknown country uloc_getLCID may answer with the language alone. Then the tag of that
    // number differs from the text, and the result is 0.
    return equalsIgnoreCase(fromUtf8(getLanguageTag(number)), fromUtf8(text)) ? number : 0;
}

} // namespace plat
