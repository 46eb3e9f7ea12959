/*
 * Writes field objects to a report's record archive, reads them back, and writes the separate
 * records for page viewers. The field reference and the item counts go through storeField() and
 * loadField(); colour, format and highlighting items go through storeComponents() and
 * loadComponents(). The record has to be loaded first, because loadComponents() takes the value
 * type and the number of items from it. A reference that can't be resolved is kept in
 * m_unresolved, and storeField() writes it back unchanged. The page records are only written here.
 */
#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/paragraphs/RDParagraphElement.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "values/RDDefaultFieldFormats.h"

// --- The record

KTCode RDFieldObject::storeField(KTRecordArchive& archive) const
{
    const RDFieldDefinition* field = m_field.get();
    TRY(storeFieldRef(archive, field));
    // With five items of which three compare numbers, 3 and then 5 are written. A reader that
    // stops after the first count gets 3, while loadField() ends up with 5.
    auto itemsOfNumbers =
        std::ranges::count_if(m_highlighting, [](const auto& item) { return item->comparesNumbers(); });
    TRY(storeCount(archive, static_cast<std::size_t>(itemsOfNumbers), UINT16_MAX)); // all that old readers know
    TRY(storeCount(archive, m_highlighting.size(), UINT16_MAX));

    // Again, for fields that the reference doesn't identify for old readers.
    if (m_unresolved) {
        TRY(archive.store(true));
        TRY(archive.store(m_unresolved->index));
        TRY(archive.storeEnum(m_unresolved->kind));
        return archive.storeBlock(m_unresolved->tail.data(), m_unresolved->tail.size());
    }
    return storeTrueFieldPlace(archive, field);
}

// Reads what storeField() wrote and accepts a record that ends after either count. The second
// count overwrites the first, and loadComponents() uses up the result.
KTCode RDFieldObject::loadField(KTRecordArchive& archive)
{
    TRY(loadFieldRef(archive, m_field, &isA<RDFieldDefinition>));
    TRY(archive.loadCountOfRecords(m_storedItemCount));
    if (archive.getNBytesLeftInRecord() == 0)
        return success;
    TRY(archive.loadCountOfRecords(m_storedItemCount));
    if (archive.getNBytesLeftInRecord() == 0)
        return success;

    bool isNamedAgain = false;
    Unresolved reference {};
    // These three values are read before the flag is looked at, so a record that goes on past the
    // counts must hold them even when the flag is false.
    TRY(archive.load(isNamedAgain));
    TRY(archive.load(reference.index));
    TRY(archive.loadEnum(reference.kind));
    RDReportDefinition* report = getReport();
    if (!isNamedAgain || !report)
        return success;
    if (RDFieldDefinition* field = report->getFieldManager().getFieldByKindAndIndex(reference.kind, reference.index)) {
        m_field.set(field);
        return success;
    }
    // Without a match the rest of the record is kept as bytes, not interpreted, for storeField()
    // to write back. The field that loadFieldRef() set stays in place.
    reference.tail.resize(archive.getNBytesLeftInRecord());
    TRY(archive.loadBlock(reference.tail.data(), reference.tail.size()));
    m_unresolved = std::move(reference);
    return success;
}

KTRecordLayout RDFieldObject::layout()
{
    static constexpr KTRecordField fields[] = {
        baseRecord<RDFieldObject, RDReportObject>("object"),
        byHand<&RDFieldObject::storeField, &RDFieldObject::loadField>("field"),
    };
    return objectLayout(RecordType::fieldObject, 2, fields, RecordType::endOfFieldObject);
}

// The inner record has the type and the fields of a plain field object, but is nested in the
// cross-tab record that layout() describes.
KTRecordLayout RDFieldObjectInCrossTab::fieldLayout()
{
    static const KTRecordLayout layout {
        .type = RecordType::fieldObject, .level = 2, .fields = RDFieldObject::layout().fields};
    return layout;
}

KTRecordLayout RDFieldObjectInCrossTab::layout()
{
    static constexpr KTRecordField fields[] = {innerRecord<&RDFieldObjectInCrossTab::fieldLayout>("field")};
    return objectLayout(RecordType::crossTabFieldObject, 2, fields, RecordType::endOfCrossTabFieldObject);
}

// --- Components

static bool showsPercentage(const RDFieldObject& object)
{
    const auto* summary = castTo<RDSummaryFieldDefinition>(object.getFieldDefinition());
    return summary && summary->isPercentage() && !object.isInCrossTab();
}

// The usual percent sign isn't stored; it comes back with the field. Another one, or none, was chosen.
static RDFieldFormatInstance withoutPercentSign(const RDFieldFormatInstance& format)
{
    // Puts the usual sign on a copy. If that changes nothing, the format has the usual sign, which
    // can be left out; otherwise the format is returned as it is.
    RDFieldFormatInstance result = format;
    showPercentSign(result.number);
    if (result.number != format.number)
        return format;
    const RDDefaultFieldFormats& defaults = RDDefaultFieldFormats::getInstance();
    // The symbol takes the values of the plain number format, which lacksPercentSign() recognizes
    // on loading as long as that symbol isn't the percent sign.
    const RDNumericFieldFormatInstance& plain = defaults.getFieldFormatForValueType(RDValueType::number)->number;
    result.number.currencySymbol = plain.currencySymbol;
    result.number.currencyPosition = plain.currencyPosition;
    result.number.currencySymbolType = vxCSTNoSymbol;
    return result;
}

// The symbol type alone isn't enough: a format that hides the sign but still holds it as its
// symbol was stored that way by choice, and must not get it back.
static bool lacksPercentSign(const RDNumericFieldFormatInstance& format)
{
    return format.currencySymbolType == vxCSTNoSymbol
        && format.currencySymbol != RDNumericFieldFormatInstance::percentSign;
}

KTCode RDFieldObject::storeComponents(KTRecordArchive& archive) const
{
    TRY(RDReportObject::storeComponents(archive));
    TRY(m_fontColour.store(archive));
    if (showsPercentage(*this))
        TRY(m_fieldFormat.store(archive, withoutPercentSign(m_fieldFormat.get())));
    else
        TRY(m_fieldFormat.store(archive));
    for (const std::unique_ptr<HighlightingItem>& item : m_highlighting)
        TRY(item->store(archive));
    return success;
}

KTCode RDFieldObject::loadComponents(KTRecordArchive& archive)
{
    TRY(RDReportObject::loadComponents(archive));
    TRY(m_fontColour.load(archive));
    TRY(m_fieldFormat.load(archive));
    const RDValueType type = m_field ? m_field->getValueType() : RDValueType::string;
    if (m_field && m_fieldFormat.common->useSystemDefaults)
        RDDefaultFieldFormats::getInstance().applyUserDefaultFormat(m_fieldFormat.change(), type);
    (void)attachAllFormulas(); // a formula that doesn't compile is kept

    // The items are collected in a local list, so a failed load leaves m_highlighting as it was.
    // followFieldsOf() has to see them before they are moved away.
    std::vector<std::unique_ptr<HighlightingItem>> items;
    for (; m_storedItemCount > 0; --m_storedItemCount)
        items.push_back(TRY(HighlightingItem::loadNext(archive, type)));
    followFieldsOf(items);
    m_highlighting = std::move(items);
    // Counterpart of withoutPercentSign() in storeComponents().
    if (showsPercentage(*this) && lacksPercentSign(m_fieldFormat.number.get()))
        showPercentSign(m_fieldFormat.number.change());
    // With an unresolved reference the format isn't fitted, because m_field is then not the field
    // that the format was made for.
    if (m_field && isResolved())
        m_fieldFormat.fitTo(getFormatBasis());
    return success;
}

void RDFieldObject::dumpComponents(KTString& out) const
{
    out += u"shows ";
    dumpFieldRef(out, m_field.get());
    out += isResolved() ? u"\n" : u" in place of an unknown field\n";
    RDReportObject::dumpComponents(out);
    m_fontColour.dump(out);
    m_fieldFormat.dump(out);
    for (const std::unique_ptr<HighlightingItem>& item : m_highlighting)
        out += u"highlighted when " + item->getConditionText() + u"\n";
}

// The grid decides on the size, and names its objects itself.
KTCode RDFieldObjectInCrossTab::loadComponents(KTRecordArchive& archive)
{
    TRY(RDFieldObject::loadComponents(archive));
    // Done last, so that nothing the base class loads can undo it.
    m_objectFormat.change().canGrow = false;
    internalSetName({});
    return success;
}

// --- For page viewers

static std::uint8_t pageKindOf(const RDFieldDefinition* field)
{
    if (!field)
        return 0;
    // Only the listed kinds keep their own code; others count as 0, the same as no field.
    switch (field->getFieldKindCode()) {
    case RDFieldKind::formula:
    case RDFieldKind::promptingVar:
    case RDFieldKind::olapDimension:
    case RDFieldKind::olapGeneration:
    case RDFieldKind::olapGridSummary:
    case RDFieldKind::runningTotal:
        return static_cast<std::uint8_t>(field->getFieldKindCode());
    default:
        return 0;
    }
}

KTString RDFieldObject::getPageFieldName() const { return m_field ? m_field->getFormulaName() : KTString(); }

RDValueType RDFieldObject::getPageValueType() const { return m_field ? m_field->getValueType() : RDValueType::string; }

std::uint8_t RDFieldObject::getPageKind() const
{
    // The kind code must stay below 0x10, or it would run into the flags. A constant print-time
    // field of a kind that pageKindOf() doesn't list gives 0 | 0x10 | 0x20 = 0x30.
    constexpr int constant = 0x10, printTime = 0x20, auxiliary = 0x40;
    int kind = pageKindOf(m_field.get());
    if (m_field && m_field->isConstant())
        kind |= constant;
    if (m_field && m_field->isPrintTime())
        kind |= printTime;
    if (m_objectFormat->auxFlag1)
        kind |= auxiliary;
    return static_cast<std::uint8_t>(kind);
}

static KTCode storePageOperand(KTRecordArchive& archive, const RDFieldDefinition* field)
{
    // A missing field is written as an empty name and kind 0. The parameter follows only when the
    // operand is itself a summary.
    TRY(archive.store(field ? field->getFormulaName() : KTString()));
    TRY(archive.store(pageKindOf(field)));
    const auto* summary = castTo<RDSummaryFieldDefinition>(field);
    return summary ? archive.storeCompressed(summary->getOperationParameter()) : success;
}

KTCode RDFieldObject::storePageSummary(KTRecordArchive& archive) const
{
    // Operation and flag share one byte: operation 5 with a second field gives 0x15. The test for
    // a parameter uses the operation without the flag, so 1 matches with or without a second
    // field.
    constexpr int hasSecondField = 0x10, withParameter = 1;
    const auto* summary = castTo<RDSummaryFieldDefinition>(m_field.get());
    if (!summary)
        return success;
    const RDFieldDefinition* second = summary->getSecondField();
    auto operation = static_cast<int>(summary->getOperation());
    TRY(archive.store(static_cast<std::uint8_t>(operation | (second ? hasSecondField : 0))));
    if (operation == withParameter) {
        TRY(archive.storeEnum(summary->getOperation()));
        TRY(archive.storeCompressed(summary->getOperationParameter()));
    }
    TRY(storePageOperand(archive, summary->getSummarizedField()));
    return second ? storePageOperand(archive, second) : success;
}

std::optional<KTRecordLayout> RDFieldObject::getPageLayout() const
{
    static constexpr KTRecordField fields[] = {
        boundsField(),
        written<&RDFieldObject::getPageFieldName>("field"),
        written<&RDFieldObject::getPageValueType>("valueType"),
        written<&RDFieldObject::getPageKind>("kind"),
        written<&RDFieldObject::getPageToolTip>("toolTip"),
        written<&RDFieldObject::getPageName>("name"),
        writtenByHand<&RDFieldObject::storePageSummary>("summary"),
    };
    return KTRecordLayout {.type = PageRecordType::fieldObject, .version = 0x0550, .level = 2, .fields = fields};
}
