/*
 * Answers questions about pages that have been read: the plain text of an object, the font to
 * measure it with, a walk over the objects and a readable dump. Objects can hold a subreport,
 * which is again a Content, or a grid whose cells hold further objects, so the walk and the dump
 * both descend into them. Nothing here changes a page, and the dump visits sections before
 * drawings.
 */
#include "plugins/pagereader/Page.h"

#include "platform/drawing/Font.h"

namespace pages {

std::shared_ptr<plat::Font> findMeasure(const Font& font, std::int32_t unitsPerInch)
{
    constexpr std::int32_t usualWeight = 400, boldWeight = 700;
    // The size is in twips: 240 at 96 units per inch gives 240 * 96 / 1440 = 16, passed as -16.
    return plat::findFont({.height = -plat::mulDiv(font.size, unitsPerInch, twipsPerInch),
        .weight = font.isBold ? boldWeight : usualWeight,
        .italic = font.isItalic,
        .face = std::u16string(font.face.view())});
}

void Line::appendTo(std::u16string& text) const
{
    for (const Run& run : runs)
        text += run.text.view();
}

bool Text::isEmpty() const
{
    auto hasText = [](const Line& line) {
        return std::ranges::any_of(line.runs, [](const Run& run) { return !run.text.isEmpty(); });
    };
    // Two paragraphs count as text even if both are blank, since getText() puts a line break
    // between them.
    return paragraphs.size() < 2 && (paragraphs.empty() || std::ranges::none_of(paragraphs.front().lines, hasText));
}

KTString Text::getText() const
{
    std::u16string buffer;
    return getText(buffer);
}

std::u16string_view Text::getText(std::u16string& buffer) const
{
    // A text of one run, the simple case, is returned without a copy. The view then points into
    // this object, and otherwise into the buffer, so it is valid only while both are left
    // unchanged. The buffer isn't cleared in the simple case and must not be read in place of the
    // result.
    if (paragraphs.size() == 1 && paragraphs[0].lines.size() == 1 && paragraphs[0].lines[0].runs.size() == 1)
        return paragraphs[0].lines[0].runs[0].text;
    buffer.clear();
    for (const Paragraph& paragraph : paragraphs) {
        // Only paragraphs are separated. The lines of one paragraph are joined as they are,
        // because their breaks come from the layout.
        if (&paragraph != &paragraphs.front())
            buffer += u'\n';
        for (const Line& line : paragraph.lines)
            line.appendTo(buffer);
    }
    return buffer;
}

std::vector<Drawing> Content::getLinesOverUnderlay() const
{
    auto hidesLines = [](const Section& section) { return section.underlays && !section.objects.empty(); };
    if (std::ranges::none_of(sections, hidesLines))
        return {};
    // These copies are meant to be drawn once more above the objects of an underlaying section.
    // Without their background and shadow they show the lines again but don't cover those objects.
    std::vector<Drawing> lines = drawings;
    for (Drawing& line : lines) {
        line.border.background = noColour;
        line.border.hasDropShadow = false;
    }
    return lines;
}

static std::span<const Grid::Cell> getGridCells(const Object& object)
{
    return object.grid ? object.grid->cells : std::span<const Grid::Cell>();
}

void Content::forEachObject(const std::function<void(const Object&, const Section&)>& visit) const
{
    for (const Section& section : sections) {
        for (const Object& object : section.objects) {
            // An object comes before what it contains. The objects in a grid's cells are reported
            // with the section of the grid, while those of a subreport come with the subreport's
            // own sections.
            visit(object, section);
            if (object.subreport)
                object.subreport->forEachObject(visit);
            for (const Grid::Cell& cell : getGridCells(object)) {
                for (const Object& inner : cell.objects)
                    visit(inner, section);
            }
        }
    }
}

// --- Dump

static void startLine(KTString& out, std::size_t depth, std::u16string_view name, const TwipRect& rect)
{
    using std::to_string;
    // With a depth of 2 a line begins with four spaces, as in Field at 100,200 size 500x240. The
    // line isn't ended here, so that callers can add to it.
    out += std::u16string(depth * 2, u' ');
    out += name;
    out += KTString::fromUtf8(" at " + to_string(rect.left) + "," + to_string(rect.top) + " size "
        + to_string(rect.width()) + "x" + to_string(rect.height()));
}

static void dumpText(KTString& out, const Text& text)
{
    for (const Paragraph& paragraph : text.paragraphs) {
        if (!text.isLaidOut && (paragraph.alignment == vxRightAlign || paragraph.alignment == vxHorCenterAlign))
            out += paragraph.alignment == vxRightAlign ? u" right" : u" centred";
        for (const Line& line : paragraph.lines) {
            std::u16string characters;
            line.appendTo(characters);
            KTString shown = std::move(characters);
            // No-break spaces become plain ones before the trimming, so that at the end of a laid
            // out line they are dropped like other spaces.
            shown.replace(u"\u00A0", u" ");
            if (text.isLaidOut)
                shown.trimRight();
            out += u" \"" + shown + u"\"";
        }
    }
}

// Declared ahead because dumpObject() and dumpContent() call each other for subreports.
static void dumpContent(KTString& out, const Content&, std::size_t depth);

static void dumpObject(KTString& out, const Object& object, std::size_t depth)
{
    // The names are indexed by Object::Kind and must stay in its order, with a new one for each
    // kind that is added.
    static constexpr const char16_t* kindNames[] = {
        u"Field", u"Text", u"Picture", u"Subreport", u"Caption", u"Placeholder", u"Grid"};
    startLine(out, depth, kindNames[static_cast<std::size_t>(object.kind)], object.rect);
    dumpText(out, object.text);
    out += object.isVisible ? u"\n" : u" hidden\n";
    if (object.subreport)
        dumpContent(out, *object.subreport, depth + 1);
    for (const Grid::Cell& cell : getGridCells(object)) {
        for (const Object& inner : cell.objects)
            dumpObject(out, inner, depth + 1);
    }
}

static void dumpContent(KTString& out, const Content& content, std::size_t depth)
{
    for (const Section& section : content.sections) {
        startLine(out, depth, u"Section", section.rect);
        out += u'\n';
        for (const Object& object : section.objects)
            dumpObject(out, object, depth + 1);
    }
    for (const Drawing& drawing : content.drawings) {
        startLine(out, depth, drawing.kind == Drawing::Kind::box ? u"Box" : u"Line", drawing.rect);
        out += u'\n';
    }
}

KTString Page::dump() const
{
    KTString out = KTString::fromUtf8("page " + std::to_string(number) + "\n");
    dumpContent(out, *this, 1);
    return out;
}

} // namespace pages
