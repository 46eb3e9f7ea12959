/*
 * Writes text as URL escapes, reads it back, and judges addresses by their scheme. Encoding turns
 * the text into bytes of the chosen character set, or keeps UTF-16 units, and decides for each
 * byte between plain, plus sign and escape. Decoding collects bytes until a wide unit or the end
 * of the text forces their conversion, since one character may span several escapes. Both report
 * through the status argument and return an empty text on failure. The address functions share one
 * scheme parser and don't decode escapes first.
 */
#include "ktlib/base/KTUrl.h"

#include "platform/files/Text.h"
#include "platform/locale/CodePages.h"

#include <unicode/uchar.h>

static bool holds(std::u16string_view text, char16_t unit) { return text.find(unit) != std::u16string_view::npos; }

static bool isLetterOrDigit(char16_t unit)
{
    return (unit >= u'0' && unit <= u'9') || (unit >= u'A' && unit <= u'Z') || (unit >= u'a' && unit <= u'z');
}

// A byte from 128 on matches none of these sets, so under UTF-8 an accented letter is escaped byte
// by byte.
static bool staysPlain(KTUrlScheme scheme, char16_t unit)
{
    static constexpr std::u16string_view marks = u"-_.~!*'()";
    static constexpr std::u16string_view delimiters = u"/:@&=+$,;[]"; // whole addresses are written by path rules
    switch (scheme) {
    case KTUrlScheme::path:
        return isLetterOrDigit(unit) || holds(marks, unit) || holds(delimiters, unit);
    case KTUrlScheme::query:
        return isLetterOrDigit(unit) || holds(marks, unit);
    case KTUrlScheme::everything:
        return isLetterOrDigit(unit);
    }
    // Reached only when a number outside the enumerators was cast to the scheme; no character
    // counts as plain then.
    return false;
}

static void appendEscape(std::u16string& out, std::u16string_view mark, std::uint32_t value, int digits)
{
    out += mark;
    plat::appendHex(out, value, digits);
}

static plat::CodePage pageOf(KTUrlCharacterSet characterSet)
{
    return characterSet == KTUrlCharacterSet::utf8 ? plat::utf8Page : plat::ansiPage;
}

KTString URLEncode(std::u16string_view text, KTUrlScheme scheme, KTUrlCharacterSet characterSet,
    std::u16string_view neverEncode, std::u16string_view alwaysEncode, KTUrlStatus& status)
try {
    std::u16string out;
    auto appendByte = [&](std::uint8_t byte) {
        // alwaysEncode is asked first, so a character in both rule texts is escaped. With a blank
        // in it, even a query gets %20 instead of a plus sign.
        if (holds(alwaysEncode, byte))
            appendEscape(out, u"%", byte, 2);
        else if (holds(neverEncode, byte) || staysPlain(scheme, byte))
            out += byte;
        else if (byte == ' ' && scheme == KTUrlScheme::query)
            out += u'+';
        else
            appendEscape(out, u"%", byte, 2);
    };

    status = KTUrlStatus::ok;
    if (characterSet != KTUrlCharacterSet::utf16) {
        for (const char byte : plat::toNarrow(text, pageOf(characterSet)))
            appendByte(static_cast<std::uint8_t>(byte));
        return out;
    }
    // A character beyond U+FFFF is two units and becomes two %u escapes; URLDecode appends both in
    // turn, which restores the pair.
    for (const char16_t unit : text) {
        if (unit < 128)
            appendByte(static_cast<std::uint8_t>(unit));
        else
            appendEscape(out, u"%u", unit, 4);
    }
    return out;
} catch (const std::bad_alloc&) {
    status = KTUrlStatus::noMemory;
    return {};
}

namespace {

// Gathers what was decoded. Bytes wait until all of a character are there, as they may be escaped or plain.
class Decoded {
public:
    explicit Decoded(KTUrlCharacterSet characterSet)
        : m_characterSet(characterSet)
    {
    }

    void addByte(char16_t byte) { m_bytes += static_cast<char>(byte); }
    bool addUnit(char16_t unit)
    {
        // Waiting bytes stand before the unit in the text, so they are converted first. On false
        // the unit is appended all the same, and the caller must drop the whole result.
        const bool valid = flush();
        m_text += unit;
        return valid;
    }
    // False when the bytes are no text.
    bool flush()
    {
        // With UTF-16 each byte is a character of its own, value for value: %E9 gives U+00E9.
        if (m_characterSet == KTUrlCharacterSet::utf16) {
            for (const char byte : m_bytes)
                m_text += static_cast<std::uint8_t>(byte);
        } else {
            const std::u16string part = plat::fromNarrow(m_bytes, pageOf(m_characterSet));
            // U+FFFD in the result counts as a sign of bad bytes, unless the input itself spells
            // that character as EF BF BD.
            const bool wasReplaced = holds(part, 0xFFFD) && m_bytes.find("\xEF\xBF\xBD") == std::string::npos;
            if (wasReplaced)
                return false;
            m_text += part;
        }
        m_bytes.clear();
        return true;
    }
    KTString takeText() { return std::move(m_text); }

private:
    KTUrlCharacterSet m_characterSet;
    std::string m_bytes;
    std::u16string m_text;
};

} // namespace

// Takes at most four digits, or the cast would drop upper bits. No digits at all give 0, so the
// caller has to check the length itself.
static std::optional<char16_t> hexValue(std::u16string_view digits)
{
    std::uint32_t value = 0;
    for (const char16_t unit : digits) {
        const int digit = plat::hexDigit(unit);
        if (digit < 0)
            return std::nullopt;
        value = value << 4 | static_cast<std::uint32_t>(digit);
    }
    return static_cast<char16_t>(value);
}

KTString URLDecode(std::u16string_view text, KTUrlScheme scheme, KTUrlCharacterSet characterSet, KTUrlStatus& status)
try {
    Decoded decoded(characterSet);
    auto fail = [&](KTUrlStatus why) {
        status = why;
        return KTString();
    };
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char16_t unit = text[i];
        // Only a bare plus sign is a blank; %2B takes the escape branch and stays a plus sign.
        if (unit == u'+' && scheme == KTUrlScheme::query) {
            decoded.addByte(u' ');
        } else if (unit >= 128) {
            if (!decoded.addUnit(unit))
                return fail(KTUrlStatus::invalidEscape);
        } else if (unit != u'%') {
            decoded.addByte(unit);
        } else {
            // Setting bit 0x20 makes U and u equal. Wide escapes are read in every character set,
            // not just UTF-16.
            const bool isWide = i + 1 < text.size() && (text[i + 1] | 0x20) == u'u';
            const std::size_t start = i + (isWide ? 2 : 1);
            const std::size_t length = isWide ? 4 : 2;
            const std::optional<char16_t> value = hexValue(text.substr(start, length));
            // Digits are judged before length: "%4" at the end of the text is incomplete, but "%G"
            // is invalid. substr can't throw, as start is at most the text's size.
            if (!value)
                return fail(KTUrlStatus::invalidEscape);
            if (start + length > text.size())
                return fail(KTUrlStatus::incompleteEscape);
            if (!isWide)
                decoded.addByte(*value);
            else if (!decoded.addUnit(*value))
                return fail(KTUrlStatus::invalidEscape);
            // Stops on the escape's last character because the loop steps once more: for %41 at 0,
            // i becomes 2 and the next round starts at 3.
            i = start + length - 1;
        }
    }
    // Bytes at the end of the text have no later unit to force their conversion, so a character
    // cut short there shows up only now.
    if (!decoded.flush())
        return fail(KTUrlStatus::invalidEscape);
    status = KTUrlStatus::ok;
    return decoded.takeText();
} catch (const std::bad_alloc&) {
    status = KTUrlStatus::noMemory;
    return {};
}

// Up to the first ":"; empty when the text doesn't begin with a scheme.
static std::u16string_view schemeOf(std::u16string_view text)
{
    const std::size_t end = text.find(u':');
    if (end == std::u16string_view::npos)
        return {};
    // A colon alone makes no scheme: "a/b:c" has a slash before it and gives an empty result.
    const std::u16string_view scheme = text.substr(0, end);
    const bool valid =
        std::ranges::all_of(scheme, [](char16_t unit) { return isLetterOrDigit(unit) || holds(u"+-.", unit); });
    return valid ? scheme : std::u16string_view();
}

bool IsURLPathName(std::u16string_view path)
{
    const std::u16string_view scheme = schemeOf(path);
    // Two characters at least rule out a drive such as "C:". Digits, plus, minus and dot don't
    // sort above '9', so the first character must be a letter. The size test goes first because
    // scheme may be empty.
    return scheme.size() >= 2 && scheme[0] > u'9' && path.substr(scheme.size()).starts_with(u"://");
}

bool IsSafeURI(std::u16string_view uri)
{
    // Browsers pass over blanks and control characters in a scheme.
    std::u16string bare;
    // Done before schemeOf runs, which finds no scheme when a blank is in it: "java script:x" is
    // compared as "javascript".
    for (const char16_t unit : uri) {
        if (!u_iscntrl(unit) && !u_isUWhiteSpace(unit))
            bare += unit;
    }
    static constexpr std::u16string_view runningCode[] = {
        u"javascript", u"jscript", u"vbscript", u"vbs", u"livescript", u"mocha", u"data"};
    KTString scheme(schemeOf(bare));
    // A text without a scheme compares as empty, matches no entry and gives true.
    return std::ranges::none_of(runningCode, [&](std::u16string_view one) { return scheme.equalsNoCase(one); });
}

KTString toMailURI(std::u16string_view address)
{
    // An empty address stays empty instead of becoming a bare "mailto:".
    return address.empty() || !schemeOf(address).empty() ? KTString(address) : KTString(u"mailto:") + address;
}
