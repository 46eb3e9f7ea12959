/*
 * Reads one text line of an old report and places its contents in a section. A line record gives
 * the number of leading text runs and of fields or texts, whose own records follow in that order.
 * Each font that is read widens the ascent and descent kept in the Line, and each border its
 * border thickness. At the end the objects are hung on a new guideline at the baseline, which is
 * either stored or worked out from those metrics, so the reading must come before the placing.
 */
#include "ktlib/drawing/FontManager.h"
#include "ktlib/drawing/LogicalFont.h"
#include "older/tagged/RDOldFormatConverter.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/sections/RDRulerDefinition.h"

void RDOldFormatConverter::Line::fitFont(const LogicalFont& font)
{
    // Both values only grow, so the line fits its tallest font in each direction. Line spacing
    // counts below the baseline: descents of 40 and 60 with spacings of 10 and 5 give 65.
    ascent = std::max(ascent, font.getAscent());
    descent = std::max(descent, font.getDescent() + font.getLineSpacing());
}

bool RDOldFormatConverter::Line::canGrow() const
{
    // One growing object is enough. A field counts when it is of a text type and wraps its words;
    // an object without a field counts by its own flag.
    return std::ranges::any_of(objects, [](const RDReportObject* object) {
        const RDFieldDefinition* field = object->getFieldDefinition();
        return field ? isTextType(field->getValueType()) && object->getFieldFormat()->string->wordWrap == RDWordWrap::on
                     : object->getObjectFormat()->canGrow;
    });
}

KTResult<RDFontColour> RDOldFormatConverter::readFontColour()
{
    constexpr std::size_t faceSize = 32;
    constexpr std::uint16_t variablePitch = 2;
    constexpr Twips twipsPerPoint = 20;
    // The 43 bytes are the face (32), family, pitch, two skipped bytes and size (2 each), style
    // (1) and weight (2). The reads below must keep this order, since each moves the position on.
    RDOldRecord record = TRY(m_records.read(RDOldTag::font, {43}));
    const KTString face = record.text(faceSize);
    const std::uint16_t family = record.word();
    const std::uint16_t pitch = record.word();
    // The stored size is in points, so 12 becomes 240 twips.
    const Twips size = record.skip(2).word() * twipsPerPoint;
    // The old bits are italic, underline and strike-out. They lack today's lowest one, since the weight follows them.
    const std::uint32_t style = (std::uint32_t {record.next<std::uint8_t>()} << 1) & KTFontDesc::styles;
    LogicalFont* font = m_definition.getFontManager().findFont(
        face, family, pitch > variablePitch ? 0 : pitch, size, style, record.word());

    std::uint32_t colour = 0;
    // The colour is a record of its own that may be absent, and then the colour stays 0.
    if (m_records.isNext(RDOldTag::textColour))
        colour = TRY(m_records.readAny()).next<std::uint32_t>();
    return RDFontColour(font, colour);
}

// --- The text that a line begins with

KTResult<KTString> RDOldFormatConverter::readRunText()
{
    // A tab is one record, but a text run is two: the first holds the length, the second the text.
    // The second is consumed even if it has another tag, and the run is then empty.
    RDOldRecord run = TRY(m_records.readAny());
    if (run.tag == RDOldTag::tabRun)
        return KTString(u"\t");
    if (run.tag != RDOldTag::textRun || run.size() < 2)
        return refuseOldRecord();
    RDOldRecord text = TRY(m_records.readAny());
    return text.tag == RDOldTag::runText ? text.text(run.word()) : KTString();
}

// Leaves the metrics of the runs in the line, also when their text is dropped.
KTCode RDOldFormatConverter::readLeadingText(std::uint16_t runCount, Line& line)
{
    // The object is filled before it is known whether the line needs it. Until addObject takes it
    // over, leaving this method simply frees it.
    auto object = std::make_unique<RDTextObject>(&line.section);
    RDParagraph& paragraph = object->getContent().insertParagraph(std::make_unique<RDParagraph>());
    std::int64_t width = 0;
    Twips leading = 0;
    bool isBlank = true;
    for (std::uint16_t i = 0; i < runCount; ++i) {
        const KTString text = TRY(readRunText());
        const RDFontColour fontColour = TRY(readFontColour());
        const LogicalFont& font = *fontColour.getFont();
        line.fitFont(font);
        leading = std::max(leading, font.getLineSpacing());
        // The sum is 64 bits wide, since up to 65535 runs add to it, and is narrowed by toTwips at
        // the end.
        width += text == u"\t" ? RDParagraphFormat::defaultTabWidth : font.getWidth(text);
        isBlank = isBlank && text.view().find_first_not_of(u" \t\r\n\v\f") == std::u16string_view::npos;
        auto element = std::make_unique<RDTextElement>(text, fontColour);
        element->finishLoading(nullptr);
        paragraph.addElement(std::move(element));
    }
    // A single run or nothing but white space makes no object, yet the line keeps the metrics for
    // readTextLine.
    if (runCount < 2 || isBlank)
        return success;
    object->setPosition({0, line.top});
    // The descent already includes line spacing, so the largest spacing is taken off again. With
    // an ascent of 200, a descent of 40 and a spacing of 10, the height is 200 - 10 + 50 = 240.
    object->setSize({toTwips(width), line.ascent - leading + line.descent});
    line.objects.push_back(&line.section.addObject(std::move(object)));
    return success;
}

// --- Its fields and texts

static KTString joinOldLines(std::u16string_view text)
{
    KTString joined;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Skips the first half of a line break of two characters, so that "a\r\nb" becomes "a b"
        // with a single space.
        if (text.substr(i, 2) == u"\r\n" || text.substr(i, 2) == u"\n\r")
            ++i;
        joined += text[i] == u'\t' || text[i] == u'\r' || text[i] == u'\n' ? u' ' : text[i];
    }
    return joined;
}

KTResult<RDReportObject*> RDOldFormatConverter::readTextObject(Line& line)
{
    // The records come in a fixed order: format, an optional border, font with an optional colour,
    // and the field reference.
    RDOldFormat format = TRY(RDOldFormat::read(m_records, m_header.version));
    RDAdornmentType border;
    if (m_records.isNext(RDOldTag::border))
        border.change() = TRY(readOldBorder(m_records, m_header.version));
    // The stored box includes its side borders, the new one doesn't. With side lines of 20 and no
    // shadow, a left of 100 and a width of 1000 become 120 and 960.
    format.left += getOldLineWidth(border->leftLineStyle);
    format.width -= getOldLineWidth(border->leftLineStyle) + getOldLineWidth(border->rightLineStyle)
        + (border->hasDropShadow ? RDAdornmentTypeInstance::shadowWidth : 0);
    line.topBorder = std::max(line.topBorder, getOldLineWidth(border->topLineStyle));
    line.bottomBorder = std::max(line.bottomBorder, getOldLineWidth(border->bottomLineStyle));
    line.hasDropShadow = line.hasDropShadow || border->hasDropShadow;

    const RDFontColour fontColour = TRY(readFontColour());
    LogicalFont& font = *fontColour.getFont();
    line.fitFont(font);
    const Reference reference = TRY(readFieldReference());
    auto place = [&]<typename T>(std::unique_ptr<T> object) -> T& {
        // The top is provisional, as placeAtBaseline attaches the object to the guideline later.
        // Borders wider than the box would make the width negative, hence the lower bound of 0.
        object->setPosition({std::max(format.left, 0), line.top});
        object->setSize({std::max(format.width, 0), font.getHeight()});
        object->setAdornment(border);
        return static_cast<T&>(line.section.addObject(std::move(object)));
    };

    const auto growth =
        line.use == Line::Use::inSection ? RDOldFormat::Growth::allowed : RDOldFormat::Growth::forbidden;
    if (reference.field) {
        auto& object =
            place(std::make_unique<RDFieldObject>(line.section, *reference.field, &font, fontColour.getColour()));
        TRY(format.applyTo(object, growth));
        return &object;
    }
    auto& object = place(std::make_unique<RDTextObject>(line.section, joinOldLines(reference.text), fontColour));
    format.applyTo(object, growth);
    return &object;
}

KTCode RDOldFormatConverter::readLineObjects(std::uint16_t count, Line& line)
{
    for (; count > 0; --count)
        line.objects.push_back(TRY(readTextObject(line)));
    return success;
}

// --- The whole line

void RDOldFormatConverter::placeAtBaseline(Line& line, Twips baseline)
{
    // Adding in 64 bits keeps a large top and baseline from overflowing before toTwips narrows the
    // sum.
    RDGuideline& guideline = line.section.getOrCreateRuler().newGuideline(toTwips(std::int64_t {line.top} + baseline));
    for (RDReportObject* object : line.objects) {
        guideline.attachObject(*object, false);
        // An object whose border reaches above the section is moved down by the overhang: at y =
        // 10 with a border top of -30 it goes to 40.
        if (const Twips top = object->getRectWithBorder().top; top < 0)
            object->setTop(object->getPosition().y - top);
    }
}

// The line gets the height that its fonts and borders need.
void RDOldFormatConverter::placeByMetrics(Line& line)
{
    Twips baseline = line.topBorder + line.ascent;
    Twips height = line.ascent + line.descent;
    for (const RDReportObject* object : line.objects) {
        baseline = std::max(baseline, object->getBaselineOrHeight());
        height = std::max(height, object->getHeight());
    }
    if (!line.objects.empty())
        placeAtBaseline(line, baseline);
    line.height =
        height + line.topBorder + line.bottomBorder + (line.hasDropShadow ? RDAdornmentTypeInstance::shadowWidth : 0);
}

KTCode RDOldFormatConverter::readTextLine(Line& line)
{
    // The short form has just the two counts. Its height then reads as 0, which leads to the
    // placing by fonts below.
    RDOldRecord record = TRY(m_records.read(RDOldTag::textLine, {4, 8}));
    TRY(readLeadingText(record.word(), line));
    const Twips textBaseline = line.ascent;
    const Twips textHeight = line.ascent + line.descent;
    // Text that made no object must not influence the fields after it, so its metrics are set
    // aside above and cleared here.
    if (line.objects.empty())
        line.ascent = line.descent = 0;
    TRY(readLineObjects(record.word(), line));

    line.height = record.signedWord();
    if (line.height > 0) {
        placeAtBaseline(line, record.word());
    } else if (line.ascent == 0 && line.descent == 0) {
        // No font has counted, so the dropped text gives the height. A blank run with an ascent of
        // 180 and a descent of 60 leaves an empty line of 240.
        line.height = textHeight;
        placeAtBaseline(line, textBaseline);
    } else {
        placeByMetrics(line);
    }
    return success;
}
