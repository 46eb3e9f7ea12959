/*
 * Turns the objects of a page into worksheet cells and estimates how much room these need.
 * makeCell picks a typed value or a text and then the look, and the functions for indentation,
 * width and height go by the style that it has set, so it comes first. The indentation counts in
 * both sizes, so it is settled before them. Texts that must be built arise in m_text, which the
 * next one overwrites, and those that cells refer to move to m_texts. What was found for fonts,
 * formats and pictures is kept by their addresses, and only until the next page begins.
 */
#include "plugins/worksheet/CellMaker.h"

#include "ktlib/base/KTLineBreaks.h"
#include "ktlib/base/KTNumber.h"
#include "platform/drawing/ScriptText.h"
#include "platform/files/Text.h"
#include "platform/pictures/Codecs.h"
#include "platform/pictures/Picture.h"
#include "plugins/documents/PageParts.h"
#include "plugins/worksheet/PictureWithTexts.h"
#include "plugins/worksheet/Tolerances.h"

namespace worksheet {

// Tells whether the next line carries on the paragraph of this one, judged by the text alone. A
// blank at the end of the line says yes. Otherwise a break must be allowed between the two, and
// the first word of the next line must not have fitted: at a width of 1000, a line of 900 with a
// next word of 200 was wrapped, but a line of 300 ended by itself.
bool isWrapped(const pages::Line& line, const pages::Line& next, Twips width)
{
    std::u16string text;
    line.appendTo(text);
    const std::size_t length = text.size();
    next.appendTo(text);
    if (length == 0 || length == text.size() || text[length - 1] == u' ')
        return length > 0 && text[length - 1] == u' ';
    // The breaks are sought in both lines together, since whether one is allowed at the seam
    // depends on the characters at either side of it.
    const std::vector<plat::CharacterBreak> characters = plat::findBreaks(text);
    // The first character of the next line counts in any case, and the search for the end of its
    // word begins behind it.
    std::size_t end = length + 1;
    while (end < text.size() && !characters[end].softBreak && !characters[end].whiteSpace)
        ++end;
    return characters[length].softBreak
        && findMeasure(pages::getLargestFont(line))->getWidth(std::u16string_view(text).substr(0, end)) > width;
}

namespace {

using Overflow = xls::Style::Overflow;

constexpr char16_t rightToLeftMark = 0x200F;

const pages::NumberFormat& getNumberFormat(const pages::Field& field)
{
    return field.type == pages::ValueType::currency ? field.format->currency : field.format->number;
}

std::u16string getFormatCode(const pages::Field& field, Sign sign, std::uint32_t locale)
{
    if (field.type == pages::ValueType::date)
        return toFormatCode(field.format->date, locale);
    if (field.type == pages::ValueType::time)
        return toFormatCode(field.format->time, locale);
    if (field.type == pages::ValueType::dateTime)
        return toDateTimeFormatCode(*field.format, locale);
    // A copy, because the symbol's type is changed for this one code and the field's own format
    // must stay as it is.
    pages::NumberFormat format = getNumberFormat(field);
    if (field.isInText && format.currencySymbolType == vxCSTFixedSymbol)
        format.currencySymbolType = vxCSTFloatingSymbol;
    return toFormatCode(format, sign);
}

// The backslashes make the hyphens and blanks literal in the format code. What is neither a date
// nor a time gets the code for both; numbers don't come here, as putNumber asks for a format only
// if formats are kept.
std::u16string getPlainFormatCode(pages::ValueType type)
{
    return type == pages::ValueType::date ? u"yyyy\\-mm\\-dd"
        : type == pages::ValueType::time  ? u"hh:mm:ss"
                                          : u"yyyy\\-mm\\-dd\\ hh:mm:ss";
}

// What a cell without formats shows in place of the page's text, if that may be wider. All digits have one width.
std::u16string_view getPlainText(const xls::Cell& cell, pages::ValueType type)
{
    // The longer of the two words, so the column has room for either.
    if (std::holds_alternative<bool>(cell.value))
        return u"FALSE";
    // An empty result makes getNeededWidth measure the page's text instead.
    if (cell.style.numberFormat == 0)
        return {};
    return type == pages::ValueType::date ? u"0000-00-00"
        : type == pages::ValueType::time  ? u"00:00:00"
                                          : u"0000-00-00 00:00:00";
}

xls::Style::Alignment toAlignment(VXAlignment alignment)
{
    using enum xls::Style::Alignment;
    return alignment == vxRightAlign    ? right
        : alignment == vxHorCenterAlign ? centre
        : alignment == vxJustified      ? justified
                                        : left;
}

// A string that a page break cuts comes line by line, each as a paragraph. Returns the paragraphs that it has.
pages::Text joinLines(const pages::Object& object)
{
    // Each paragraph needs at least one line here, as its first line is compared with the last one
    // that was collected. A run of wrapped lines so grows into one paragraph, and a line that
    // isn't wrapped begins the next.
    pages::Text joined;
    for (const pages::Paragraph& paragraph : object.text.paragraphs) {
        std::vector<pages::Line>* const lines = joined.paragraphs.empty() ? nullptr : &joined.paragraphs.back().lines;
        if (lines && isWrapped(lines->back(), paragraph.lines.front(), object.contentRect.width()))
            lines->insert(lines->end(), paragraph.lines.begin(), paragraph.lines.end());
        else
            joined.paragraphs.push_back(paragraph);
    }
    return joined;
}

// True for a field's plain text that a page break cuts, whether its beginning or its end lies on
// another page.
bool comesLineByLine(const pages::Object& object)
{
    return object.field && !object.text.isLaidOut && (object.isContinued || object.continues);
}

} // namespace

CellMaker::CellMaker(xls::Workbook& book, Options given)
    : options(given)
    , m_book(book)
{
    // Without formats putLook never runs, and so findFont never stores a measure. Cells then keep
    // the default font, whose width would count as 0 without this entry.
    if (!options.keepsFormats)
        m_measures[xls::defaultFont] = pages::findMeasure({.face = xls::Font().face, .size = xls::Font().size});
}

// The next page may have other objects at the same addresses, so entries found by address must go.
// Cells still refer to the strings in m_texts, so the workbook must have got those of the last
// page before. m_measures stays, because its keys are the workbook's font numbers.
void CellMaker::beginPage()
{
    m_fonts.clear();
    m_formats.clear();
    m_pictures.clear();
    m_texts.clear();
    m_shownObject = nullptr;
}

// Returns how much further from the edge the first line of a paragraph begins than the others.
static Twips getFirstLineIndent(const pages::Object& object, const pages::Paragraph& paragraph)
{
    const bool isAtEdge = paragraph.alignment == vxLeftAlign || paragraph.alignment == vxJustified;
    const pages::Line& line = paragraph.lines[0];
    const bool hasTab = object.text.isLaidOut && !line.runs.empty() && line.runs[0].text == u"\t";
    // Only a line that begins at the edge can have an indent of its own. In a laid-out text, a tab
    // at the start acts as one too.
    if ((paragraph.firstLineIndent <= 0 && !hasTab) || !isAtEdge || isTurned(object))
        return 0;
    // The indent of an only line is simply the place of the whole text, which the cell's
    // indentation can express. So it counts here only if more lines follow: at a width of 3000 and
    // an indent of 400, a text of 2800 exceeds the 2600 that are left and yields 400, while one of
    // 2500 yields 0.
    if (!object.text.isLaidOut) {
        // The first paragraph of a text that goes on at the next page has further lines there,
        // even if this part of it fits into one.
        const bool isBeforePageBreak =
            object.continues && !object.isContinued && &paragraph == &object.text.paragraphs.front();
        const bool hasFurtherLines = isBeforePageBreak
            || findMeasure(getLargestFont(line))->getWidth(line.runs[0].text)
                > object.contentRect.width() - paragraph.firstLineIndent;
        return hasFurtherLines ? paragraph.firstLineIndent : 0;
    }
    // Positions are known here, so the indent is the distance between the beginning of the first
    // line and that of the whole text, taken at the right for a text that runs from right to left.
    const pages::Extent whole = getTextExtent(object);
    const pages::Extent first = getTextExtent(object, paragraph, line);
    return paragraph.isRightToLeft ? whole.right - first.right : first.left - whole.left;
}

// Lines with equally many tabs form columns. A long text before a tab is none of them.
CellMaker::TabColumns CellMaker::measureColumns(std::u16string_view text, const pages::Object& object)
{
    // Collects the widest text before each tab, by the number of tabs in a line. The lines "a,
    // tab, bb, tab, c" and "aaa, tab, b, tab, c" share the entry for 2 tabs, which gets the widths
    // of "aaa" and "bb". What follows the last tab isn't measured.
    const std::shared_ptr<const plat::Font> font = findMeasure(getLargestFont(object.text.paragraphs[0].lines[0]));
    TabColumns columns;
    while (!text.empty()) {
        std::u16string_view line = text.substr(0, text.find(u'\n'));
        // The last line has no break behind it, so the length is limited to what is left.
        text.remove_prefix(std::min(line.size() + 1, text.size()));
        std::vector<Twips>& widths = columns[std::ranges::count(line, u'\t')];
        for (std::size_t i = 0, end = 0; (end = line.find(u'\t')) != line.npos; ++i) {
            // The list grows even for a text that is too wide to count, whose place then stays 0.
            // It thus has one width for each tab, on which fillGaps relies.
            widths.resize(std::max(widths.size(), i + 1));
            if (const Twips width = font->getWidth(line.substr(0, end));
                width < object.contentRect.width() / widestInTabs)
                widths[i] = std::max(widths[i], width);
            line.remove_prefix(end + 1);
        }
    }
    return columns;
}

// Cells show no tabs, and have no indent for first lines alone. Returns the text of a paragraph with blanks instead.
std::u16string CellMaker::fillGaps(std::u16string_view text, const pages::Object& object,
    const pages::Paragraph& paragraph, const TabColumns& columns) const
{
    constexpr char16_t fixedBlank = 0x00A0; // which a justified line doesn't widen
    std::u16string filled;
    if (!options.keepsFormats) {
        filled = text;
        std::ranges::replace(filled, u'\t', u' ');
        return filled;
    }
    const std::shared_ptr<const plat::Font> font = findMeasure(getLargestFont(paragraph.lines[0]));
    // At least 1, because gaps are divided by it.
    const Twips blank = std::max(font->getWidth(u" "), 1);
    // Rounds to the nearest number of blanks: a gap of 130 with blanks of 50 gives (130 + 25) / 50
    // = 3. A negative gap gives none.
    auto countBlanks = [=](Twips gap) { return static_cast<std::size_t>(std::max(gap + blank / 2, 0) / blank); };
    filled.append(countBlanks(getFirstLineIndent(object, paragraph)), fixedBlank);

    std::vector<Twips> gaps; // that the page has in the places of the tabs
    for (const pages::Line& line : paragraph.lines) {
        for (std::size_t i = 1; i < line.segments.size(); ++i) {
            const pages::Segment& before = line.segments[i - 1];
            const pages::Segment& next = line.segments[i];
            // The next segment lies at the right or, in a line from right to left, at the left.
            // The difference for the wrong side is negative, so the larger one is the gap.
            gaps.push_back(std::max(next.left - before.left - before.width, before.left - next.left - next.width));
        }
    }
    // Finds nothing if no columns were measured, and then each part stands for itself.
    const auto found = columns.find(std::ranges::count(text, u'\t'));
    // Each turn copies the text before a tab and puts blanks in the tab's place. The last part has
    // no tab behind it and ends the loop.
    for (std::size_t column = 0, gap = 0;; ++column) {
        const std::u16string_view part = text.substr(0, text.find(u'\t'));
        filled += part;
        if (part.size() == text.size())
            return filled;
        const Twips width = font->getWidth(part);
        const Twips widest = std::max(width, found == columns.end() ? 0 : found->second[column]);
        // Goes to the next tab stop behind the widest text of the column, so that the parts after
        // it line up. With stops every 720, a blank of 60, a widest text of 700 and an own width
        // of 300, that is (760 / 720 + 1) * 720 - 300 = 1140.
        Twips room = ((widest + blank) / usualTabWidth + 1) * usualTabWidth - width;
        // A tab at the very start has an empty part before it as well. Its gap has already been
        // added as the indent of the first line.
        if (object.text.isLaidOut && part.empty()) // The first of several tabs gets all of the gap.
            room = 0;
        else if (gap < gaps.size())
            room = gaps[gap++];
        // Even a gap narrower than half a blank gets one, or the words at its sides would run
        // together.
        filled.append(std::max<std::size_t>(countBlanks(room), room > 0 ? 1 : 0), u' ');
        text.remove_prefix(part.size() + 1);
    }
}

// Keeps the text of the last object, since several functions ask for it in turn. The result may
// lie in m_text, so whoever overwrites that must set m_shownObject to null, as getNeededHeight
// does.
std::u16string_view CellMaker::getShownText(const pages::Object& object)
{
    if (m_shownObject != &object) {
        m_shownText = makeShownText(object);
        m_shownObject = &object;
    }
    return m_shownText;
}

std::u16string_view CellMaker::makeShownText(const pages::Object& object)
{
    const std::vector<pages::Paragraph>& paragraphs = object.text.paragraphs;
    std::u16string_view text = getWholeText(object);
    auto isIndented = [](const pages::Paragraph& paragraph) { return paragraph.firstLineIndent > 0; };
    if (text.find(u'\t') == text.npos && std::ranges::none_of(paragraphs, isIndented))
        return text;
    // A laid-out text has the positions of its segments, from which fillGaps takes the gaps, so
    // only other texts need measured columns.
    const TabColumns columns = object.text.isLaidOut ? TabColumns() : measureColumns(text, object);
    // The text may itself lie in m_text, so the result grows in a string of its own and is moved
    // there when the last part has been read.
    std::u16string filled;
    for (std::size_t i = 0;; ++i) {
        const std::u16string_view part = text.substr(0, text.find(u'\n'));
        // There may be more lines than paragraphs, as when takeFurtherLines has added some. The
        // surplus ones are treated like the last paragraph.
        filled += fillGaps(part, object, paragraphs[std::min(i, paragraphs.size() - 1)], columns);
        if (part.size() == text.size())
            break;
        filled += u'\n';
        text.remove_prefix(part.size() + 1);
    }
    m_text = std::move(filled);
    return m_text;
}

std::u16string_view CellMaker::getWholeText(const pages::Object& object)
{
    const std::u16string_view text = object.text.getText(m_text);
    // Comes first, because what it finds in the field's value replaces the text of the page
    // altogether.
    if (takeFurtherLines(object, text))
        return m_text;
    if (constexpr char16_t blankWithoutWidth = 0x200B; !object.field && text.find(blankWithoutWidth) != text.npos) {
        m_text.assign(text);
        std::erase(m_text, blankWithoutWidth);
        return m_text;
    }
    // Relies on the order of the value types: those before string get plain blanks for their fixed
    // ones, while strings keep theirs.
    const bool hasFixedSpaces =
        object.field && object.field->type < pages::ValueType::string && text.find(u'\u00A0') != text.npos;
    // The joined text exists only within this statement, which therefore copies it.
    if (comesLineByLine(object))
        m_text = joinLines(object).getText().view();
    else if (hasFixedSpaces)
        m_text.assign(text);
    else
        return text;
    if (hasFixedSpaces)
        std::ranges::replace(m_text, u'\u00A0', u' ');
    return m_text;
}

// A field of one line shows only the first line of its string. Returns false if that is all.
bool CellMaker::takeFurtherLines(const pages::Object& object, std::u16string_view shown)
{
    // Compares the field's string with what the page shows. Only if a line break follows the shown
    // part, apart from blanks, is the entire string taken: the value "Smith, break, Berlin" shown
    // as "Smith" becomes two lines. Any other difference leaves the shown text in force.
    const auto* string = object.field && !object.text.isLaidOut ? std::get_if<KTString>(&object.field->value) : nullptr;
    auto mayBeBreak = [](char16_t unit) { return unit < u' ' || unit >= 0x80; }; // which is quick for most strings
    if (!string || comesLineByLine(object) || std::ranges::none_of(string->view(), mayBeBreak)
        || findLineBreak(string->view()) == std::u16string_view::npos)
        return false;
    std::u16string_view rest = *string;
    // Breaks and blanks at the end would otherwise count as further, empty lines.
    rest = rest.substr(0, rest.find_last_not_of(u" \t\r\n") + 1);
    // The page may show a plain blank where the string has a tab or a fixed blank.
    auto isSame = [](char16_t a, char16_t b) { return a == b || (b == u' ' && (a == u'\t' || a == u'\u00A0')); };
    // The shown text can be longer than what is left of the string, hence the limit. The
    // comparison below then fails, as the lengths differ.
    const std::size_t behind = rest.find_first_not_of(u" \t", std::min(shown.size(), rest.size()));
    if (!std::ranges::equal(rest.substr(0, shown.size()), shown, isSame) || behind == rest.npos
        || getLineBreakLength(rest.substr(behind)) == 0)
        return false;
    m_text.clear();
    while (!rest.empty()) {
        // A break of several characters becomes a single one, and a length of 0 means an ordinary
        // character.
        const std::size_t length = getLineBreakLength(rest);
        m_text += length > 0 ? u'\n' : rest.front();
        rest.remove_prefix(std::max<std::size_t>(length, 1));
    }
    return true;
}

// All lines of a cell run as its first one does, so marks without width surround those that run the other way on the
// page. Some programs also put a sign that a text from right to left begins with, as a box to tick, at its end.
std::u16string_view CellMaker::keepDirections(std::u16string_view text, const std::vector<pages::Paragraph>& paragraphs)
{
    constexpr char16_t leftToRight = 0x202A, rightToLeft = 0x202B, end = 0x202C;
    if (std::ranges::none_of(paragraphs, &pages::Paragraph::isRightToLeft))
        return text;
    std::u16string marked;
    // The condition includes the size itself, so an empty line after a final break is still
    // visited. Behind the last line, start exceeds the size and the loop ends.
    for (std::size_t i = 0, start = 0; start <= text.size(); ++i) {
        const std::u16string_view line = text.substr(start, text.find(u'\n', start) - start);
        const bool runsLeft = paragraphs[std::min(i, paragraphs.size() - 1)].isRightToLeft;
        // An empty line has nothing to turn, so it gets no marks.
        const bool isUnlike = runsLeft != paragraphs[0].isRightToLeft && !line.empty();
        if (isUnlike)
            marked += runsLeft ? rightToLeft : leftToRight;
        else if (runsLeft && plat::isRightToLeft(line) && !plat::isRightToLeft(line.substr(0, 1)))
            marked += rightToLeftMark;
        marked += line;
        if (isUnlike)
            marked += end;
        start += line.size() + 1;
        if (start <= text.size())
            marked += u'\n';
    }
    // A text that needed no marks is returned as it came, and m_texts gets no copy.
    return marked == text ? text : m_texts.emplace_back(std::move(marked));
}

xls::Cell CellMaker::makeCell(const pages::Object& object)
{
    xls::Cell cell;
    m_shownObject = nullptr; // Another object may have had this address.
    // A text that lies in m_text is copied to m_texts below, as the next object will overwrite it.
    // Others are referred to where they are.
    const std::u16string_view shown = getShownText(object);
    // A false result may still have left a boolean in the cell. The shown text isn't empty in that
    // case and replaces it.
    if (object.field && putValue(cell, *object.field, shown))
        // What doesn't fit would show as ###. Without a format, a number is only rounded.
        cell.style.overflow =
            options.keepsFormats || cell.style.numberFormat != 0 ? Overflow::shrinks : Overflow::spills;
    else if (!shown.empty())
        cell.value = shown.data() == m_text.data() ? m_texts.emplace_back(shown) : shown;
    // Follows the value, because putLook lets only texts wrap and leaves a number or date to
    // shrink.
    if (options.keepsFormats)
        putLook(cell, object);
    if (const auto* text = std::get_if<std::u16string_view>(&cell.value); text && options.keepsFormats && !object.field)
        cell.value = keepDirections(*text, object.text.paragraphs);
    // Comes last to prevail over what was chosen above. It is also the only place that lets a cell
    // wrap when formats aren't kept.
    if (shown.find(u'\n') != shown.npos)
        cell.style.overflow = Overflow::wraps; // or programs would show only one of its lines
    return cell;
}

// Whether a formula has put other words in a number's place, such as "12K" or "sold out". Hash marks only say that it
// didn't fit.
static bool isReplaced(double number, const pages::Field& field, std::u16string_view shown)
{
    // A zero may be shown as nothing or as the text that its format has for it. Neither is a
    // replacement, although both may lack digits.
    if (const std::u16string_view zero = getNumberFormat(field).zeroValueText;
        number == 0 && (shown.empty() || (!zero.empty() && shown.find(zero) != shown.npos)))
        return false;
    if (shown.find_first_of(u"0123456789#") == shown.npos)
        return true;
    const std::u16string_view symbol = getNumberFormat(field).currencySymbol;
    // The letters of the currency symbol don't count, so the text before it and the text behind it
    // are searched separately. "CHF 12" with the symbol "CHF" stays a number, while the K of "12K"
    // makes it a text.
    const std::size_t start = symbol.empty() ? shown.npos : shown.find(symbol);
    auto hasLetter = [](std::u16string_view text) { return std::ranges::any_of(text, plat::isLetter); };
    return hasLetter(shown.substr(0, start)) || (start != shown.npos && hasLetter(shown.substr(start + symbol.size())));
}

// Likewise for a date, such as "Q1 2027", which lacks the day that its format has.
static bool isReplaced(pages::Date date, const pages::DateFormat& format, std::u16string_view shown)
{
    using namespace std::chrono;
    // The search for the day makes sense only if the format surely shows it as a Gregorian one. In
    // the other cases the date counts as not replaced.
    if (format.dayType == vxNoDay || format.calendarType != vxGregorianCalendar
        || format.localeDefault != vxNotUsingWindowsDefaults || shown.find(u'#') != shown.npos)
        return false;
    constexpr sys_days firstDay = year(1899) / December / 30;
    // Brings the page's count of days to the one that begins on 30 December 1899, from which the
    // calendar gives the day of the month.
    const year_month_day day(firstDay + days(date.day - pages::Date::dayOf30December1899));
    const auto wanted = static_cast<unsigned>(day.day());
    unsigned number = 0;
    bool hasNumbers = false, hasDay = false;
    // Runs one place beyond the end, so that a number which ends the text is compared too. For 15
    // March 2027, "15.03.2027" has the number 15 and stays a date, while "Q1 2027" has only 1 and
    // 2027 and becomes a text.
    for (std::size_t i = 0; i <= shown.size(); ++i) {
        const bool isDigit = i < shown.size() && shown[i] >= u'0' && shown[i] <= u'9';
        hasNumbers |= isDigit;
        // Between numbers the value is 0, which no day of a month equals.
        hasDay |= !isDigit && number == wanted;
        number = isDigit ? number * 10 + (shown[i] - u'0') : 0;
    }
    return hasNumbers && !hasDay; // Others have digits of their own.
}

// Returns false for a value that is written as its text.
bool CellMaker::putValue(xls::Cell& cell, const pages::Field& field, std::u16string_view shown)
{
    if (!field.format)
        return false;
    // Numbers come before the test for an empty text, because a zero that the page hides is still
    // written as a number.
    if (const auto* number = std::get_if<double>(&field.value)) {
        if (options.keepsFormats && isReplaced(*number, field, shown))
            return false;
        putNumber(cell, *number, field);
        return true;
    }
    if (shown.empty())
        return false;
    if (const auto* boolean = std::get_if<bool>(&field.value)) {
        cell.value = *boolean;
        // With formats kept, only the wording of true and false can stay a boolean. Any other is
        // written as the page shows it.
        return !options.keepsFormats || field.format->booleanType == vxTrueOrFalse;
    }
    if (const auto* date = std::get_if<pages::Date>(&field.value))
        return !(options.keepsFormats && isReplaced(*date, field.format->date, shown))
            && putMoment(cell, *date, {}, field);
    if (const auto* time = std::get_if<pages::Time>(&field.value))
        return putMoment(cell, {}, *time, field);
    const auto* both = std::get_if<pages::DateTime>(&field.value);
    return both && putMoment(cell, both->date, both->time, field);
}

// A format code can neither reverse a sign nor round to fewer places than it shows, so the value does. The page shows
// no sign at what it rounds to zero.
void CellMaker::putNumber(xls::Cell& cell, double number, const pages::Field& field)
{
    // The steps build on each other: first rounding, then the reversed sign, and last the choice
    // of the format, which goes by the number that the cell will really have.
    if (options.keepsFormats) {
        const pages::NumberFormat& format = getNumberFormat(field);
        auto roundTo = [](double value, int places) {
            return std::round(NormalizeNumber(value * std::pow(10, places))) / std::pow(10, places);
        };
        // The places are negative for rounding to tens and beyond: with -2, 1234 becomes 12.34,
        // then 12, then 1200. If the format shows no more places than these, it does the rounding
        // itself.
        if (const int places = vxRoundToUnit - format.roundingType; places < format.decimalPlaces)
            number = roundTo(number, places);
        // Zero is left out, or it would become a negative zero.
        if (format.reversesSign && number != 0)
            number = -number;
        // With two places, -0.004 rounds to zero and gets the format without a sign, while -0.006
        // rounds to -0.01 and keeps it.
        const bool isBelowZero = number < 0 && roundTo(number, format.decimalPlaces) < 0;
        cell.style.numberFormat = findFormat(field, isBelowZero || number >= 0 ? Sign::shown : Sign::omitted);
    }
    cell.value = NormalizeNumber(number); // or 5.9449999999999985 would show as 5.94, unlike on the page
}

bool CellMaker::putMoment(
    xls::Cell& cell, std::optional<pages::Date> date, std::optional<pages::Time> time, const pages::Field& field)
{
    // Worksheets know the days from 1 March 1900 to the end of 9999.
    constexpr double firstDay = 61, lastDay = 2958465, secondsPerDay = 86400;
    const double day = date ? static_cast<double>(date->day) - pages::Date::dayOf30December1899 : 0;
    // Some ways to show a moment have no counterpart among the format codes. Such a value is
    // written as its text, which matters only if the page's formats are kept.
    const bool hasNoCode = options.keepsFormats
        && ((time && showsMinutesAlone(field.format->time))
            || (date && namesPersianMonth(field.format->date, options.locale)));
    if (options.convertsDatesToTexts || hasNoCode || (date && (day < firstDay || day > lastDay)))
        return false;
    // A time alone has 0 as its day, so six hours, or 21600 seconds, give 0.25. Negative seconds
    // count as midnight.
    cell.value = day + (time ? std::max(time->seconds, 0) / secondsPerDay : 0);
    cell.style.numberFormat = findFormat(field);
    return true;
}

std::uint16_t CellMaker::findFormat(const pages::Field& field, Sign sign)
{
    // The sign belongs to the key, since the numbers of one field may need both codes on the same
    // page.
    auto [entry, isNew] = m_formats.try_emplace({field.format.get(), field.type, field.isInText, sign});
    if (isNew) {
        entry->second = m_book.styles.addNumberFormat(
            options.keepsFormats ? getFormatCode(field, sign, options.locale) : getPlainFormatCode(field.type));
    }
    return entry->second;
}

std::uint16_t CellMaker::findFont(const pages::Font& font, Twips size)
{
    // The size belongs to the key because limitFont asks for the same font in a smaller one.
    auto [entry, isNew] = m_fonts.try_emplace({&font, size});
    if (isNew) {
        entry->second = m_book.styles.addFont({std::u16string(font.face.view()), size, font.isBold, font.isItalic,
            font.isUnderlined, font.isStruckOut, font.colour});
        // The entry may be there already, as these measures outlast the page and the number may be
        // known from an earlier one.
        if (std::shared_ptr<const plat::Font>& measure = m_measures[entry->second]; !measure)
            measure = findMeasure(font);
    }
    return entry->second;
}

void CellMaker::limitFont(xls::Cell& cell, const pages::Object& object, Twips rowHeight)
{
    const pages::Font& font = getLargestFont(object.text.paragraphs[0].lines[0]);
    // The letters take at most two thirds of the row: in one of 240, a font of 200 is reduced to
    // 160, while in one of 400 it keeps its size. The object must have a line from which to take
    // the font.
    cell.style.font = findFont(font, std::min(font.size, rowHeight * 2 / 3));
}

// A cell has the font and the alignment with which its text begins.
void CellMaker::putLook(xls::Cell& cell, const pages::Object& object)
{
    const std::vector<pages::Paragraph>& paragraphs = object.text.paragraphs;
    // There is nothing to take a look from, so the cell keeps the default one.
    if (paragraphs.empty() || paragraphs[0].lines.empty() || paragraphs[0].lines[0].runs.empty())
        return;
    const pages::Font& font = *paragraphs[0].lines[0].runs[0].font;
    cell.style.font = findFont(font, font.size);
    cell.style.alignment = toAlignment(paragraphs[0].getShownAlignment());
    cell.style.isRightToLeft = paragraphs[0].isRightToLeft;
    if (isTurned(object)) { // Its lines run up or down, and the first one lies at the left or right.
        using enum xls::Style::Alignment;
        using enum xls::Style::Vertical;
        const bool runsUp = object.rotation == 90;
        cell.style.rotation = runsUp ? xls::Style::Rotation::upwards : xls::Style::Rotation::downwards;
        // A text that runs up begins at the bottom, so right alignment puts it at the top. For one
        // that runs down it is the reverse. This reads the alignment along the line, so it must
        // precede the assignment below, which gives it its meaning across the cell.
        cell.style.vertical = cell.style.alignment == centre ? middle
            : (cell.style.alignment == right) == runsUp      ? top
                                                             : bottom;
        cell.style.alignment = runsUp ? left : right;
    }
    // The room across the lines, which for a turned text is the width. Where two lines of the font
    // fit, the text may wrap.
    const Twips room = isTurned(object) ? object.contentRect.width() : object.contentRect.height();
    const auto* text = std::get_if<std::u16string_view>(&cell.value);
    if (text && (room >= 2 * font.size || text->find(u'\n') != text->npos))
        cell.style.overflow = Overflow::wraps;
}

// A font without a measure yields 0, so texts in it count as having no width.
Twips CellMaker::measure(const xls::Cell& cell, std::u16string_view text) const
{
    const auto found = m_measures.find(cell.style.font);
    return found == m_measures.end() ? 0 : found->second->getWidth(text);
}

void CellMaker::indent(xls::Cell& cell, const pages::Object& object, Twips cellLeft, Twips cellWidth, Twips least)
{
    using xls::Style;
    const bool isAtRight = cell.style.alignment == Style::Alignment::right;
    // Figures are aligned closely enough by their cells.
    if (cell.style.alignment != Style::Alignment::left && !(isAtRight && object.shift < 0))
        return;
    const pages::Extent text = getTextExtent(object);
    // fillGaps has put this indent into the text as blanks, so it is taken off here, or it would
    // count twice. For a laid-out text, the extent covers all lines and needs no such correction.
    const Twips ofFirstLine =
        object.text.isLaidOut || object.text.isEmpty() ? 0 : getFirstLineIndent(object, object.text.paragraphs[0]);
    const Twips distance = isAtRight ? cellLeft + cellWidth - text.right : text.left - ofFirstLine - cellLeft;
    // For a wrapping cell the room is then reduced until the longest word still fits beside it, as
    // a word broken in its middle would be worse than a smaller indentation.
    Twips room = std::max(distance + usualPadding, least);
    // Others widen their column, whose texts so begin at one edge.
    if (cell.style.overflow == Overflow::wraps && !isTurned(object))
        room = std::min(
            room, cellWidth - breakIntoLines(cell, getShownText(object), object.contentRect.width()).longestWord);
    // Limited before it is narrowed to one byte. A negative room becomes 0, and the division
    // rounds down to whole steps.
    cell.style.indentation =
        static_cast<std::uint8_t>(std::clamp(room / Style::indentationStep, 0, Style::mostIndentation));
}

// Fills lines piece by piece, where blanks are pieces of their own. One that exceeds the width
// begins no line, but the next word then does. An empty text never enters the loop and keeps the
// count with which Lines begins.
CellMaker::Lines CellMaker::breakIntoLines(
    const xls::Cell& cell, std::u16string_view text, Twips width, Slashes slashes) const
{
    const std::vector<plat::CharacterBreak> characters = plat::findBreaks(text);
    // At least 1, because the length of a long word is divided by it.
    width = std::max(width, 1);
    Lines lines;
    Twips x = 0;
    auto mayBreak = [&](std::size_t next) {
        if (characters[next].whiteSpace || slashes == Slashes::asOnPage)
            return characters[next].whiteSpace || characters[next].softBreak;
        // Away from blanks, this allows a break behind a backslash but not before it, and none
        // behind a slash.
        return text[next - 1] == u'\\' || (characters[next].softBreak && text[next - 1] != u'/' && text[next] != u'\\');
    };
    for (std::size_t start = 0, next = 1; next <= text.size(); ++next) {
        if (next < text.size() && !mayBreak(next))
            continue;
        const Twips word = measure(cell, text.substr(start, next - start));
        lines.longestWord = std::max(lines.longestWord, word);
        x += word;
        if (x > width && !characters[start].whiteSpace) {
            // At a width of 1000, a word of 400 behind 700 gives 0 here and moves to a new line,
            // where x is 400. A word of 2500 on an empty line gives 2 and leaves 500 on the third.
            // The -1 keeps a word of exactly 1000 on one line.
            const std::int32_t fullLines = (word - 1) / width; // of a word that is too long for one
            lines.count += (x > word ? 1 : 0) + fullLines;
            x = word - fullLines * width;
        }
        start = next;
    }
    return lines;
}

// Programs break some web addresses behind a slash, and others anywhere. They break paths behind a backslash, and the
// page does before it.
std::int32_t CellMaker::countLines(const xls::Cell& cell, std::u16string_view text, Twips width) const
{
    const std::int32_t count = breakIntoLines(cell, text, width).count;
    if (text.find_first_of(u"/\\") == text.npos)
        return count;
    // The larger count is taken, so the row is high enough for either way of breaking.
    return std::max(count, breakIntoLines(cell, text, width, Slashes::asInPrograms).count);
}

Twips CellMaker::getCellWidth(const xls::Cell& cell, Twips textWidth)
{
    // The counterpart of the deduction in getNeededHeight. If reserve were 20, a text of 1900
    // would get 1900 / 19 + 1 = 101 more, and of these 2001 the deduction of a twentieth leaves
    // 1901, so the text still fits. The added 1 makes up for the rounding.
    return textWidth + textWidth / (reserve - 1) + 1 + besideText
        + cell.style.indentation * xls::Style::indentationStep;
}

Twips CellMaker::getNeededWidth(const xls::Cell& cell, const pages::Object& object)
{
    // A turned text asks for height instead of width. Without formats it isn't turned in its cell,
    // so it is measured like others.
    if ((isTurned(object) && options.keepsFormats) || object.text.isEmpty())
        return 0;
    if (object.field && !options.keepsFormats) {
        if (const std::u16string_view plain = getPlainText(cell, object.field->type); !plain.empty())
            return getCellWidth(cell, measure(cell, plain));
    }
    TwipSize room {object.contentRect.width(), object.contentRect.height()};
    // The frame of a turned text is measured along its lines, as the text will lie level in the
    // cell.
    if (isTurned(object))
        std::swap(room.width, room.height);
    const std::u16string_view text = getShownText(object);
    const bool wraps = cell.style.overflow == Overflow::wraps;
    Twips frame = room.width; // the page cuts or breaks what is wider
    if (!options.keepsFormats) { // The letters may be larger than on the page, and all its lines are one.
        const pages::Line& line = object.text.paragraphs[0].lines[0];
        const double growth = 1. * xls::Font().size / std::max(getLargestFont(line).size, 1);
        const Twips lineCount = wraps ? 1 : room.height / std::max(getHeight(line), 1);
        // A frame of 2000 that holds 3 lines, with a default font 1.25 times as large as the
        // page's, allows 7500. Letters that are smaller in the cell don't reduce it.
        frame = pages::limit(std::llround(frame * std::max(growth, 1.) * std::max(lineCount, 1)));
    }
    // A wrapping cell needs only the width of its longest word, since the rest can go to further
    // lines.
    const Twips widest = std::min(wraps ? breakIntoLines(cell, text, frame).longestWord : measure(cell, text), frame);
    return getCellWidth(cell, widest);
}

Twips CellMaker::getNeededHeight(const xls::Cell& cell, const pages::Object& object, Twips cellWidth)
{
    if (object.text.paragraphs.empty())
        return 0;
    // The length of a turned text runs along the height of the row, so it is limited by its frame
    // as a width would be.
    if (isTurned(object))
        return std::min(object.contentRect.height(), getCellWidth(cell, measure(cell, getShownText(object))));
    const bool wraps = cell.style.overflow == Overflow::wraps;
    // What the cell leaves for the text, after the same deductions that getCellWidth adds.
    Twips room = cellWidth - besideText - cell.style.indentation * xls::Style::indentationStep;
    room -= room / reserve;
    const Twips frame = object.contentRect.height();
    double height = 0;
    double highestLine = 0;
    double reserveForOne = 0;
    std::int32_t linesOnPage = 0; // of a plain value
    // The loop below uses m_text for its own paragraphs, so a shown text that lies there is no
    // longer valid.
    m_shownObject = nullptr;
    const pages::Text joined = wraps && comesLineByLine(object) ? joinLines(object) : pages::Text();
    for (const pages::Paragraph& paragraph : joined.isEmpty() ? object.text.paragraphs : joined.paragraphs) {
        const bool isHigh = hasHighLetters(paragraph);
        // A line that neither wraps nor has high letters takes just the height that it has on the
        // page.
        const double usualHeight = isHigh ? lineOfHighLetters : wraps ? usualLine : 0;
        std::int32_t lineCount = 0;
        double lineHeight = 0;
        double heightOnPage = 0;
        m_text.clear();
        for (const pages::Line& line : paragraph.lines) {
            // The first line counts even if it lies below the frame, so a paragraph never has a
            // height of no lines.
            if (lineCount > 0 && line.top >= frame)
                break; // its frame cuts it
            heightOnPage = std::max(heightOnPage, 1. * getHeight(line));
            lineHeight = std::max({lineHeight, heightOnPage, usualHeight * getLargestFont(line).size});
            ++lineCount;
            if (wraps)
                line.appendTo(m_text);
        }
        if (wraps) {
            // No columns are given here, so a tab that has no gap on the page goes by the width of
            // its own line.
            if (paragraph.firstLineIndent > 0 || m_text.find(u'\t') != m_text.npos)
                m_text = fillGaps(m_text, object, paragraph);
            // Never fewer lines than the page has, even if the cell is wide enough for fewer.
            lineCount = std::max(lineCount, countLines(cell, m_text, room));
        }
        if (wraps && !object.text.isLaidOut)
            linesOnPage += breakIntoLines(cell, m_text, object.contentRect.width()).count;
        // Not all lines of a long text are that high.
        const double usualPart = !isHigh                      ? 1
            : std::ranges::any_of(m_text, pages::isEastAsian) ? mostEastAsianLines
                                                              : mostHighLines;
        // Most lines get the usual height, and the largest surplus is added once for the whole
        // text. With a line height of 300, 240 on the page and a part of 0.8, five lines take 5 *
        // 240 + 60 = 1260 instead of 1500.
        const double usualLineHeight = std::max(heightOnPage, lineHeight * usualPart);
        height += usualLineHeight * lineCount;
        reserveForOne = std::max(reserveForOne, lineHeight - usualLineHeight);
        highestLine = std::max(highestLine, lineHeight);
    }
    height += reserveForOne;
    if (wraps && !object.text.isLaidOut && joined.isEmpty()) {
        // A last line that the frame shows nearly whole counts too: a frame of 700 with lines of
        // 240 holds 2.92 of them, which partOfLine may lift to 3.
        const double linesInFrame = std::floor(frame / (1. * getHeight(object.text.paragraphs[0])) + partOfLine);
        if (linesOnPage > linesInFrame) // its frame cuts it
            height = std::min(height, highestLine * std::max(linesInFrame, 1.));
    }
    const Twips aboveAndBelow = wraps ? aroundLines : aroundLine;
    // The limit of 1e9 comes before the conversion, as a double beyond the range of the integer
    // has no defined result. A height of 0 stays without padding, so it still means that there is
    // no content to measure.
    return height < 1 ? 0 : pages::limit(static_cast<std::int64_t>(std::min(height, 1e9))) + aboveAndBelow;
}

// Uses a cell with the default style, so the default font must have its measure, as the
// constructor provides when formats aren't kept. The text is split at its breaks first, and an
// empty one counts as one paragraph.
std::int32_t CellMaker::countPlainLines(std::u16string_view text, Twips cellWidth)
{
    const xls::Cell cell;
    const Twips room = cellWidth - besideText - cellWidth / reserve;
    std::int32_t count = 0;
    for (std::size_t begin = 0; begin <= text.size();) {
        const std::u16string_view paragraph = text.substr(begin, text.find(u'\n', begin) - begin);
        count += countLines(cell, paragraph, room);
        begin += paragraph.size() + 1;
    }
    return count;
}

// The cells behind a picture are larger than it is, so it has its background itself.
static pages::PictureFile fillClearParts(plat::Bitmap bitmap, pages::Colour background)
{
    // The bitmap is a copy, so the page's picture keeps its clear parts.
    constexpr std::uint32_t full = 255;
    for (std::uint32_t& pixel : bitmap.pixels) {
        const std::uint32_t opacity = pixel >> 24;
        std::uint32_t filled = 0;
        for (const int shift : {0, 8, 16}) { // blue, green and red, which is the lowest byte of the background
            const std::uint32_t behind = background >> (16 - shift) & full;
            // Mixes each colour by its opacity, and half of 255 is added to round. Black with an
            // opacity of 128 before a full background gives (0 + 255 * 127 + 127) / 255 = 127.
            filled |= ((pixel >> shift & full) * opacity + behind * (full - opacity) + full / 2) / full << shift;
        }
        pixel = filled;
    }
    // The highest byte of each pixel is 0 now, which would mean wholly clear if it still counted
    // as opacity.
    bitmap.hasOpacity = false;
    bitmap.pixelsChanged();
    return {pages::PictureFile::Format::png, plat::encodePng(bitmap)};
}

std::optional<std::size_t> CellMaker::addPicture(
    const pages::Object& object, std::span<const pages::Object* const> texts)
{
    if (!object.picture)
        return {};
    using Format = xls::Pictures::Format;
    auto add = [&](const pages::PictureFile& file) {
        return m_book.pictures.add(
            file.format == pages::PictureFile::Format::png ? Format::png : Format::jpeg, file.bytes);
    };
    // A picture with texts drawn into it isn't kept for reuse, as the next one may have others. If
    // the drawing yields nothing, the picture is added without them.
    if (!texts.empty()) {
        if (const pages::PictureFile file = drawWithTexts(object, texts); !file.bytes.empty())
            return add(file);
    }
    const pages::Colour background = object.border.background;
    // The background belongs to the key, because it becomes a part of the picture where that is
    // clear. A picture that can't be made keeps its empty entry, so it isn't tried again on this
    // page.
    auto [entry, isNew] = m_pictures.try_emplace({object.picture.get(), background});
    if (!isNew)
        return entry->second;
    // Without a background there is nothing to fill in, so the picture needn't be decoded here.
    const auto bitmap = background == pages::noColour ? nullptr : object.picture->getBitmap();
    const pages::PictureFile file =
        bitmap && bitmap->hasOpacity ? fillClearParts(*bitmap, background) : pages::makePictureFile(*object.picture);
    if (!file.bytes.empty())
        entry->second = add(file);
    return entry->second;
}

// Only a single line has a choice of thickness by its width; the other kinds have one form each.
// No line, like an unknown style, gives an empty edge.
xls::Edge toEdge(VXLineStyle style, const pages::Border& border)
{
    using enum xls::Edge::Line;
    switch (style) {
    case vxLSSingleLine:
        return {border.lineWidth <= widestThinLine     ? thin
                : border.lineWidth <= widestMediumLine ? medium
                                                       : thick,
            border.colour};
    case vxLSDoubleLine:
        return {doubled, border.colour};
    case vxLSDashLine:
        return {dashed, border.colour};
    case vxLSDotLine:
        return {dotted, border.colour};
    case vxLSNoLine:
        break;
    }
    return {};
}

void shrinkIfHemmedIn(
    xls::Style& style, const std::vector<bool>& isTaken, std::size_t firstColumn, std::size_t lastColumn)
{
    using enum xls::Style::Alignment;
    const bool isFollowed = lastColumn + 1 < isTaken.size() && isTaken[lastColumn + 1];
    const bool isPreceded = firstColumn > 0 && isTaken[firstColumn - 1];
    // A text spills away from the edge at which it is aligned, and a centred one to both sides.
    // Only a taken neighbour on such a side would cut it, and then it shrinks instead. Cells that
    // wrap are left alone.
    const bool isCut = (isFollowed && style.alignment != right)
        || (isPreceded && (style.alignment == right || style.alignment == centre));
    if (style.overflow == Overflow::spills && isCut)
        style.overflow = Overflow::shrinks;
}

// Returns the first and last column over which the text may extend, both included. A left-aligned
// text in column 2 with columns 3 and 4 empty and of its colour, and a value in 5, gets 2 to 4. A
// right-aligned one extends to the left, and a centred one only to the right.
std::pair<std::size_t, std::size_t> findRoomOnColour(std::span<const xls::Cell> cells, std::size_t column)
{
    const xls::Style& style = cells[column].style;
    auto isFree = [&](std::size_t other) {
        return other < cells.size() && std::holds_alternative<std::monostate>(cells[other].value)
            && cells[other].style.background == style.background;
    };
    std::size_t first = column, last = column;
    // The test for 0 must come first, as the column before it doesn't exist.
    while (style.alignment == xls::Style::Alignment::right ? first > 0 && isFree(first - 1) : isFree(last + 1))
        style.alignment == xls::Style::Alignment::right ? --first : ++last;
    return {first, last};
}

// A text wider than its frame is cut on the page, so its cell should cut it rather than shrink it.
// That works only if the cell is merged or has something to stop it at either side. It looks at
// the values beside the range, so these cells must be filled before.
void CellMaker::cutAsOnPage(std::span<xls::Row> rows, const xls::Range& range, const pages::Object& object) const
{
    using enum xls::Style::Alignment;
    const std::span<xls::Cell> cells = rows[range.firstRow].cells;
    xls::Cell& cell = cells[range.firstColumn];
    const auto* text = std::get_if<std::u16string_view>(&cell.value);
    const Twips frame = object.contentRect.width();
    // A slight excess doesn't count, since widths here may differ a little from those of the page.
    if (!text || cell.style.overflow != Overflow::shrinks || isTurned(object)
        || measure(cell, *text) <= frame + frame / reserve)
        return;
    auto hasValue = [&](std::size_t column) {
        return column < cells.size() && !std::holds_alternative<std::monostate>(cells[column].value);
    };
    const bool isMerged = range.lastRow > range.firstRow || range.lastColumn > range.firstColumn;
    // For column 0, the number before it wraps around to a huge one, which hasValue rejects as
    // outside the row.
    const bool endsAtLeft = cell.style.alignment == left || hasValue(range.firstColumn - 1);
    const bool endsAtRight = cell.style.alignment == right || hasValue(range.lastColumn + 1);
    if (isMerged || (endsAtLeft && endsAtRight))
        cell.style.overflow = Overflow::spills; // which merged cells never do
}

// The background goes to each cell of the range, but lines only to those at its border. What the
// object lacks, a line or a background, leaves the cell as it was, so earlier painting shows
// through. Each row must already have cells up to the last column.
void paint(std::span<xls::Row> rows, const xls::Range& range, const pages::Border& border)
{
    auto draw = [&](bool isAtEdge, xls::Edge& edge, VXLineStyle style) {
        if (isAtEdge && style != vxLSNoLine)
            edge = toEdge(style, border);
    };
    for (std::size_t row = range.firstRow; row <= range.lastRow; ++row) {
        for (std::size_t column = range.firstColumn; column <= range.lastColumn; ++column) {
            xls::Style& style = rows[row].cells[column].style;
            if (border.background != pages::noColour)
                style.background = border.background;
            draw(column == range.firstColumn, style.left, border.left);
            draw(column == range.lastColumn, style.right, border.right);
            draw(row == range.firstRow, style.top, border.top);
            draw(row == range.lastRow, style.bottom, border.bottom);
        }
    }
}

} // namespace worksheet
