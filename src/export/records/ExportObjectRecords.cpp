// The records of objects, texts and fields.

#include "charts/object/RDChartObject.h"
#include "export/records/ExportFormats.h"
#include "export/records/ExportJobContext.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupNameFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/grid/RDGridObject.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

// --- Objects

ExportSource ExportJobContext::describe(RDReportObject& object)
{
    // The field format decides remembersValues; an object without one, such as a line, simply gets
    // false. The source is only a set of pointers to the object and to the bound field, so it must
    // not outlive them.
    const RDFieldFormat* format = object.getFieldFormat();
    return {.object = &object,
        .field = bind(object.getFieldDefinition()),
        .remembersValues = format && remembersValues(*format)};
}

// Fills what all objects have in common and leaves the one detail record that depends on the class
// to describeKind. The same source goes to the object, format and border records. The result is
// not const because makeLabelRecord replaces its text afterwards.
QPFObjectRecord* ExportJobContext::makeObjectRecord(RDReportObject& object, Tag tag)
{
    const ExportSource source = describe(object);
    auto& record = make<QPFObjectRecord>(source);
    // Each measure is stored twice, whole and cut to 16 bits. The inner assignment runs first and
    // its result is then cast, so a top of 70000 gives 70000 and a shortTop of 4464, which is
    // 70000 - 65536, while -10 gives a shortTop of 65526.
    record.shortTop = static_cast<std::uint16_t>(record.top = object.getPosition().y);
    record.shortLeft = static_cast<std::uint16_t>(record.left = object.getPosition().x);
    record.shortWidth = static_cast<std::uint16_t>(record.width = object.getWidth());
    record.shortHeight = static_cast<std::uint16_t>(record.height = object.getHeight());
    record.name = m_arena.copyText(object.getName());

    auto& format = make<QPFObjectFormatRecord>(source);
    fillRecord(m_arena, format, object.getObjectFormat());
    // A format listener of the section may still show a hidden object for some records, so a
    // formula is set here and the record no longer states a fixed hidden state. The section is
    // asked only when the object is hidden without a formula, and it must exist then.
    if (!format.isShown.value && !format.isShown.formula && object.getSection()->hasFormatListeners())
        format.isShown.formula = u"";
    // Has to follow fillRecord, as it replaces the alignment that came from the object format. For
    // a text object the horizontal alignment of the object itself counts.
    if (const auto* text = castTo<RDTextObject>(&object))
        format.alignment.value = static_cast<QPFAlignment>(text->getHorizontalAlignment());
    record.format = &format;
    record.border = makeBorderRecord(source);
    describeKind(record, object);
    if (tag == Tag::included)
        record.xmlTag = makeXmlTagRecord(object.getXmlTag());
    return &record;
}

// The tests run from top to bottom and the first match decides both the kind and the one detail
// member that is set. A reader has to look at kind before it follows a detail pointer.
void ExportJobContext::describeKind(QPFObjectRecord& record, RDReportObject& object)
{
    using enum QPFObjectKind;
    if (isA<RDFieldObject>(object)) {
        record.kind = field;
        // The source needs only the object here, because makeFieldReference binds the field and
        // sets remembersValues itself. The font and the field format are dereferenced, so a field
        // object must have both.
        record.field = makeFieldReference(
            {&object}, object.getFieldDefinition(), *object.getFontColour(), *object.getFieldFormat());
    } else if (auto* textObject = castTo<RDTextObject>(&object)) {
        record.kind = text;
        record.text = makeTextRecord(textObject->getContent(), textObject);
    } else if (auto* drawing = castTo<RDDrawingObject>(&object)) {
        // Any drawing object that is not a line is recorded as a box, and both kinds use the same
        // line record.
        record.kind = isA<RDLineObject>(object) ? line : box;
        record.line = makeLineRecord(*drawing);
    } else if (auto* gridObject = castTo<RDGridObject>(&object)) {
        record.kind = grid;
        record.grid = makeGridRecord(*gridObject);
    } else if (object.getObjectTypeCode() == RDReportObjectType::olapGridSectionHeading) {
        record.kind = sectionHeading;
        record.sectionHeading = makeSectionHeadingRecord(object);
    } else if (auto* subreportObject = castTo<RDSubreportObject>(&object)) {
        record.kind = subreport;
        record.subreport = makeSubreportRecord(*subreportObject);
    } else {
        // None of these kinds has details, so they share the empty record. Map is what remains
        // after the other tests and is not tested for itself: a new class of object without a
        // branch of its own would be exported as a map.
        record.kind = isA<RDBlobFieldObject>(object) ? blobField
            : isA<RDOleObject>(object)               ? ole
            : isA<RDChartObject>(object)             ? chart
                                                     : map;
        record.empty = &m_arena.make<QPFEmptyRecord>();
    }
}

const QPFLineRecord* ExportJobContext::makeLineRecord(const RDDrawingObject& object)
{
    auto makePoint = [&](const RDSection* section) {
        auto& point = m_arena.make<QPFPointRecord>();
        const std::span<RDSection* const> sections = object.getReport()->getSections();
        // The index counts from 0 over the sections of the whole report, not of one area. For a
        // section that is not in the list the search ends behind the last one, so with 5 sections
        // the third gives 2 and an unknown one gives 5.
        point.sectionIndex = static_cast<std::uint16_t>(std::ranges::find(sections, section) - sections.begin());
        point.x = static_cast<std::uint16_t>(object.getPosition().x);
        point.y = static_cast<std::uint16_t>(object.getPosition().y);
        return &point;
    };
    auto& record = m_arena.make<QPFLineRecord>();
    record.start = makePoint(object.getSection());
    record.end = makePoint(object.getEndSection());
    record.empty = &m_arena.make<QPFEmptyRecord>();
    return &record;
}

QPFBorderRecord* ExportJobContext::makeBorderRecord(const ExportSource& source)
{
    // The adornment is read through source.object, so only a source with an object will do here,
    // not one that names just an area and a section.
    auto& record = make<QPFBorderRecord>(source);
    fillRecord(m_arena, record, source.object->getAdornment());
    return &record;
}

const QPFFontRecord* ExportJobContext::makeFontRecord(const ExportSource& source, const RDFontColour& font)
{
    // The font is passed beside the source because it need not be that of the object: runs and
    // fields inside a text bring the font of their own element.
    auto& record = make<QPFFontRecord>(source);
    fillRecord(m_arena, record, font);
    return &record;
}

const QPFXmlTagRecord* ExportJobContext::makeXmlTagRecord(const RDXmlTag& tag)
{
    // Null stands for "no tag", and callers store it as it is. It results when the job takes no
    // XML tags at all and when the tag has no name.
    if (!hasXmlTags || tag.name.isEmpty())
        return nullptr;
    auto& record = m_arena.make<QPFXmlTagRecord>();
    record.isLeftOut = tag.isLeftOut;
    record.name = m_arena.copyText(tag.name);
    record.attributes = m_arena.makeList<std::uint32_t>(tag.attributes, [&](const RDXmlAttribute& attribute) {
        constexpr std::int32_t lastKind = 5;
        auto& described = m_arena.make<QPFXmlAttributeRecord>();
        // The object may be the one that has this tag, so it is described without one.
        if (attribute.valueKind == RDXmlAttribute::ValueKind::fieldObject && attribute.boundObject)
            described.object = makeObjectRecord(*attribute.boundObject, Tag::omitted);
        described.name = m_arena.copyText(attribute.name);
        described.text = m_arena.copyText(attribute.text);
        described.secondText = m_arena.copyText(attribute.secondText);
        // Taken from the record made above and not from valueKind, so an attribute of the
        // fieldObject kind that has no bound object counts as plain text.
        described.isFromObject = described.object != nullptr;
        // Options outside 0 to 5 leave kind as the new record has it, so no unknown number reaches
        // the reader.
        if (attribute.option >= 0 && attribute.option <= lastKind)
            described.kind = static_cast<std::uint16_t>(attribute.option);
        return &described;
    });
    return &record;
}

// --- Texts

static QPFAlignment toTextAlignment(std::int32_t code)
{
    // Codes from 0 to that of decimal are taken over by number, so the two numberings must agree
    // over this range. Anything else, such as -1, becomes byType.
    const bool isKnown = code >= 0 && code <= static_cast<std::int32_t>(QPFAlignment::decimal);
    return isKnown ? static_cast<QPFAlignment>(code) : QPFAlignment::byType;
}

// The content is separate from the object because the labels of an OLAP grid show a text other
// than the designed one. The object may be null; both flags are false then.
QPFTextRecord* ExportJobContext::makeTextRecord(const RDTextContent& content, RDTextObject* object)
{
    auto& record = make<QPFTextRecord>({object});
    // Each paragraph but the last gets a line break as its ending: A, B and C become "A\n", "B\n"
    // and "C". The comparison is between pointers, so two paragraphs with equal text are still
    // told apart.
    record.paragraphs = m_arena.makeList(content.getParagraphs(), [&](const auto& paragraph) {
        return makeParagraphRecord(*paragraph, object, paragraph == content.getParagraphs().back() ? u"" : u"\n");
    });
    record.suppressIfDuplicated = object && object->getSuppressIfDuplicated();
    record.dropsBlankParagraphs = object && object->dropBlankFieldParagraphs;
    return &record;
}

const QPFParagraphRecord* ExportJobContext::makeParagraphRecord(
    const RDParagraph& paragraph, RDTextObject* object, std::u16string_view ending)
{
    auto& record = m_arena.make<QPFParagraphRecord>();
    record.alignment = toTextAlignment(paragraph.format.alignment);
    // The casts keep the low 16 bits, so a first line indent of -360 is stored as 65176, which is
    // -360 again when read as a signed 16-bit number.
    record.leftIndent = static_cast<std::uint16_t>(paragraph.format.indents.left);
    record.rightIndent = static_cast<std::uint16_t>(paragraph.format.indents.right);
    record.firstLineIndent = static_cast<std::uint16_t>(paragraph.format.indents.firstLine);
    record.tabStops = m_arena.makeList(paragraph.format.tabStops, [&](const RDTabStop& stop) {
        auto& described = m_arena.make<QPFTabStopRecord>();
        described.position = static_cast<std::uint16_t>(stop.position);
        described.alignment = toTextAlignment(stop.alignment);
        return &described;
    });

    // Collected in a vector first, because one element of the paragraph can yield two records: a
    // field, and a run for the ending after it.
    std::vector<const QPFTextElementRecord*> elements;
    // Returns a reference to the record in the arena, not to the entry of the vector, so it stays
    // valid when a later call makes the vector grow.
    auto add = [&]() -> QPFTextElementRecord& {
        auto& element = m_arena.make<QPFTextElementRecord>();
        elements.push_back(&element);
        return element;
    };
    // The kind is not set for a run, which relies on the kind that a new element record starts
    // with; only the field branch below changes it.
    auto addRun = [&](const RDParagraphElement& element, const KTString& text) {
        auto& run = m_arena.make<QPFTextRunRecord>();
        run.font = makeFontRecord({object, &element}, element.fontColour);
        run.text = m_arena.copyText(text);
        add().run = &run;
    };
    for (const auto& element : paragraph.getElements()) {
        // Only the last element carries the ending of the paragraph. "Total: " followed by a
        // field, in a paragraph that is not the last, gives three records: the run "Total: ", the
        // field, and a run with the line break.
        const KTString end = element == paragraph.getElements().back() ? ending : u"";
        const auto* embedded = castTo<RDFieldElement>(element.get());
        if (!embedded) {
            addRun(*element, element->getText() + end);
            continue;
        }
        QPFTextElementRecord& described = add();
        described.kind = QPFTextElementRecord::Kind::field;
        described.field =
            makeFieldReference({object, embedded}, embedded->getField(), embedded->fontColour, embedded->fieldFormat);
        // A field has no text of its own to append to, so the ending becomes a separate run in the
        // font of that field.
        if (!end.isEmpty())
            addRun(*embedded, end);
    }
    record.elements = m_arena.makeList(elements, std::identity());
    return &record;
}

// --- Fields

std::optional<QPFValueType> toRecordValueType(RDValueType type)
{
    // Numbers, booleans and dates have the same codes in both enumerations and are cast; strings,
    // memos, times and date-times are mapped by name. Other types give nullopt, and each caller
    // picks its own substitute.
    if (isNumericType(type) || type == RDValueType::boolean || type == RDValueType::date)
        return static_cast<QPFValueType>(type);
    if (isTextType(type))
        return isMemoType(type) ? QPFValueType::memo : QPFValueType::string;
    if (type == RDValueType::time)
        return QPFValueType::time;
    return type == RDValueType::dateTime ? std::optional(QPFValueType::dateTime) : std::nullopt;
}

// One ExportField exists per definition: try_emplace leaves an existing entry alone, although
// getValueRule is evaluated on each call. Sources hold the returned pointer, so entries of
// m_fields must not move when others are added.
const ExportField* ExportJobContext::bind(RDFieldDefinition* field)
{
    return field ? &m_fields.try_emplace(field, field, getValueRule(*field)).first->second : nullptr;
}

const QPFFieldReferenceRecord* ExportJobContext::makeFieldReference(
    ExportSource source, RDFieldDefinition* field, const RDFontColour& font, const RDFieldFormat& format)
{
    // The source is a copy, so these changes do not reach the caller. They replace whatever it
    // held, and both records and the font below are made with the completed source.
    source.field = bind(field);
    source.remembersValues = remembersValues(format);
    auto& formatRecord = make<QPFFieldFormatRecord>(source);
    // A null field is formatted as a string, which agrees with the text field that getFieldRecord
    // supplies for it.
    fillRecord(m_arena, formatRecord, format, field ? field->getValueType() : RDValueType::string);

    auto& record = make<QPFFieldReferenceRecord>(source);
    record.font = makeFontRecord(source, font);
    record.format = &formatRecord;
    record.field = getFieldRecord(field);
    return &record;
}

static void setLength(QPFFieldRecord& record, std::uint32_t length)
{
    // Limited, not cut: a length of 70000 gives a shortLength of 65535 and keeps 70000 in length.
    record.shortLength = static_cast<std::uint16_t>(std::min<std::uint32_t>(length, UINT16_MAX));
    record.length = length;
}

const QPFFieldRecord* ExportJobContext::makeTextFieldRecord(const KTString& text, std::uint32_t length)
{
    auto& record = m_arena.make<QPFFieldRecord>();
    auto& detail = m_arena.make<QPFTextFieldRecord>();
    // The name and the text point to the same copy in the arena.
    record.name = detail.text = m_arena.copyText(text);
    record.kind = QPFFieldKind::text;
    record.text = &detail;
    setLength(record, length);
    return &record;
}

const QPFFieldRecord* ExportJobContext::getFieldRecord(const RDFieldDefinition* field)
{
    // A null field still yields a record, a text field of length 1, so the result is never null
    // and callers store it unchecked. These records are not kept in m_fieldRecords; each call
    // makes a new one.
    if (!field)
        return makeTextFieldRecord({}, 1);
    if (auto found = m_fieldRecords.find(field); found != m_fieldRecords.end())
        return found->second;
    auto& record = m_arena.make<QPFFieldRecord>();
    // Entered before it is described, because describeKind comes back here for the field that a
    // summary totals. A field met again on the way then gets this record, perhaps still half
    // filled, instead of starting an endless recursion.
    m_fieldRecords.emplace(field, &record);
    record.name = m_arena.copyText(field->getFormulaForm());
    record.valueType = toRecordValueType(field->getValueType()).value_or(QPFValueType {});
    // Must be set before describeKind, which copies it into the detail of a formula.
    record.isConstant = field->isConstant();
    setLength(record, field->getValueSize());
    describeKind(record, *field);
    return &record;
}

// Records number the first values of an enumeration in an order of their own, and the others as the engine does.
template <typename Value>
static std::uint16_t toRecordCode(Value value, std::initializer_list<Value> first, Value last)
{
    // A listed value gets its position: with sum, average, maximum, minimum, count as the start of
    // the list, count gives 4. An unlisted one keeps its engine number if that lies above 0 and
    // not beyond last. The rest become 0, which is also the code of the first listed value.
    if (auto found = std::ranges::find(first, value); found != first.end())
        return static_cast<std::uint16_t>(found - first.begin());
    return value > Value {} && value <= last ? static_cast<std::uint16_t>(value) : 0;
}

// A field of none of these classes keeps the kind of a new record and gets no detail.
void ExportJobContext::describeKind(QPFFieldRecord& record, const RDFieldDefinition& field)
{
    if (const auto* formula = castTo<RDFormulaFieldDefinition>(&field)) {
        auto& detail = m_arena.make<QPFFormulaFieldRecord>();
        detail.text = m_arena.copyText(formula->getText());
        detail.isConstant = record.isConstant;
        record.kind = QPFFieldKind::formula;
        record.formula = &detail;
    } else if (const auto* summary = castTo<RDSummaryFieldDefinition>(&field)) {
        using enum RDSummaryOperation;
        auto& detail = m_arena.make<QPFSummaryFieldRecord>();
        detail.operation = toRecordCode(summary->getOperation(),
            {sum, average, maximum, minimum, count, sampleVariance, sampleStandardDeviation}, nthMostFrequent);
        // This is the recursive step that the early entry in m_fieldRecords guards. A summary
        // without a summarized field gets the text field for null.
        detail.field = getFieldRecord(summary->getSummarizedField());
        record.kind = QPFFieldKind::summary;
        record.summary = &detail;
    } else if (isA<RDSpecialVarFieldDefinition>(field)) {
        using enum RDSpecialVarFieldDefinition::Kind;
        auto& detail = m_arena.make<QPFSpecialFieldRecord>();
        // The kind arrives as a plain number, so it may be one the enumeration does not know;
        // toRecordCode turns that into 0, the code of pageNumber.
        detail.code = toRecordCode(static_cast<RDSpecialVarFieldDefinition::Kind>(field.getSpecialVariableKind()),
            {pageNumber, recordNumber, groupNumber, printDate, printTime, dataDate, dataTime, totalPageCount,
                modificationDate, modificationTime},
            contentLocale);
        record.kind = QPFFieldKind::special;
        record.special = &detail;
    } else if (const auto* name = castTo<RDGroupNameFieldDefinition>(&field)) {
        auto& detail = m_arena.make<QPFGroupNameFieldRecord>();
        detail.groupKind = toRecordCode(name->getGroupKind(), {}, RDGroupKind::crossTabRow);
        record.kind = QPFFieldKind::groupName;
        record.groupName = &detail;
    } else if (isA<RDPromptingVarFieldDefinition>(field)) {
        // The field says only that it is a parameter. Its values are in the list that
        // makeParameterListRecord builds for the report.
        record.kind = QPFFieldKind::parameter;
        record.empty = &m_arena.make<QPFEmptyRecord>();
    }
}
