/*
 * Fills a PageObjectRecord from a formatted object and writes it with the record type that suits
 * its kind. The free functions at the end each set up an ObjectWriter, which first describes what
 * objects have in common and then branches by kind into fields, texts, pictures, charts and maps,
 * or subreports. Laid out text that one record can't hold is written as an opening record, its
 * lines and an end mark. The steps share one record, so members must be set before storeRecord
 * passes it on. When the archive collects sections, storeFormattedObject keeps the record and its
 * type there instead of having it written.
 */
#include "print/format/encapsulation/PFObjectWriter.h"

#include "ktlib/base/KTNumber.h"
#include "print/format/objects/PFFormattedAnalysisObject.h"
#include "print/format/objects/PFFormattedFieldObject.h"
#include "print/format/objects/PFFormattedGraphicObject.h"
#include "print/format/objects/PFFormattedSubReportObject.h"
#include "print/format/objects/PFFormattedTextObject.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"
#include "reportdef/reportobj/RDTextObject.h"

namespace {

using Kind = PFReportObjectInfo::Kind;
using Record = PageObjectRecord;
using Properties = PFEncapsulationProperties;

constexpr std::uint8_t flagIf(bool condition, std::uint8_t flag) { return condition ? flag : 0; }

// Larger numbers stay at 65535. Without the limit, 70000 would wrap round to 4464.
std::uint16_t toLineNumber(std::int32_t number) { return static_cast<std::uint16_t>(std::min(number, UINT16_MAX)); }

// The type is cast as it is, so RDValueType and PageValueType must agree in their numbers. A type
// that no branch handles gives a value with nothing but its type.
PageValue toPageValue(RDValueType type, const void* bytes)
{
    PageValue value {.type = static_cast<PageValueType>(type)};
    if (type == RDValueType::string) {
        value.text = textOfValue(bytes);
    } else if (isNumericType(type)) {
        value.number = HundredthsToNumber(valueToDouble(type, bytes));
    } else if (type == RDValueType::boolean) {
        value.number = readValue<std::int16_t>(bytes);
    } else if (isDateOrTimeType(type)) {
        // A dateTime consists of two 32-bit integers: the first goes into number, the second into
        // seconds. Other date and time types have just the first.
        value.number = readValue<std::int32_t>(bytes);
        if (type == RDValueType::dateTime)
            value.seconds = readValue<std::array<std::int32_t, 2>>(bytes)[1];
    }
    return value;
}

// Serves one object and one record. It keeps references to both and to the object's look, so they
// must live until the call is done.
class ObjectWriter {
public:
    // Fills a new record. It is written into the archive, or left where it is if its type is wanted instead.
    ObjectWriter(PFEncapsulationArchive& archive, PFEncapsulationArchive::Report& report,
        const PFFormattedReportObject& object, Record& record, PageRecordType* type = nullptr)
        : m_archive(archive)
        , m_report(report)
        , m_object(object)
        , m_look(object.getLook())
        , m_record(record)
        , m_type(type)
    {
    }

    KTCode store(std::int16_t embeddedPageIndex);
    KTCode storeInGrid(PageGridPlace);
    void describeCommonMembers();

private:
    // Picks between the two forms of a record type, by whether storeInGrid was the entry.
    PageRecordType chooseType(PageRecordType plain, PageRecordType inGrid) const { return m_isInGrid ? inGrid : plain; }
    KTCode storeRecord(PageRecordType);
    void describeHeader();
    void describeLinks();
    bool takeRawValue(const PFFormattedFieldObject&);
    void describeFieldPart(const PFFormattedFieldObject&);
    KTCode storeOtherField(const PFFormattedOtherFieldObject&);
    void describeNumber(const PFValueParts&);
    KTCode storeStringField(const PFFormattedStringFieldObject&);
    bool fitsPlainRecord(const PFFormattedStringFieldObject&) const;
    KTCode storeText(const PFFormattedTextObject&);
    KTCode storeWithLines(const PFFormattedLinesObject&, std::int32_t firstNumber);
    KTCode storeLines(const PFFormattedLinesObject&, RDScriptTextLayout::Records);
    KTCode storePicture(const PFFormattedGraphicObject&);
    KTCode storeAnalysis(const PFFormattedAnalysisObject&);
    void describeSubreport();
    KTCode storeCaption(const PFFormattedOnDemandSubReportObject&);

    PFEncapsulationArchive& m_archive;
    PFEncapsulationArchive::Report& m_report;
    const PFFormattedReportObject& m_object;
    const PFObjectLook& m_look;
    Record& m_record;
    // Null if the record is to be written; otherwise it receives the type that the record would
    // have been written with.
    PageRecordType* const m_type;
    bool m_isInGrid = false;
};

KTCode ObjectWriter::storeInGrid(PageGridPlace place)
{
    // Must be set before store, since chooseType and storeText depend on it. A cell has no
    // embedded page, hence noPageIndex.
    m_isInGrid = true;
    m_record.row = place.row;
    m_record.column = place.column;
    return store(noPageIndex);
}

void ObjectWriter::describeCommonMembers()
{
    describeHeader();
    describeLinks();
}

KTCode ObjectWriter::storeRecord(PageRecordType type)
{
    // The record goes out with the members it has at this moment; what is set later isn't part of
    // what was written.
    if (!m_type)
        return m_record.storeAs(m_archive, type);
    *m_type = type;
    return success;
}

KTCode ObjectWriter::store(std::int16_t embeddedPageIndex)
{
    // Has to come first: describeHeader assigns the flags anew, and storeAnalysis looks at the
    // tooltip found here. The casts below rely on the kind matching the class of the object.
    describeCommonMembers();
    switch (m_object.getInfo().kind) {
    case Kind::field:
        // typeid compares the exact class. An object of a class derived from
        // PFFormattedStringFieldObject would not match and would get the cast to
        // PFFormattedOtherFieldObject.
        if (typeid(m_object) == typeid(PFFormattedStringFieldObject))
            return storeStringField(static_cast<const PFFormattedStringFieldObject&>(m_object));
        return storeOtherField(static_cast<const PFFormattedOtherFieldObject&>(m_object));
    case Kind::text:
        return storeText(static_cast<const PFFormattedTextObject&>(m_object));
    case Kind::ole:
    case Kind::blobField:
        return storePicture(static_cast<const PFFormattedGraphicObject&>(m_object));
    case Kind::chart:
    case Kind::map:
        return storeAnalysis(static_cast<const PFFormattedAnalysisObject&>(m_object));
    case Kind::inPlaceSubreport:
        describeSubreport();
        m_record.embeddedPageIndex = embeddedPageIndex;
        return storeRecord(PageRecordType::formattedSubreport);
    case Kind::onDemandSubreport:
        return storeCaption(static_cast<const PFFormattedOnDemandSubReportObject&>(m_object));
    case Kind::grid: // see storeFormattedGrid
    case Kind::unsupported:
        break;
    }
    return KTRStoreError(codes::notSupported);
}

// --- What all objects have

void ObjectWriter::describeHeader()
{
    const RDReportObject& designed = m_object.getReportObject();
    // An assignment, not an addition: flags set earlier would be lost. describeLinks and the grid
    // writer add theirs afterwards.
    m_record.flags = flagIf(m_object.continuedFromPreviousPage, Record::isContinued)
        | flagIf(m_object.continuesOnNextPage, Record::continues)
        | flagIf(m_object.getRect() != designed.getRect(), Record::isMoved)
        | flagIf(m_object.isVisible(), Record::isVisible);
    m_record.formatIndex = m_archive.getIndex(*m_look.format);
    m_record.borderIndex = m_archive.getIndex(*m_look.adornment);
    m_record.objectIndex = m_archive.getIndex(m_report, designed);
    // An object that starts above the page area is cut at 0. Top -200 and height 1000 give y 0 and
    // height 800; with height 150 nothing is left and the height is 0.
    m_record.position = {m_object.left, std::max(m_object.top, 0)};
    m_record.size = {m_object.width, std::max(m_object.height + std::min(m_object.top, 0), 0)};
}

void ObjectWriter::describeLinks()
{
    const RDReportObject& designed = m_object.getReportObject();
    const KTString& toolTip = m_look.format->evaluatedToolTipText;
    // The record carries a tooltip only if the evaluated text differs from that of the report
    // object, whose index it has anyway.
    if (!toolTip.isEmpty() && toolTip != designed.getToolTipText())
        m_record.toolTip = toolTip;
    m_record.hyperlink = m_object.resolveHyperlinkText();

    const VXHyperlinkType type = m_look.format->hyperlinkType;
    const RDHyperlinkInfo* link = designed.getHyperlinkInfo();
    // The link may be empty for the type now in the format, even if it has content for another.
    // The record then has no report link and neither of the link flags, but keeps the hyperlink
    // text from above.
    if (!link || link->isEmpty(type))
        return;
    const auto& [reportUri, objectName, dataContext] = m_look.hyperlinkTarget;
    m_record.reportLink = {reportUri, objectName, dataContext};
    m_record.flags |= flagIf(type == vxHyperlinkReportObject, Record::linksToReportObject)
        | flagIf(type == vxHyperlinkDrilldown, Record::linksToDrillDown);
}

// --- Fields

// Returns whether the record has a value.
bool ObjectWriter::takeRawValue(const PFFormattedFieldObject& field)
{
    const void* bytes = field.getValue();
    // Both are needed: a value in the field, and a reader who asked for field values. Otherwise
    // the value in the record stays untouched, and the caller must not set a flag for it.
    if (!bytes || !m_archive.properties.has(Properties::fieldValues))
        return false;
    m_record.value = toPageValue(m_object.getInfo().valueType, bytes);
    return true;
}

void ObjectWriter::describeFieldPart(const PFFormattedFieldObject& field)
{
    m_record.fieldFormatIndex = m_archive.getIndex(*m_look.fieldFormat);
    m_record.fontIndex = m_archive.getFontColourIndex(*m_look.fontColour);
    // Assigns the flags, so storeOtherField may add its own only after this call.
    m_record.valueFlags = flagIf(takeRawValue(field), Record::withValue);
}

KTCode ObjectWriter::storeOtherField(const PFFormattedOtherFieldObject& field)
{
    describeFieldPart(field);
    PFValueParts parts = field.getParts();
    const bool isNumber = isNumericType(field.getInfo().valueType);
    KTString filling;
    // The available length runs along the text: the height without the top and bottom insets if
    // there is any rotation, else the width without those at the sides. A width of 1000 with
    // insets of 50 on both sides leaves 900.
    if (field.isVisible() && m_archive.properties.cutsClippedText) {
        const LogicalFont& font = *m_look.fontColour->font;
        const auto& insets = field.getInfo().insets;
        const Twips length = m_look.format->textRotation != 0 ? field.height - insets.top - insets.bottom
                                                              : field.width - insets.left - insets.right;
        filling = parts.makeFilling(font, length);
        // A number is never shortened here, as missing digits would show a different value. Other
        // values are cut only if their parts allow it.
        if (!isNumber && parts.allowsClipping)
            parts.clipToWidth(font, length);
    }
    // The filling takes the place of the main text and of the parts that float next to it. The
    // fixed parts keep their places.
    if (!filling.isEmpty()) {
        parts.mainText = filling;
        parts.floatingLeading = parts.floatingTrailing = {};
    }

    // One line if visible, none if hidden. A hidden field has no text either, though
    // describeFieldPart may have given it a raw value.
    m_record.lineCount = field.isVisible();
    m_record.valueFlags |= flagIf(parts.fixedLeadingIsInsideSign, Record::leadingIsInsideSign)
        | flagIf(parts.fixedTrailingIsInsideSign, Record::trailingIsInsideSign)
        | flagIf(isNumber && field.isVisible(), Record::withNumberParts)
        | flagIf(isNumber && !parts.allowsClipping, Record::mayNotBeClipped);
    if (field.isVisible() && isNumber)
        describeNumber(parts);
    else if (field.isVisible())
        m_record.text = parts.getText();
    return storeRecord(chooseType(PageRecordType::formattedValue, PageRecordType::gridValue));
}

void ObjectWriter::describeNumber(const PFValueParts& parts)
{
    m_record.text = parts.mainText;
    // The parts have fixed places, two for each side, shown before layout: fixed leading 0 and 1,
    // floating leading 2 and 3, floating trailing 4 and 5, fixed trailing 6 and 7. numberParts
    // must have room for these eight.
    auto part = m_record.numberParts.begin();
    for (const auto* side :
        {&parts.fixedLeading, &parts.floatingLeading, &parts.floatingTrailing, &parts.fixedTrailing}) {
        for (const std::u16string_view text : {side->shown, side->layout}) {
            if (!text.empty())
                part->assign(text);
            // Advances for an empty text too, or the parts behind it would move into the wrong
            // places.
            ++part;
        }
    }
}

// A plain record has one font and one text. Strings go there if they have no layout or the reader
// didn't ask for laid out strings. Otherwise the layout must have a single font; and if it has
// styles, the first must match the font and colour of the look, and the text must be interpreted
// as standard text.
bool ObjectWriter::fitsPlainRecord(const PFFormattedStringFieldObject& field) const
{
    const RDScriptTextLayout* layout = field.getLayout();
    if (!layout || !m_archive.properties.has(Properties::laidOutStrings))
        return true;
    if (!layout->hasSingleFont())
        return false;
    return layout->getStyles().empty()
        || (layout->getStyles().front().fontColour.isSameFontColour(*m_look.fontColour)
            && m_look.fieldFormat->string.textInterpretation == vxStandardText);
}

// A text that is cut by a page break, or by its frame, gives only the lines that are shown.
KTString getShownText(const PFFormattedLinesObject& object)
{
    const RDScriptTextLayout* layout = object.getLayout();
    if (layout && object.getLineCount() == layout->getLineCount())
        return layout->getPlainText(u"\n");
    KTString text;
    for (std::int32_t line = 0; layout && line < object.getLineCount(); ++line)
        text += KTString(line > 0 ? u"\n" : u"") + layout->getLineText(object.getFirstLine() + line);
    return text;
}

KTCode ObjectWriter::storeStringField(const PFFormattedStringFieldObject& field)
{
    if (!fitsPlainRecord(field)) {
        m_record.linesFlags = flagIf(takeRawValue(field), Record::linesWithValue);
        // The numbering starts at 1 even if the field continues from the previous page, unlike
        // that of texts, which counts from the start of the layout.
        return storeWithLines(field, 1);
    }
    describeFieldPart(field);
    m_record.lineCount = toLineNumber(field.getLineCount());
    // A format that asks for the formats of values wants the values whole, also where their frame cuts them.
    const bool isWhole = m_archive.properties.includesTypedFormats && field.getLayout()
        && !field.continuedFromPreviousPage && !field.continuesOnNextPage;
    if (field.isVisible())
        m_record.text = isWhole ? field.getLayout()->getPlainText(u"\n") : getShownText(field);
    return storeRecord(chooseType(PageRecordType::formattedValue, PageRecordType::gridValue));
}

// --- Texts

// The lines of a constant text are written once, with its report object.
KTCode ObjectWriter::storeText(const PFFormattedTextObject& text)
{
    const PFReportObjectInfo& info = text.getInfo();
    // The lines stored with the report object can stand in only if this text uses that very
    // layout, starts with its first line, and has the designed width, no insets and no limit on
    // its lines. The check for null keeps two missing layouts from counting as equal.
    const bool showsDesignedLines = text.getLayout() && text.getLayout() == info.constantLayout.get()
        && !text.continuedFromPreviousPage && info.insets == TwipRect()
        && info.rect.width() == info.reportObject.getWidth()
        && static_cast<const RDTextObject&>(info.reportObject).getMaxNumberOfLines() == 0;
    const PFOnlyValue& value = text.getOnlyValue();
    // A text that consists of a single value also gives that value and its format, but not within
    // a grid and only if typed formats are wanted.
    if (value.bytes && !m_isInGrid && m_archive.properties.includesTypedFormats) {
        m_record.fieldFormatIndex = m_archive.getIndex(*value.format);
        m_record.value = toPageValue(value.type, value.bytes);
        m_record.linesFlags = Record::linesAreValue;
    }
    if (!showsDesignedLines)
        return storeWithLines(text, text.getFirstLine() + 1);
    // The text may still continue on the next page. If 5 of its 12 lines fit here, lastLine is 5
    // and the rest belongs to the next part.
    m_record.lastLine = toLineNumber(text.getLineCount());
    return storeRecord(chooseType(PageRecordType::formattedConstantText, PageRecordType::gridConstantText));
}

KTCode ObjectWriter::storeWithLines(const PFFormattedLinesObject& object, std::int32_t firstNumber)
{
    m_record.firstLine = toLineNumber(firstNumber);
    // Both ends are included: first number 5 with 3 lines gives 5 to 7. Without lines, the last
    // number is one less than the first.
    m_record.lastLine = toLineNumber(firstNumber + object.getLineCount() - 1);
    m_record.firstLineTop = object.getLayout() ? object.getLayout()->getLineTop(object.getFirstLine()) : 0;
    TRY(storeRecord(chooseType(PageRecordType::formattedLines, PageRecordType::gridLines)));
    TRY(storeLines(object, RDScriptTextLayout::Records::text));
    return storePageMark(m_archive, chooseType(PageRecordType::endOfFormattedLines, PageRecordType::endOfGridLines));
}

KTCode ObjectWriter::storeLines(const PFFormattedLinesObject& object, RDScriptTextLayout::Records records)
{
    // No lines is not an error. In storeWithLines the opening record and the end mark then follow
    // each other directly.
    if (!object.getLayout() || object.getLineCount() == 0)
        return success;
    return object.getLayout()->storeLines(m_archive, object.getFirstLine(), object.getLineCount(), records);
}

// --- Pictures and subreports

KTCode ObjectWriter::storePicture(const PFFormattedGraphicObject& object)
{
    m_record.hasPicture = object.getPicture() != nullptr;
    if (m_record.hasPicture)
        m_record.pictureIndex = m_archive.getIndex(m_report, object);
    if (object.getInfo().kind == Kind::ole)
        return storeRecord(PageRecordType::formattedOle);
    // A BLOB field without a picture is written as formattedGraphic, whereas an OLE object keeps
    // its type with or without one. The picture index is set only if there is a picture.
    return storeRecord(m_record.hasPicture ? PageRecordType::formattedBlobField : PageRecordType::formattedGraphic);
}

KTCode ObjectWriter::storeAnalysis(const PFFormattedAnalysisObject& object)
{
    if (object.hasData()) {
        m_record.pictureIndex = m_archive.getIndex(m_report, object);
        // The record's tooltip is also empty when it equals the designed one, so the format's own
        // text is checked too. Otherwise the title would replace a tooltip that the report object
        // already has.
        if (m_record.toolTip.isEmpty() && m_look.format->toolTipText.isEmpty())
            m_record.toolTip = object.getTitle(); // for those who can't see the picture
    }
    return storeRecord(
        object.getInfo().kind == Kind::chart ? PageRecordType::formattedChart : PageRecordType::formattedMap);
}

void ObjectWriter::describeSubreport()
{
    // Unlike with fields, the look may have no font here; the record then keeps its initial font
    // index.
    if (m_look.fontColour)
        m_record.fontIndex = m_archive.getFontColourIndex(*m_look.fontColour);
    m_record.tabText = PFSubreportLink::of(m_object)->getDrillDownTabText();
}

KTCode ObjectWriter::storeCaption(const PFFormattedOnDemandSubReportObject& caption)
{
    describeSubreport();
    m_record.firstLine = toLineNumber(caption.getFirstLine() + 1);
    if (const RDScriptTextLayout* layout = caption.getLayout()) {
        m_record.firstLineTop = layout->getLineTop(caption.getFirstLine());
        m_record.text = layout->getPlainText(u"\n");
    }
    // The record is used twice, around the lines: as captionLines before them and as
    // formattedCaption after them. The second time it goes straight to the archive, past
    // storeRecord. Its text is that of the whole layout, not just of the lines shown.
    TRY(storeRecord(PageRecordType::captionLines));
    TRY(storeLines(caption, RDScriptTextLayout::Records::caption));
    return m_record.storeAs(m_archive, PageRecordType::formattedCaption);
}

} // namespace

KTCode storeFormattedObject(PFEncapsulationArchive& archive, PFEncapsulationArchive::Report& report,
    const PFFormattedReportObject& object, std::int16_t embeddedPageIndex)
{
    if (archive.sections) {
        // The writer fills the new entry in place through references, so nothing may be appended
        // to the list before store returns. The entry is there even if store fails.
        auto& [type, record] = archive.sections->objects.emplace_back();
        return ObjectWriter(archive, report, object, record, &type).store(embeddedPageIndex);
    }
    Record record;
    return ObjectWriter(archive, report, object, record).store(embeddedPageIndex);
}

KTCode storeAsGridCell(PFEncapsulationArchive& archive, PFEncapsulationArchive::Report& report,
    const PFFormattedReportObject& object, PageGridPlace place)
{
    Record record;
    // No type is passed, so a cell goes directly into the archive, also when sections are being
    // collected.
    return ObjectWriter(archive, report, object, record).storeInGrid(place);
}

PageObjectRecord describeFormattedObject(
    PFEncapsulationArchive& archive, PFEncapsulationArchive::Report& report, const PFFormattedReportObject& object)
{
    Record record;
    // Fills in the header and the links but writes nothing. The caller may still change the record
    // and chooses its type, as the grid writer does.
    ObjectWriter(archive, report, object, record).describeCommonMembers();
    return record;
}

KTCode storeIdentityRecord(PFEncapsulationArchive& archive, const PFFormattedReportObject& object)
{
    Record record;
    // Position and size are taken as they are, without the cut at 0 that describeHeader makes, so
    // a negative top stays negative. The object is identified by its name, with no index from the
    // archive.
    record.position = {object.left, object.top};
    record.size = {object.width, object.height};
    record.text = object.getReportObject().getName();
    return archive.storeObject(record, PageRecordType::placeholder);
}
