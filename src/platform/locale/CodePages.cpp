#include "platform/locale/CodePages.h"

#include "platform/files/Settings.h"
#include "platform/files/Text.h"
#include "platform/locale/Cache.h"
#include "platform/locale/Icu.h"

#include <unicode/normalizer2.h>
#include <unicode/ucnv.h>

namespace plat {

// --- Which page is the ANSI page

static CodePage pageOfLanguage(const icu::Locale& locale)
{
    UErrorCode status = U_ZERO_ERROR;
    icu::Locale likely = locale;
    likely.addLikelySubtags(status);
    requireIcuMemory(status);
    constexpr std::pair<std::string_view, CodePage> pages[] = {
        // By script.
        {"Cyrl", 1251},
        {"Grek", 1253},
        {"Hebr", 1255},
        {"Arab", 1256},
        {"Thai", 874},
        {"Jpan", 932},
        {"Hans", 936},
        {"Kore", 949},
        {"Hant", 950},
        // By language, for those in Latin script that 1252 can't write.
        {"bs", 1250},
        {"cs", 1250},
        {"hr", 1250},
        {"hu", 1250},
        {"pl", 1250},
        {"ro", 1250},
        {"sk", 1250},
        {"sl", 1250},
        {"sq", 1250},
        {"sr", 1250},
        {"tk", 1250},
        {"az", 1254},
        {"tr", 1254},
        {"uz", 1254},
        {"et", 1257},
        {"lt", 1257},
        {"lv", 1257},
        {"vi", 1258},
    };
    for (auto [name, page] : pages) {
        if (name == likely.getScript() || name == likely.getLanguage())
            return page;
    }
    return 1252;
}

CodePage getAnsiPage()
{
    // Settings and locale are those of the first call: text must not change its page while a program runs.
    static const CodePage page = [] {
        auto setting = static_cast<CodePage>(getProfileInt(u"Locale", u"AnsiCodePage", 0));
        if (setting != ansiPage && setting != utf8Page)
            return setting;
        std::optional<icu::Locale> locale = findIcuLocale(getUserLocale());
        return locale ? pageOfLanguage(*locale) : 1252;
    }();
    return page;
}

// --- Tables

namespace {

// Both directions of a page whose characters have one or two bytes, lead byte first.
struct PageTable {
    std::array<bool, 256> isLead {};
    std::array<char16_t, 0x10000> toWide {};
    std::array<std::uint16_t, 0x10000> toNarrow {}; // 0 for what the page lacks
};

} // namespace

static constexpr char16_t damaged = 0xFFFD;

// Letters without their accents, and signs that look alike. What ICU's own tables offer is there already.
static void addBestFits(PageTable& table)
{
    constexpr std::pair<std::u16string_view, char16_t> lookAlikes[] = {
        {u"\u2010\u2011\u2012\u2013\u2014\u2015\u2212", u'-'},
        {u"\u2018\u2019\u201A\u201B\u2032\u02B9\u02BC", u'\''},
        {u"\u201C\u201D\u201E\u201F\u2033\u02BA", u'"'},
        {u"\u2039\u2329\u3008", u'<'},
        {u"\u203A\u232A\u3009", u'>'},
        {u"\u2044\u2215", u'/'},
        {u"\u2022\u2217\u22C6", u'*'},
        {u"\u2260\u2261\u2264\u2265", u'='},
        {u"\u223C\u2248", u'~'},
        {u"\u2223", u'|'},
        {u"\u2026", u'.'},
        {u"đð", u'd'},
        {u"ĐÐ", u'D'},
        {u"ħ", u'h'},
        {u"Ħ", u'H'},
        {u"ı", u'i'},
        {u"ł", u'l'},
        {u"Ł", u'L'},
        {u"ø", u'o'},
        {u"Ø", u'O'},
        {u"ŧ", u't'},
        {u"Ŧ", u'T'},
    };
    for (auto [units, similar] : lookAlikes) {
        for (const char16_t unit : units) {
            if (table.toNarrow[unit] == 0)
                table.toNarrow[unit] = table.toNarrow[similar];
        }
    }

    UErrorCode status = U_ZERO_ERROR;
    // ICU's own guard for this singleton is invisible to the thread sanitizer.
    static const icu::Normalizer2* const normalizer = icu::Normalizer2::getNFKDInstance(status);
    if (!normalizer)
        return;
    icu::UnicodeString parts;
    for (unsigned unit = 0x80; unit < 0x10000; ++unit) {
        if (table.toNarrow[unit] != 0 || !normalizer->getDecomposition(static_cast<UChar32>(unit), parts))
            continue;
        std::u16string marks = fromIcu(parts).substr(1);
        if (std::ranges::all_of(marks, [](char16_t mark) { return u_charType(mark) == U_NON_SPACING_MARK; }))
            table.toNarrow[unit] = table.toNarrow[parts[0]];
    }
}

static std::unique_ptr<PageTable> makeTable(CodePage page)
{
    std::unique_ptr<UConverter, decltype(&ucnv_close)> converter(nullptr, ucnv_close);
    for (const char* family : {"windows-", "cp", "ibm-"}) {
        UErrorCode status = U_ZERO_ERROR;
        converter.reset(ucnv_open((family + std::to_string(page)).c_str(), &status));
        requireIcuMemory(status);
        if (converter)
            break;
    }
    if (!converter || ucnv_getMaxCharSize(converter.get()) > 2)
        return nullptr;

    auto table = std::make_unique<PageTable>();
    UErrorCode status = U_ZERO_ERROR;
    if (ucnv_getMaxCharSize(converter.get()) == 2) {
        UBool leads[256];
        ucnv_getStarters(converter.get(), leads, &status);
        std::copy(std::begin(leads), std::end(leads), table->isLead.begin());
    }

    table->toWide.fill(damaged);
    for (unsigned code = 0; code < 0x10000; ++code) {
        const bool isPair = code > 0xFF;
        if (table->isLead[isPair ? code >> 8 : code] != isPair)
            continue;
        const char bytes[] = {static_cast<char>(isPair ? code >> 8 : code), static_cast<char>(code)};
        char16_t units[4];
        status = U_ZERO_ERROR;
        if (ucnv_toUChars(converter.get(), units, 4, bytes, isPair ? 2 : 1, &status) == 1 && U_SUCCESS(status))
            table->toWide[code] = units[0];
    }

    ucnv_setFallback(converter.get(), true); // characters that look alike
    ucnv_setFromUCallBack(converter.get(), UCNV_FROM_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &status);
    for (unsigned unit = 1; unit < 0x10000; ++unit) {
        const char16_t text = static_cast<char16_t>(unit);
        unsigned char bytes[8];
        status = U_ZERO_ERROR;
        const std::int32_t count =
            ucnv_fromUChars(converter.get(), reinterpret_cast<char*>(bytes), sizeof bytes, &text, 1, &status);
        if (U_SUCCESS(status) && (count == 1 || count == 2))
            table->toNarrow[unit] = static_cast<std::uint16_t>(count == 1 ? bytes[0] : bytes[0] << 8 | bytes[1]);
    }
    addBestFits(*table);
    return table;
}

static const PageTable* findTable(CodePage page)
{
    static Cache<CodePage, std::unique_ptr<PageTable>> cache; // null for unknown pages
    return cache.get(page, [&] { return makeTable(page); }).get();
}

static const PageTable& getTable(CodePage page)
{
    const PageTable* table = page == ansiPage || page == threadAnsiPage ? nullptr : findTable(page);
    if (!table)
        table = findTable(getAnsiPage());
    return table ? *table : *findTable(1252);
}

// --- Conversion

std::string toNarrow(std::u16string_view text, CodePage page)
{
    if (page == utf8Page)
        return toUtf8(text);
    const PageTable& table = getTable(page);
    std::string bytes;
    bytes.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        const std::uint16_t code = table.toNarrow[text[i]];
        if (code == 0 && text[i] != 0) {
            bytes += '?';
            // A surrogate pair is one character.
            if (U16_IS_LEAD(text[i]) && i + 1 < text.size() && U16_IS_TRAIL(text[i + 1]))
                ++i;
            continue;
        }
        if (code > 0xFF)
            bytes += static_cast<char>(code >> 8);
        bytes += static_cast<char>(code);
    }
    return bytes;
}

std::u16string fromNarrow(std::string_view bytes, CodePage page)
{
    if (page == utf8Page)
        return fromUtf8(bytes);
    const PageTable& table = getTable(page);
    std::u16string text;
    text.reserve(bytes.size());
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        std::size_t code = static_cast<unsigned char>(bytes[i]);
        if (table.isLead[code] && i + 1 < bytes.size())
            code = code << 8 | static_cast<unsigned char>(bytes[++i]);
        text += table.toWide[code];
    }
    return text;
}

bool isLeadByte(std::uint8_t byte, CodePage page)
{
    // ASCII needs no table, whose making takes long.
    return byte > 0x7F && page != utf8Page && getTable(page).isLead[byte];
}

} // namespace plat
