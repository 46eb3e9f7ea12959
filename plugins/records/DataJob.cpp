/*
 * Puts the areas of each record in order and collects their text in a buffer. exportAreas() calls
 * exportLevel() of the derived class from the outer headers to the details, then the footers from
 * the inside out, and last lets a full buffer be written. The functions at the end append or
 * adjust UTF-8 text.
 */
#include "plugins/records/DataJob.h"

#include "platform/files/Text.h"
#include "platform/locale/SymbolFonts.h"

void DataJob::exportAreas(const QPFPositionRecord& position, std::uint16_t groupCount, bool isFirst)
{
    // Levels from collapsedLevel on are hidden. With 3 groups and collapsedLevel 3, innermost is
    // 2; groupsStarting 2 then gives the headers 1 and 2, and groupsEnding 1 the footer 2.
    const int innermost = std::min<int>(groupCount, position.collapsedLevel - 1);
    if (isFirst)
        exportLevel(0, Side::header);
    if (!position.isEmpty) {
        for (int level = innermost - position.groupsStarting + 1; level <= innermost; ++level)
            exportLevel(static_cast<std::uint16_t>(level), Side::header);
        if (position.collapsedLevel == QPFPositionRecord::none)
            exportLevel(groupCount + 1, Side::header);
        for (int level = innermost; level > innermost - position.groupsEnding; --level)
            exportLevel(static_cast<std::uint16_t>(level), Side::footer);
    }
    if (position.isLast)
        exportLevel(0, Side::footer);
    flushIfFull();
}

void DataJob::showSigns(std::string& text, std::size_t start, const QPFFontRecord* designed) const
{
    if (!designed || text.size() == start)
        return;
    // Only a face set by a formula can differ between records, so the engine is asked just for
    // that.
    const QPFFontRecord& font = designed->faceFormula ? getCurrent(&QPFEngineCallbacks::getFont, designed) : *designed;
    if (const plat::SymbolFont* signs = plat::SymbolFont::find(font.font.face)) {
        const std::u16string letters = plat::fromUtf8(std::string_view(text).substr(start));
        text.resize(start);
        appendUtf8(text, signs->translate(letters));
    }
}

void DataJob::flushIfFull()
{
    constexpr std::size_t enough = 60'000;
    // While the last output may be taken back, the buffer grows past the limit instead.
    if (out.size() >= enough && !mayTakeBack)
        flush();
}

void DataJob::flush()
{
    write(std::as_bytes(std::span(out)));
    out.clear();
}

void appendFormatted(std::string& out, const QPFFormattedValueRecord& value)
{
    for (const char16_t* text : {value.fixedLeading.shown, value.floatingLeading.shown, value.mainText,
             value.floatingTrailing.shown, value.fixedTrailing.shown}) {
        if (text)
            appendUtf8(out, text);
    }
}

void unifyLineBreaks(std::string& text)
{
    for (const char other : {'\v', '\f'}) {
        for (std::size_t found = text.find(other); found != text.npos; found = text.find(other, found))
            text[found] = '\n';
    }
}

void appendQuoted(std::string& out, std::string_view text, std::string_view quote)
{
    out += quote;
    // Each round copies up to and including a quote and adds another: a"b becomes "a""b".
    for (std::size_t found; (found = text.find(quote)) != text.npos; text.remove_prefix(found + quote.size()))
        (out += text.substr(0, found + quote.size())) += quote;
    (out += text) += quote;
}
