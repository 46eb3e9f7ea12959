/*
 * Turns RTF into the text and formats of a KTRichEditCtrl in one pass. Reader::read() splits the
 * input into braces, control words and bytes, and the table of words maps each known word to an
 * action on the innermost group or on the text. Text waits as undecoded bytes, then as UTF-16,
 * until flush() hands it to the target under the format in force; so flush() must run before a
 * character format, a destination or a group changes. Paragraph marks are held back, so that a
 * final \par leaves no empty paragraph behind. readRtf() clears the control and checks the
 * signature first.
 */
#include "ktlib/richtext/KTRichEditCtrl.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "platform/files/Text.h"
#include "platform/locale/CodePages.h"

namespace {

constexpr std::size_t maxDepth = 500; // of groups; writers need a dozen
constexpr std::size_t maxTabStops = 32; // as edit controls have; every paragraph holds its own
constexpr plat::CodePage symbolPage = 42; // Each byte is a sign of the font, and its own character.

// The destination of the text being read.
enum class Destination { body, fontTable, colourTable, skipped };

// An entry of the font table. While its page is plat::ansiPage, page() uses the page of the
// document instead.
struct Font {
    KTString face;
    plat::CodePage page = plat::ansiPage;
};

// What a group inherits and gives back at its end.
struct GroupState {
    Destination destination = Destination::body;
    int fallbackLength = 1; // how many characters follow a \u for readers without Unicode

    int font = -1; // -1: the default font
    // This is the value of \fs without a number, 12 points, and not the 10 points that
    // KTCharFormat starts with.
    int halfPoints = 24;
    int colour = 0;
    int spacing = 0;
    bool bold = false;
    bool italic = false;
    bool underline = false;
    bool strikeout = false;
    bool hidden = false;

    KTParagraphFormat paragraph;
    // Set by \tqc, \tqr or \tqdec for the one \tx that follows; addTab() sets it back to left.
    KTTextAlignment nextTab = KTTextAlignment::left;

    // Carries out \plain. Whatever is not a character format has to be carried over by hand:
    // without the destination, for instance, a \plain in a skipped group would let its text into
    // the body.
    void resetCharacters()
    {
        GroupState fresh;
        fresh.destination = destination;
        fresh.fallbackLength = fallbackLength;
        fresh.paragraph = std::move(paragraph);
        *this = std::move(fresh);
    }
};

// Holds all state of one pass and is used for a single read(). The public methods below read()
// exist for the actions in the table of words.
class Reader {
public:
    Reader(std::u16string_view rtf, bool unitsAreBytes, KTRichEditCtrl& target)
        : m_rtf(rtf)
        , m_unitsAreBytes(unitsAreBytes)
        , m_target(target)
    {
    }

    void read();

    // The reference points into m_groups and must not be kept across a new group, because
    // push_back() may move the states.
    GroupState& group() { return m_groups.back(); }
    // Flushes first, so in "a\b b" the "a" reaches the target before bold is set.
    GroupState& changeCharacters() // of what follows
    {
        flush();
        return group();
    }
    void changeDestination(Destination destination) { changeCharacters().destination = destination; }
    void changeToUnicodePart();
    void endParagraph();

    void add(char16_t);
    void addUnicode(int unit);
    // Returns whether the token just read is the fallback for a preceding \u character.
    bool isFallback() { return m_fallbackLeft > 0 && m_fallbackLeft--; }
    // The data after \bin may hold braces and backslashes, so it is jumped over unread. A negative
    // count skips nothing, and one beyond the end stops at the end.
    void skipUnits(int count) { m_position += std::min<std::size_t>(std::max(count, 0), m_rtf.size() - m_position); }

    void setDocumentPage(int page) { m_documentPage = static_cast<plat::CodePage>(page); }
    void setDefaultFont(int font) { m_defaultFont = font; }
    void selectFont(int font);
    // Applies to the entry that the last \f chose, so \f has to come before \fcharset or \cpg.
    void setFontPage(plat::CodePage page) { m_fonts[m_tableFont].page = page; }
    void setColourPart(int shift, int value);

private:
    // Relies on the order of Destination: body and fontTable collect text, while colourTable and
    // skipped do not. A new destination must be placed accordingly.
    bool isText() const { return m_groups.back().destination <= Destination::fontTable; }
    void readControl();
    void readWord();
    void readByte(std::uint8_t);
    void endTableEntry();
    void decodeBytes();
    void flush();
    void endPiece();
    void finish();
    plat::CodePage page() const;
    KTCharFormat format() const;

    // A view only: the caller's units must outlive the Reader.
    const std::u16string_view m_rtf;
    const bool m_unitsAreBytes;
    KTRichEditCtrl& m_target;
    std::size_t m_position = 0;

    // One state lies below the document's own group, so group() is valid before the first brace,
    // and that outermost group is open when the size is 2.
    std::vector<GroupState> m_groups {1};
    bool m_isIgnorable = false; // after \*: a destination that we don't know is skipped
    int m_fallbackLeft = 0;

    std::string m_bytes; // not yet decoded: a character may take two of them
    std::u16string m_text; // not yet in the target, or the name of a font
    std::optional<KTCharFormat> m_mark; // of a paragraph that has ended; without another one there is nothing to part

    plat::CodePage m_documentPage = plat::ansiPage;
    int m_defaultFont = 0;
    int m_tableFont = 0;
    std::unordered_map<int, Font> m_fonts;
    // Indexed by the number of \cf. An entry without a value stands for the surrounding colour, as
    // the usual empty first entry does.
    std::vector<std::optional<std::uint32_t>> m_colours;
    std::optional<std::uint32_t> m_tableColour;
};

// A charset that is not listed gives plat::ansiPage, which page() replaces by the page of the
// document.
plat::CodePage pageOfCharset(int charset)
{
    constexpr std::pair<int, plat::CodePage> pages[] = {{0, 1252}, {2, symbolPage}, {77, 10000}, {128, 932}, {129, 949},
        {130, 1361}, {134, 936}, {136, 950}, {161, 1253}, {162, 1254}, {163, 1258}, {177, 1255}, {178, 1256},
        {186, 1257}, {204, 1251}, {222, 874}, {238, 1250}, {254, 437}, {255, 850}};
    auto found = std::ranges::find(pages, charset, &std::pair<int, plat::CodePage>::first);
    return found == std::end(pages) ? plat::ansiPage : found->second;
}

// A switch such as \b is on without a number and with any but 0.
struct Argument {
    int value = 0;
    bool isGiven = false;

    bool isOn() const { return !isGiven || value != 0; }
    int valueOr(int otherwise) const { return isGiven ? value : otherwise; }
};

using Action = void (*)(Reader&, Argument);

template <char16_t unit>
void character(Reader& reader, Argument)
{
    if (!reader.isFallback())
        reader.add(unit);
}
template <Destination place>
void destination(Reader& reader, Argument)
{
    reader.changeDestination(place);
}
template <bool GroupState::*member>
void flag(Reader& reader, Argument argument)
{
    reader.changeCharacters().*member = argument.isOn();
}
// Converts twips to points: \li720 gives 36. Nothing is flushed here, because endParagraph()
// applies the paragraph format as a whole when the paragraph ends.
template <double KTParagraphFormat::*member>
void length(Reader& reader, Argument argument)
{
    reader.group().paragraph.*member = argument.value / 20.0;
}
template <KTTextAlignment alignment>
void align(Reader& reader, Argument)
{
    reader.group().paragraph.alignment = alignment;
}
template <KTTextAlignment alignment>
void alignTab(Reader& reader, Argument)
{
    reader.group().nextTab = alignment;
}
template <int page>
void documentPage(Reader& reader, Argument)
{
    reader.setDocumentPage(page);
}
template <int shift>
void colourPart(Reader& reader, Argument argument)
{
    reader.setColourPart(shift, argument.value);
}

void endParagraph(Reader& reader, Argument) { reader.endParagraph(); }

// Writers repeat the formats of a style wherever they use it. The word must be known because it may follow "\*".
void selectStyle(Reader&, Argument) { }

// With \tqr\tx1440 this adds a right-aligned stop at 72 points. The alignment is used up even when
// the stop is dropped for exceeding the limit, so it can't pass to a later one.
void addTab(Reader& reader, Argument argument)
{
    GroupState& group = reader.group();
    if (group.paragraph.tabStops.size() < maxTabStops)
        group.paragraph.tabStops.push_back({argument.value / 20.0, group.nextTab});
    group.nextTab = KTTextAlignment::left;
}

// A line height of 240 is one line. \slmult selects between lines and a length, which is negative if it is exact.
void setLineSpacing(Reader& reader, Argument argument)
{
    KTLineSpacing& spacing = reader.group().paragraph.lineSpacing;
    spacing = {};
    if (argument.value != 0) {
        spacing.rule = argument.value < 0 ? KTLineSpacing::Rule::exactly : KTLineSpacing::Rule::atLeast;
        spacing.value = std::abs(static_cast<double>(argument.value)) / 20;
    }
}
void countLines(Reader& reader, Argument argument)
{
    KTLineSpacing& spacing = reader.group().paragraph.lineSpacing;
    if (argument.value == 1 && spacing.rule != KTLineSpacing::Rule::multiple)
        spacing = {KTLineSpacing::Rule::multiple, spacing.value / 12};
}

struct Word {
    std::string_view name;
    Action action;
};

// Sorted by name. Other words change nothing and the text of their group is read: that is how the bullets and numbers
// in \pntext and \listtext become ordinary text.
constexpr Word words[] = {
    {"ansi", documentPage<1252>},
    {"ansicpg", [](Reader& r, Argument a) { r.setDocumentPage(a.value); }},
    {"b", flag<&GroupState::bold>},
    {"bin", [](Reader& r, Argument a) { r.skipUnits(a.value); }},
    {"blue", colourPart<16>},
    {"bullet", character<u'\u2022'>},
    {"cell", character<u'\t'>},
    {"cf", [](Reader& r, Argument a) { r.changeCharacters().colour = a.value; }},
    {"colortbl", destination<Destination::colourTable>},
    {"cpg", [](Reader& r, Argument a) { r.setFontPage(static_cast<plat::CodePage>(a.value)); }},
    {"cs", selectStyle},
    {"deff", [](Reader& r, Argument a) { r.setDefaultFont(a.value); }},
    {"ds", selectStyle},
    {"emdash", character<u'\u2014'>},
    {"emspace", character<u'\u2003'>},
    {"endash", character<u'\u2013'>},
    {"enspace", character<u'\u2002'>},
    {"expndtw", [](Reader& r, Argument a) { r.changeCharacters().spacing = a.value; }},
    {"f", [](Reader& r, Argument a) { r.selectFont(a.value); }},
    {"fcharset", [](Reader& r, Argument a) { r.setFontPage(pageOfCharset(a.value)); }},
    {"fi", length<&KTParagraphFormat::firstLineIndent>},
    {"fldinst", destination<Destination::skipped>},
    {"fonttbl", destination<Destination::fontTable>},
    {"footer", destination<Destination::skipped>},
    {"footerf", destination<Destination::skipped>},
    {"footerl", destination<Destination::skipped>},
    {"footerr", destination<Destination::skipped>},
    {"footnote", destination<Destination::skipped>},
    {"fs", [](Reader& r, Argument a) { r.changeCharacters().halfPoints = std::clamp(a.valueOr(24), 2, 3276); }},
    {"green", colourPart<8>},
    {"header", destination<Destination::skipped>},
    {"headerf", destination<Destination::skipped>},
    {"headerl", destination<Destination::skipped>},
    {"headerr", destination<Destination::skipped>},
    {"i", flag<&GroupState::italic>},
    {"info", destination<Destination::skipped>},
    {"ldblquote", character<u'\u201C'>},
    {"li", length<&KTParagraphFormat::leftIndent>},
    {"line", character<u'\v'>},
    {"lquote", character<u'\u2018'>},
    {"ltrmark", character<u'\u200E'>},
    {"ltrpar", [](Reader& r, Argument) { r.group().paragraph.rightToLeft = false; }},
    {"mac", documentPage<10000>},
    {"nonshppict", destination<Destination::skipped>},
    {"objdata", destination<Destination::skipped>},
    {"page", character<u'\f'>},
    {"par", endParagraph},
    {"pard", [](Reader& r, Argument) { r.group().paragraph = {}; }},
    {"pc", documentPage<437>},
    {"pca", documentPage<850>},
    {"pict", destination<Destination::skipped>},
    {"plain", [](Reader& r, Argument) { r.changeCharacters().resetCharacters(); }},
    {"pntxta", destination<Destination::skipped>},
    {"pntxtb", destination<Destination::skipped>},
    {"qc", align<KTTextAlignment::centre>},
    {"qj", align<KTTextAlignment::justified>},
    {"ql", align<KTTextAlignment::left>},
    {"qr", align<KTTextAlignment::right>},
    {"rdblquote", character<u'\u201D'>},
    {"red", colourPart<0>},
    {"ri", length<&KTParagraphFormat::rightIndent>},
    {"row", endParagraph},
    {"rquote", character<u'\u2019'>},
    {"rtlmark", character<u'\u200F'>},
    {"rtlpar", [](Reader& r, Argument) { r.group().paragraph.rightToLeft = true; }},
    {"sect", endParagraph},
    {"sl", setLineSpacing},
    {"slmult", countLines},
    {"strike", flag<&GroupState::strikeout>},
    {"striked", flag<&GroupState::strikeout>},
    {"stylesheet", destination<Destination::skipped>},
    {"tab", character<u'\t'>},
    {"tc", destination<Destination::skipped>},
    {"tqc", alignTab<KTTextAlignment::centre>},
    {"tqdec", alignTab<KTTextAlignment::decimal>},
    {"tqr", alignTab<KTTextAlignment::right>},
    {"ts", selectStyle},
    {"tx", addTab},
    {"u", [](Reader& r, Argument a) { r.addUnicode(a.value); }},
    {"uc", [](Reader& r, Argument a) { r.group().fallbackLength = std::clamp(a.valueOr(1), 0, 100); }},
    {"ud", [](Reader& r, Argument) { r.changeToUnicodePart(); }},
    {"ul", flag<&GroupState::underline>},
    {"uld", flag<&GroupState::underline>},
    {"uldash", flag<&GroupState::underline>},
    {"uldb", flag<&GroupState::underline>},
    {"ulnone", [](Reader& r, Argument) { r.changeCharacters().underline = false; }},
    {"ulth", flag<&GroupState::underline>},
    {"ulw", flag<&GroupState::underline>},
    {"ulwave", flag<&GroupState::underline>},
    {"upr", destination<Destination::skipped>},
    {"v", flag<&GroupState::hidden>},
    {"xe", destination<Destination::skipped>},
    {"zwj", character<u'\u200D'>},
    {"zwnj", character<u'\u200C'>},
};
// readWord() finds words by binary search, so an entry out of order could be missed without any
// error.
static_assert(std::ranges::is_sorted(words, {}, &Word::name));

bool isAsciiLetter(char16_t unit) { return (unit >= u'a' && unit <= u'z') || (unit >= u'A' && unit <= u'Z'); }
// The detour through an unsigned byte prevents sign extension where char is signed: the byte E9
// becomes 0x00E9 and not 0xFFE9.
char16_t widen(char byte) { return static_cast<std::uint8_t>(byte); }

void Reader::read()
{
    // When groups nest too deeply, reading ends here as at the end of the input, and the text read
    // so far is kept.
    while (m_position < m_rtf.size() && m_groups.size() < maxDepth) {
        const char16_t unit = m_rtf[m_position++];
        switch (unit) {
        case u'{':
            endPiece();
            // The new group starts as a copy of the one around it, which is how formats and
            // destinations are inherited. push_back() copes with an element of its own vector.
            m_groups.push_back(group());
            break;
        case u'}':
            endPiece();
            // Whatever follows the closing brace of this group is ignored.
            if (m_groups.size() <= 2) { // the document's own group
                finish();
                return;
            }
            m_groups.pop_back();
            break;
        case u'\\':
            readControl();
            break;
        // Raw line ends merely wrap the source. They are no text, and they don't count as a
        // fallback character either.
        case u'\r':
        case u'\n':
        case u'\0':
            break;
        default:
            if (isFallback())
                break;
            // In a UTF-16 source such a unit is already a character; in a source of bytes it still
            // needs its code page.
            if (unit >= 0x80 && !m_unitsAreBytes) {
                add(unit);
                break;
            }
            // In code page 932, for example, the bytes 95 5C are one character, though 5C alone is
            // a backslash. The second byte is therefore consumed below without passing through the
            // switch.
            readByte(static_cast<std::uint8_t>(unit));
            // The second byte of a character may look like one that means something.
            if (unit >= 0x80 && m_position < m_rtf.size() && page() != symbolPage
                && plat::isLeadByte(static_cast<std::uint8_t>(unit), page()))
                readByte(static_cast<std::uint8_t>(m_rtf[m_position++]));
        }
    }
    finish();
}

// Reads what follows a backslash: a word, a byte in hexadecimal, or a sign.
void Reader::readControl()
{
    if (m_position == m_rtf.size())
        return;
    const char16_t unit = m_rtf[m_position];
    if (isAsciiLetter(unit)) {
        readWord();
        return;
    }
    // Signs that have no case below are consumed here and have no effect.
    ++m_position;
    switch (unit) {
    case u'*':
        m_isIgnorable = true;
        break;
    // A backslash at the end of a line means the same as \par.
    case u'\r':
    case u'\n':
        endParagraph();
        break;
    case u'\'': {
        const int high = m_position < m_rtf.size() ? plat::hexDigit(m_rtf[m_position]) : -1;
        const int low = m_position + 1 < m_rtf.size() ? plat::hexDigit(m_rtf[m_position + 1]) : -1;
        // Without two hexadecimal digits nothing more is consumed, and what follows is read as
        // ordinary input.
        if (high < 0 || low < 0)
            break;
        m_position += 2;
        if (!isFallback())
            readByte(static_cast<std::uint8_t>(high << 4 | low));
        break;
    }
    case u'\\':
    case u'{':
    case u'}':
        if (!isFallback())
            readByte(static_cast<std::uint8_t>(unit));
        break;
    case u'~':
        character<u'\u00A0'>(*this, {});
        break;
    case u'-':
        character<u'\u00AD'>(*this, {});
        break;
    case u'_':
        character<u'\u2011'>(*this, {});
        break;
    }
}

// Reads the letters, an optional number and one delimiting space, then runs the action of the
// word. Unknown words are ignored, unless \* came before them: then the rest of the group is
// skipped.
void Reader::readWord()
{
    std::string name;
    for (; m_position < m_rtf.size() && isAsciiLetter(m_rtf[m_position]); ++m_position)
        name += static_cast<char>(m_rtf[m_position]);

    Argument argument;
    auto isDigitAt = [&](std::size_t position) {
        return position < m_rtf.size() && plat::isAsciiDigit(m_rtf[position]);
    };
    // A hyphen belongs to the number only if a digit follows; otherwise it stays in the input as
    // text. Testing the later position first also ensures that m_position itself is within the
    // input.
    const bool isNegative = isDigitAt(m_position + 1) && m_rtf[m_position] == u'-';
    if (isNegative)
        ++m_position;
    for (; isDigitAt(m_position); ++m_position) {
        argument.isGiven = true;
        // The cap prevents overflow: the largest intermediate value is 100,000,000 * 10 + 9, which
        // fits into an int, and so does its negative.
        argument.value = std::min(argument.value * 10 + (m_rtf[m_position] - u'0'), 100'000'000);
    }
    if (isNegative)
        argument.value = -argument.value;
    // Just one space ends the word; a second one is text.
    if (m_position < m_rtf.size() && m_rtf[m_position] == u' ')
        ++m_position;

    // Cleared before the action runs, so \* affects only the next word.
    const bool isIgnorable = std::exchange(m_isIgnorable, false);
    auto word = std::ranges::lower_bound(words, std::string_view(name), {}, &Word::name);
    if (word != std::end(words) && word->name == name)
        word->action(*this, argument);
    else if (isIgnorable)
        changeDestination(Destination::skipped);
}

// {\upr{text for older readers}{\*\ud{the same in Unicode}}} inherits the destination of its group.
void Reader::changeToUnicodePart()
{
    if (m_groups.size() >= 3)
        changeDestination(m_groups[m_groups.size() - 3].destination);
}

// In the font table \f names the entry being defined; elsewhere it selects a font for the text
// that follows.
void Reader::selectFont(int font)
{
    if (group().destination == Destination::fontTable)
        m_tableFont = font;
    else
        changeCharacters().font = font;
}

// Replaces one byte of a 0x00BBGGRR value: \red255\green128\blue0 gives 0x000080FF. The first part
// given also turns an empty entry into a colour.
void Reader::setColourPart(int shift, int value)
{
    const auto part = static_cast<std::uint32_t>(std::clamp(value, 0, 255));
    m_tableColour = (m_tableColour.value_or(0) & ~(0xFFu << shift)) | part << shift;
}

// Called at a semicolon. It takes the collected name or colour and leaves the buffer empty for the
// next entry; a colour entry without parts is stored without a value, so the numbering still
// holds.
void Reader::endTableEntry()
{
    if (group().destination == Destination::fontTable) {
        decodeBytes();
        KTString name = std::exchange(m_text, {});
        name.trim();
        m_fonts[m_tableFont].face = std::move(name);
    } else {
        m_colours.push_back(std::exchange(m_tableColour, {}));
    }
}

void Reader::readByte(std::uint8_t byte)
{
    const Destination place = group().destination;
    if (byte == ';' && (place == Destination::fontTable || place == Destination::colourTable))
        endTableEntry();
    else if (isText())
        m_bytes += static_cast<char>(byte);
}

// Bytes that are still waiting come earlier in the text, so they are decoded before the unit is
// appended.
void Reader::add(char16_t unit)
{
    decodeBytes();
    if (isText())
        m_text += unit;
}

void Reader::addUnicode(int unit)
{
    add(static_cast<char16_t>(unit));
    m_fallbackLeft = group().fallbackLength;
}

// The page is looked up when bytes are decoded, not when they are read, so it must not change
// while bytes of the old font are waiting.
plat::CodePage Reader::page() const
{
    const GroupState& state = m_groups.back();
    const int font = state.destination == Destination::fontTable ? m_tableFont
        : state.font < 0                                         ? m_defaultFont
                                                                 : state.font;
    auto found = m_fonts.find(font);
    return found == m_fonts.end() || found->second.page == plat::ansiPage ? m_documentPage : found->second.page;
}

// Decodes all waiting bytes at once, because the halves of a double-byte character may arrive as
// separate tokens, as in \'95\'5c.
void Reader::decodeBytes()
{
    if (m_bytes.empty())
        return;
    if (const plat::CodePage current = page(); current != symbolPage)
        m_text += plat::fromNarrow(m_bytes, current);
    else
        std::ranges::transform(m_bytes, std::back_inserter(m_text), widen);
    m_bytes.clear();
}

// A font that isn't in the table leaves the default face, and a colour number beyond the table
// leaves the colour empty.
KTCharFormat Reader::format() const
{
    const GroupState& state = m_groups.back();
    KTCharFormat format;
    if (auto font = m_fonts.find(state.font < 0 ? m_defaultFont : state.font); font != m_fonts.end())
        format.face = font->second.face;
    format.size = state.halfPoints / 2.0;
    format.weight = state.bold ? 700 : 400;
    format.italic = state.italic;
    format.underline = state.underline;
    format.strikeout = state.strikeout;
    format.hidden = state.hidden;
    if (state.colour >= 0 && static_cast<std::size_t>(state.colour) < m_colours.size())
        format.colour = m_colours[static_cast<std::size_t>(state.colour)];
    format.spacing = state.spacing;
    return format;
}

// Flushes the text read so far, before its format or destination changes.
void Reader::flush()
{
    decodeBytes();
    // Outside the body the text stays in m_text. A font name thus survives a nested group, as in
    // {\f0 Arial{\*\falt Helv};}, until its semicolon arrives.
    if (m_text.empty() || group().destination != Destination::body)
        return;
    // More text proves that another paragraph exists, so the mark held back is written now, with
    // the format it had at its \par.
    if (m_mark)
        m_target.append(u"\r", *std::exchange(m_mark, {}));
    m_target.append(m_text, format());
    m_text.clear();
}

// At the edge of a group, beyond which nothing reaches that was begun.
void Reader::endPiece()
{
    // Must happen while the ending group is still on the stack, since its format and destination
    // apply to the text.
    flush();
    m_fallbackLeft = 0;
    m_isIgnorable = false;
}

// For "A\par B\par" the target receives "A", then a mark and "B" together, and the second mark
// stays in m_mark. If no text came since the last \par, the paragraph is empty and the old mark is
// written here.
void Reader::endParagraph()
{
    if (group().destination != Destination::body)
        return;
    flush();
    if (m_mark)
        m_target.append(u"\r", *m_mark);
    m_mark = format();
    const std::size_t end = m_target.getText().size();
    // The mark of this paragraph isn't in the target yet, so the end of the text still lies in the
    // paragraph that has just ended.
    m_target.changeParagraphFormat({end, end}, [&](KTParagraphFormat& format) { format = group().paragraph; });
}

// A last paragraph without \par gets its format here. If the input stops outside the body,
// endParagraph() does nothing and m_mark may still be empty, hence the second test.
void Reader::finish()
{
    flush();
    if (!m_mark)
        endParagraph();
    if (m_mark)
        m_target.setEndFormat(*m_mark);
}

} // namespace

// The control is emptied even if the signature is then refused. For input of nothing but blanks,
// find_first_not_of() returns npos, and the minimum reduces that to removing everything.
KTCode KTRichEditCtrl::readRtf(std::u16string_view units, bool areBytes)
{
    clear();
    units.remove_prefix(std::min(units.find_first_not_of(u" \t\r\n\uFEFF"), units.size()));
    if (!units.starts_with(u"{\\rtf"))
        return KTRStoreError(codes::versionMismatch);
    Reader(units, areBytes, *this).read();
    return success;
}

KTCode KTRichEditCtrl::readRtf(std::u16string_view rtf) { return readRtf(rtf, false); }

// Each byte becomes one unit, so one Reader serves both kinds of input; the flag tells it that
// units from 0x80 on still need decoding.
KTCode KTRichEditCtrl::readRtf(std::string_view rtf)
{
    std::u16string units(rtf.size(), u'\0');
    std::ranges::transform(rtf, units.begin(), widen);
    return readRtf(units, true);
}
