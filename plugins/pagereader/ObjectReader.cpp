/*
 * Reads the designed objects of a report, and then the formatted instances that refer to them by
 * index. For an instance, readObject() loads a record or takes one that the caller has filled, and
 * ObjectReader combines it with the designed object and the shared formats, borders and fonts. The
 * header is taken before the content, as it sets the designed object, the format and the content
 * rectangle that the content relies on. Pictures and embedded pages are only returned as indexes
 * for the caller to resolve.
 */
#include "plugins/pagereader/ObjectReader.h"

#include "platform/drawing/Font.h"
#include "plugins/pagereader/TextReader.h"

namespace pages {

TwipRect makeRect(TwipPoint origin, TwipPoint position, TwipSize size)
{
    // The sums are made in 64 bits so that limit() sees the true result and not one that has
    // already wrapped.
    const Twips left = limit(std::int64_t {origin.x} + position.x);
    const Twips top = limit(std::int64_t {origin.y} + position.y);
    return {left, top, left + limit(size.width), top + limit(size.height)};
}

// --- Report objects

static KTCode readFieldObject(RecordReader& reader, DesignedObject& object)
{
    constexpr std::uint8_t kindMask = 0x0F, formula = 1, parameter = 5, runningTotal = 9;
    std::uint8_t kind = 0;
    TRY(reader.read(object.contentName, object.valueType, kind, object.toolTip, object.name));
    // Only the low four bits tell the kind: 0x15 becomes 5, a parameter.
    kind &= kindMask;
    // Here a failed read is an answer and not an error, so it isn't passed on. It has to be the
    // last read of the record, and its result outranks the kind.
    const bool isSummary = reader.read(Unused<std::uint8_t>()).succeeded(); // only that has more values
    object.fieldKind = isSummary ? FieldKind::summary
        : kind == formula        ? FieldKind::formula
        : kind == parameter      ? FieldKind::parameter
        : kind == runningTotal   ? FieldKind::runningTotal
                                 : FieldKind::other;
    return success;
}

static KTCode readDesignedObject(RecordReader& reader, const SharedTables& tables, DesignedObject& object)
{
    using enum PageRecordType;
    TRY(reader.read(Compressed(object.position.x), Compressed(object.position.y), object.size, object.insets));
    switch (object.type) {
    case fieldObject:
        return readFieldObject(reader, object);
    case blobFieldObject:
    case subreportObject:
        return reader.read(object.contentName, object.toolTip, object.name);
    case gridObject:
        return reader.read(Unused<std::uint8_t>(), Unused<std::uint32_t>(), UnusedCompressed<std::uint16_t>(),
            UnusedCompressed<std::uint16_t>(), object.toolTip, object.name);
    case chartObject:
    case mapObject:
        return reader.read(object.dataKind, object.toolTip, object.name);
    case lineObject:
    case boxObject:
        return reader.read(Unused<std::uint8_t>(), object.name);
    case textObject:
        TRY(reader.read(object.toolTip, object.name));
        // The text isn't in this record but in those that follow, up to the end record, which
        // readLines() must reach before the next object can be read.
        object.text = TRY(readLines(reader, tables, endOfTextObject));
        return success;
    case textObjectWithFields:
    case graphicObject:
    case oleObject:
    case olapLabelsObject:
        return reader.read(object.toolTip, object.name);
    default:
        return success;
    }
}

KTResult<std::vector<DesignedObject>> readDesignedObjects(RecordReader& reader, const SharedTables& tables)
{
    std::vector<DesignedObject> objects;
    // A record of any type gets an entry, even one with nothing more to read, because formatted
    // objects refer to their designed object by its position in this list.
    for (PageRecordType type; (type = TRY(reader.next())) != PageRecordType::endOfObjectList;)
        TRY(readDesignedObject(reader, tables, objects.emplace_back(DesignedObject {.type = type})));
    return objects;
}

// --- Formatted objects

namespace {

using Record = PageObjectRecord;

ValueType toValueType(PageValueType type)
{
    using enum ValueType;
    // The type in the file is the index into this table, so the order matters: 6 gives number, 11
    // string and 15 dateTime. A type beyond the end becomes other.
    constexpr ValueType types[] = {integer, integer, integer, integer, integer, integer, number, currency, boolean,
        date, time, string, memo, memo, other, dateTime};
    const ValueType* found = findEntry(types, static_cast<std::int32_t>(type));
    return found ? *found : other;
}

// A text reuses the memory of the one before.
void setValue(Value& target, const PageValue& value)
{
    auto getWhole = [&] { return static_cast<std::int32_t>(value.number); };
    switch (toValueType(value.type)) {
    case ValueType::integer:
    case ValueType::number:
    case ValueType::currency:
        target = value.number;
        return;
    case ValueType::boolean:
        target = value.number != 0;
        return;
    case ValueType::date:
        target = Date {getWhole()};
        return;
    case ValueType::time:
        target = Time {getWhole()};
        return;
    case ValueType::dateTime:
        // A date with a time comes in two parts: the day in the number and the time of day in the
        // seconds.
        target = DateTime {{getWhole()}, {value.seconds}};
        return;
    case ValueType::string:
        target = value.text;
        return;
    case ValueType::memo:
    case ValueType::other:
        // These types keep no value. What is shown of them is only in the object's text.
        target = std::monostate();
    }
}

class ObjectReader {
public:
    ObjectReader(RecordReader& reader, const SharedTables& tables, std::span<const DesignedObject> designedObjects,
        Object& object, Record& record)
        : m_reader(reader)
        , m_tables(tables)
        , m_designedObjects(designedObjects)
        , m_record(record)
        , m_object(object)
    {
    }

    KTCode load(PageRecordType type)
    {
        // While it is loaded, the record asks here for the value type of the designed object whose
        // index it has. An unknown index gets blob for now, and takeHeader() looks the index up
        // again and passes on the failure.
        m_record.findValueType = [this](std::int16_t index) {
            const DesignedObject* designed = findEntry(m_designedObjects, index);
            return designed ? designed->valueType : PageValueType::blob;
        };
        return m_reader.load(m_record, *Record::findLayout(type));
    }
    KTResult<ObjectReferences> read(PageRecordType, TwipPoint origin);

private:
    KTCode takeHeader(TwipPoint origin);
    KTCode takeContent(PageRecordType);
    void takeField();
    KTCode takeOnlyValue();
    KTCode takePlainValue();
    void placeText(std::size_t lineCount = SIZE_MAX);

    RecordReader& m_reader;
    const SharedTables& m_tables;
    std::span<const DesignedObject> m_designedObjects;
    Record& m_record;
    // This and m_format point into the caller's tables. They are null until takeHeader() has run,
    // which it doesn't for a placeholder.
    const DesignedObject* m_designed = nullptr;
    const ObjectFormat* m_format = nullptr;
    ObjectReferences m_references;
    Object& m_object;
};

KTResult<ObjectReferences> ObjectReader::read(PageRecordType type, TwipPoint origin)
{
    // A placeholder has no designed object to look up, so it must return before takeHeader(). Its
    // name and rectangle come from the record alone.
    if (type == PageRecordType::placeholder) {
        m_object.kind = Object::Kind::placeholder;
        m_object.name = m_record.text;
        m_object.contentRect = m_object.rect = makeRect(origin, m_record.position, m_record.size);
        return m_references;
    }
    // The lines of a caption come before the caption's own record. They are read first, up to that
    // record, which is then loaded and treated like a caption without lines.
    if (type == PageRecordType::captionLines) {
        type = PageRecordType::formattedCaption;
        m_object.text = TRY(readLines(m_reader, m_tables, type));
        TRY(load(type));
    }
    TRY(takeHeader(origin));
    TRY(takeContent(type));
    m_references.place = {m_record.row, m_record.column};
    return m_references;
}

KTCode ObjectReader::takeHeader(TwipPoint origin)
{
    m_designed = TRY(getEntry(m_designedObjects, m_record.objectIndex));
    m_format = TRY(getEntry(m_tables.objectFormats, m_record.formatIndex));
    m_object.name = m_designed->name;
    const TwipRect designed = makeRect(origin, m_designed->position, m_designed->size);
    // An object that wasn't moved has no position of its own in use and stands where it was
    // designed. The shift is how far it went to the right: designed at 1000 and moved to 1300, it
    // is 300.
    m_object.rect = m_record.flags & Record::isMoved ? makeRect(origin, m_record.position, m_record.size) : designed;
    m_object.shift = m_object.rect.left - designed.left;
    const TwipRect& rect = m_object.rect;
    const TwipRect& insets = m_designed->insets;
    m_object.contentRect = {rect.left + limit(insets.left), rect.top + limit(insets.top),
        rect.right - limit(insets.right), rect.bottom - limit(insets.bottom)};
    m_object.isVisible = m_record.flags & Record::isVisible;
    m_object.isContinued = m_record.flags & Record::isContinued;
    m_object.continues = m_record.flags & Record::continues;
    m_object.canGrow = m_format->canGrow;
    m_object.rotation = m_format->rotation;
    m_object.cssClass = m_format->cssClass;

    m_object.border = *TRY(getEntry(m_tables.borders, m_record.borderIndex));
    // An object split over pages can leave its border open at the break: the later part loses the
    // top line and the earlier one the bottom line. A middle part, which is continued and
    // continues, loses both.
    if (m_format->leavesBorderOpen && m_object.isContinued)
        m_object.border.top = vxLSNoLine;
    if (m_format->leavesBorderOpen && m_object.continues)
        m_object.border.bottom = vxLSNoLine;

    m_object.toolTip = m_record.toolTip.isEmpty() ? m_designed->toolTip : m_record.toolTip;
    m_object.hyperlink = m_record.hyperlink;
    // The object may have been filled before with another value, whose link must not remain.
    m_object.reportLink.reset();
    if (const auto& link = m_record.reportLink)
        m_object.reportLink = {link->reportUri, link->objectName, link->dataContext};
    return success;
}

KTCode ObjectReader::takeContent(PageRecordType type)
{
    using enum PageRecordType;
    switch (type) {
    case formattedValue:
    case gridValue:
        // takePlainValue() works on the field that takeField() has made, so the order can't be
        // changed.
        takeField();
        return takePlainValue();
    case formattedLines:
    case gridLines:
        if (m_designed->type == fieldObject)
            takeField();
        else if (m_record.linesFlags & Record::linesAreValue)
            TRY(takeOnlyValue());
        m_object.text = TRY(readLines(m_reader, m_tables, type == gridLines ? endOfGridLines : endOfFormattedLines));
        placeText();
        return success;
    case formattedConstantText:
    case gridConstantText:
        // The instance gets its own copy, because placeText() lays it out for this rectangle and
        // only up to the record's last line.
        m_object.text = m_designed->text;
        placeText(m_record.lastLine);
        return success;
    case formattedGrid:
        // The cells aren't read here: they follow in records of their own, which readGrid() takes.
        m_object.kind = Object::Kind::grid;
        return success;
    case formattedSubreport:
    case formattedCaption:
        m_object.kind = type == formattedCaption ? Object::Kind::subreportCaption : Object::Kind::subreport;
        m_object.subreportName = m_designed->contentName;
        m_object.tabText = m_record.tabText;
        m_references.embeddedPageIndex = m_record.embeddedPageIndex;
        placeText();
        return success;
    default:
        m_object.kind = Object::Kind::picture;
        m_object.showsGroups = m_designed->dataKind & DesignedObject::groupData;
        m_references.pictureIndex = m_record.pictureIndex;
        return success;
    }
}

void ObjectReader::takeField()
{
    m_object.kind = Object::Kind::field;
    // A field that is already there is reused, so that the value's text can keep its memory when a
    // plain value is filled again.
    Field& field = m_object.field ? *m_object.field : m_object.field.emplace();
    field.name = m_designed->contentName;
    field.kind = m_designed->fieldKind;
    field.type = toValueType(m_designed->valueType);
    setValue(field.value, m_record.value);
}

KTCode ObjectReader::takeOnlyValue()
{
    Field& field = m_object.field.emplace();
    field.type = toValueType(m_record.value.type);
    field.format = *TRY(getEntry(m_tables.fieldFormats, m_record.fieldFormatIndex));
    setValue(field.value, m_record.value);
    field.isInText = true;
    return success;
}

static Twips getWidth(const Font& font, const KTString& text)
{
    // The pair holds copies, so the remembered width stays valid after the record has changed. It
    // is measured again as soon as the text or the font differs.
    thread_local std::pair<Font, KTString> last; // Most values have the font of the one before.
    thread_local Twips width = 0;
    if (last.second != text || last.first != font) {
        last = {font, text};
        width = findMeasure(font)->getWidth(text);
    }
    return width;
}

KTCode ObjectReader::takePlainValue()
{
    Field& field = *m_object.field;
    field.format = *TRY(getEntry(m_tables.fieldFormats, m_record.fieldFormatIndex));
    const auto& parts = m_record.numberParts;
    field.fixedPrefix = parts[Record::fixedLeading];
    field.fixedSuffix = parts[Record::fixedTrailing];

    Paragraph format {.alignment = m_format->alignment};
    // Numbers go to the right by default and the rest to the left. The comparison relies on the
    // numeric types coming first in ValueType, with currency as the last of them.
    if (format.alignment == vxDefaultAlign)
        format.alignment = field.type <= ValueType::currency ? vxRightAlign : vxLeftAlign;
    if (field.type == ValueType::string || field.type == ValueType::memo) {
        format.leftIndent = limit(field.format->leftIndent);
        format.rightIndent = limit(field.format->rightIndent);
        format.firstLineIndent = limit(field.format->firstLineIndent);
    }
    const std::shared_ptr<const Font>& font = *TRY(getEntry(m_tables.fonts, m_record.fontIndex));
    // What stands behind the digits of a negative number, such as a bracket, has its room behind the others.
    const bool endsWithDigits = parts[Record::floatingTrailing].isEmpty() && field.fixedSuffix.isEmpty();
    // The entry after each trailing part holds its longest form. If negative numbers are shown as
    // (12), a plain 12 is indented by the width of the bracket, so that the digits of both stand
    // below each other. A number that has a trailing part of its own needs no such room.
    for (const int side : {Record::floatingTrailing, Record::fixedTrailing}) {
        const KTString& longest = parts[side + 1];
        if (format.alignment == vxRightAlign && endsWithDigits && !longest.isEmpty())
            format.rightIndent += getWidth(*font, longest);
    }
    // The result is fixed prefix, floating leading part, digits, floating trailing part and fixed
    // suffix, such as $ and - and 12 giving $-12. It is built in the record's own text, so a
    // caller that passes the same record again must set the text anew, or the parts are added
    // twice.
    KTString& text = m_record.text;
    if (!field.fixedPrefix.isEmpty() || !parts[Record::floatingLeading].isEmpty())
        text = field.fixedPrefix + parts[Record::floatingLeading] + text;
    text += parts[Record::floatingTrailing];
    text += field.fixedSuffix;
    setPlainText(m_object.text, text, format, font);
    return success;
}

void ObjectReader::placeText(std::size_t lineCount)
{
    // The lines of rotated text run along the height of the box, so the height limits their
    // length.
    const TwipRect& box = m_object.contentRect;
    placeLines(m_object.text, lineCount, m_record.firstLineTop, m_object.rotation ? box.height() : box.width());
}

} // namespace

KTResult<ObjectReferences> readObject(RecordReader& reader, PageRecordType type, const SharedTables& tables,
    std::span<const DesignedObject> designedObjects, TwipPoint origin, Object& object, Record* given)
{
    // A given record is already loaded, so nothing is read for it except lines that follow in
    // records of their own.
    if (given)
        return ObjectReader(reader, tables, designedObjects, object, *given).read(type, origin);
    Record record;
    ObjectReader loading(reader, tables, designedObjects, object, record);
    TRY(loading.load(type));
    return loading.read(type, origin);
}

} // namespace pages
