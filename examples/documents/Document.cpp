/*
 * Lays out reports in one language on common stationery. A design calls start first, which sets
 * the page width that at measures against, and then adds tables, sections and fields. Texts pass
 * through say, which looks up a key in the shared word table, and positions through at, which
 * mirrors them for Arabic. Letterhead and number fields land in the section that was started last,
 * so the order of calls decides where they print.
 */
#include "Document.h"

// Keeps a reference to words, which must outlive the document. The last initialiser already calls
// say, so m_words has to stay declared before m_isMirrored.
Document::Document(const Engine& theEngine, const std::string& database, const Words& words)
    : Designer(theEngine, theEngine.newReport())
    , engine(theEngine)
    , m_database(database)
    , m_words(words)
    , m_isMirrored(say(u"locale").starts_with(u"ar"))
{
}

Document::Document(const Document& outer, ISubreportObject& subreport)
    : Designer(outer.engine, outer.engine.get(subreport, &ISubreportObject::OpenSubreport))
    , engine(outer.engine)
    , m_database(outer.m_database)
    , m_words(outer.m_words)
    , m_isMirrored(outer.m_isMirrored)
{
}

// The returned view points into the word table and is valid as long as the table is.
std::u16string_view Document::say(std::u16string_view word) const
{
    const auto found = m_words.find(word);
    if (found == m_words.end())
        throw std::runtime_error("words.txt lacks " + plat::toUtf8(word));
    return found->second;
}

Column Document::at(double left, double width, VXAlignment alignment) const
{
    if (m_isMirrored) {
        // With a width of 495, a box at 0 that is 44 wide moves to 451.
        left = m_width - left - width;
        alignment = alignment == vxLeftAlign ? vxRightAlign : alignment; // figures stay below each other
    }
    return {points(left), points(width), alignment};
}

void Document::start(std::u16string_view title, VXPaperOrientation orientation)
{
    startDocument(engine, *this, say(title));
    engine.check(getReport().put_ReportAuthor(say(u"firm")));
    engine.check(getReport().put_PaperOrientation(orientation));
    // at and the rules use this width, so columns must be made after start.
    if (orientation == vxLandscape)
        m_width = 741;
}

void Document::addTables(std::initializer_list<std::u16string_view> tables)
{
    for (const std::u16string_view table : tables)
        addTable(m_database, table);
}

void Document::addLetterhead()
{
    style = {};
    addPicture(REPORTS_FOLDER "/logo.png", at(0, 44), points(44));
    style = {.size = 15, .bold = true, .colour = navy, .top = points(14)};
    addText(say(u"firm"), at(56, 240));
    style = {.size = 8, .colour = grey};
    addText(say(u"place"), at(m_width - 180, 180, vxRightAlign));
    addLine(points(50), 0, points(m_width), points(1.5), navy);
}

void Document::addFooter()
{
    startSection(u"PF", points(48), {.size = 7.5, .colour = grey, .top = points(14)});
    addLine(points(9), 0, points(m_width), points(0.5), rule);
    addText(say(u"register"), at(0, 150));
    addText(say(u"bank"), at(155, 150));
    addText(say(u"contact"), at(310, 110));
    addSpecialField(vxSVTPageNofM, at(m_width - 75, 75, vxRightAlign));
}

void Document::addHeadings(std::u16string_view area, std::initializer_list<Heading> headings)
{
    // Appends the section without headings, because their keys must first go through say.
    appendHeadings(engine, *this, area, {});
    for (const auto& [word, column] : headings)
        addText(say(word), column);
}

Ref<IFieldObject> Document::format(Ref<IFieldObject> number, std::int16_t decimals) const
{
    engine.check(number->put_DecimalPlaces(decimals));
    // The rounding constants go down by one for each decimal place, so 2 decimals pick the
    // constant two below vxRoundToUnit, which rounds to hundredths.
    engine.check(number->put_RoundingType(static_cast<VXRoundingType>(vxRoundToUnit - decimals)));
    return number;
}

Ref<IFieldObject> Document::addNumber(std::u16string_view field, Column column, std::int16_t decimals)
{
    return format(addField(field, column), decimals);
}

Ref<IFieldObject> Document::addMoney(std::u16string_view field, Column column)
{
    return format(addField(field, column), getDecimalsOfMoney());
}

Ref<IFieldObject> Document::addTotal(std::u16string_view field, Column column)
{
    return format(addSum(field, column), getDecimalsOfMoney());
}
