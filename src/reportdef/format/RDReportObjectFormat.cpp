/*
 * Describes the options of report objects by tables and keeps their values consistent after
 * formulas have run. The table of properties ties each option to its formula and its bits, the two
 * layouts write the values to report files and to pages, and a separate list gives the order of
 * the formula references in a file. Evaluation begins in the base class; formulasApplied then
 * corrects values that don't go together and notes what differs from the plain ones.
 */
#include "reportdef/format/RDReportObjectFormat.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "reportdef/format/RDPageTexts.h"
#include "reportdef/report/RDRecordFields.h"
#include "values/RDFormatProperty.h"

using Kind = RDFormattingKind;

using Format = RDReportObjectFormatInstance;

// --- Properties

// Formulas give it with decimals, in hundredths.
static constexpr RDFormatProperty rotationProperty()
{
    RDFormatProperty result = property<&Format::textRotation>("textRotation", 0x80, {Kind::rotation, 0x800000}, 0x10);
    // Gives the same unit that setNumber takes, so 270 degrees is read as 27000 and comes back as
    // 270.
    result.getNumber = [](const void* format) -> std::int64_t {
        return static_cast<const Format*>(format)->textRotation * 100;
    };
    // A result of 90 degrees arrives as 9000 and is kept as 90. The division drops decimals, so
    // 9050 gives 90 too.
    result.setNumber = [](void* format, std::int64_t hundredths) {
        static_cast<Format*>(format)->textRotation = static_cast<std::uint16_t>(hundredths / 100);
    };
    return result;
}

// In the order in which the formulas are evaluated.
static constexpr RDFormatProperty objectProperties[] = {
    property<&Format::visible>("visible", 0x1, flagCondition(Kind::suppressObject, 0x10000, &negateFlag), 0x1),
    property<&Format::horizontalAlignment>("horizontalAlignment", 0x2, {Kind::horizontalAlignment, 0x20000, 0, 8}, 0x8),
    property<&Format::keepTogether>("keepTogether", 0x8, flagCondition(Kind::keepObjectTogether, 0x80000)),
    property<&Format::splitAdornment>(
        "splitAdornment", 0x10, flagCondition(Kind::closeAtPageBreak, 0x100000, &negateFlag), 0x2),
    property<&Format::canGrow>("canGrow", 0x20, flagCondition(Kind::canGrow, 0x200000), 0x4),
    property<&Format::evaluatedToolTipText>("evaluatedToolTipText", 0, textCondition(Kind::toolTipText, 0x400000)),
    property<&Format::toolTipText>("toolTipText", 0x800),
    property<&Format::hyperlinkText>("hyperlinkText", 0x40, textCondition(Kind::hyperlinkText, 0x1000000)),
    property<&Format::hyperlinkType>("hyperlinkType", 0x40),
    rotationProperty(),
    property<&Format::cssClass>("cssClass", 0x100, textCondition(Kind::cssClass, 0x2000000), 0x20),
    property<&Format::displayString>("displayString", 0, textCondition(Kind::displayString, 0x4000000)),
    property<&Format::deltaX>("deltaX", 0, {Kind::deltaX, 0x8000000}),
    property<&Format::deltaWidth>("deltaWidth", 0, {Kind::deltaWidth, 0x10000000}),
    property<&Format::graphicLocation>("graphicLocation", 0, textCondition(Kind::graphicLocation, 0x20000000)),
    property<&Format::auxFlag1>("auxFlag1", 0x200),
    property<&Format::auxFlag2>("auxFlag2", 0x400),
    property<&Format::auxFlag3>("auxFlag3", 0x1000),
};

std::span<const RDFormatProperty> Format::getProperties() { return objectProperties; }

// The corrections come before the comparison, so that changedByFormulas describes the final values
// and not the raw results of the formulas.
void Format::formulasApplied(const Format& plain)
{
    setAlignment(horizontalAlignment);
    if (textRotation != 0)
        canGrow = false;
    // When the plain format may grow and a formula turns its text by 90 degrees, canGrow has just
    // become false, so the bits 0x10 for the rotation and 0x4 for growing are both added, which
    // makes 0x14.
    changedByFormulas |= findChanges(objectProperties, this, &plain);
}

// --- Storage

void Format::setAlignment(VXAlignment alignment)
{
    // Loading comes through here by the exchanged field of the layout, and formula results by
    // formulasApplied, so both obey the same range.
    horizontalAlignment = alignment < vxDefaultAlign || alignment > vxJustified ? vxDefaultAlign : alignment;
}

KTRecordLayout Format::layout()
{
    constexpr std::int32_t noVerticalAlignment = 6;
    // The order here is the order in the record, and the reserved entries hold the places of
    // values that this format doesn't keep. The display string, the graphic location, auxFlag1 and
    // auxFlag2 have no entry, so a report file doesn't carry them.
    static constexpr KTRecordField fields[] = {
        stored<&Format::visible>("visible"),
        exchanged<&Format::getStoredAlignment, &Format::setAlignment>("horizontalAlignment"),
        reserved<noVerticalAlignment>("verticalAlignment"),
        stored<&Format::keepTogether>("keepTogether"),
        stored<&Format::splitAdornment>("splitAdornment"),
        stored<&Format::canGrow>("canGrow"),
        reservedText("evaluatedToolTipText"),
        stored<&Format::hyperlinkText>("hyperlinkText"),
        stored<&Format::textRotation>("textRotation"),
        stored<&Format::cssClass>("cssClass"),
        stored<&Format::auxWord1>("auxWord1"),
        stored<&Format::auxWord2>("auxWord2"),
        stored<&Format::toolTipText>("toolTipText"),
        stored<&Format::hyperlinkType>("hyperlinkType"),
        stored<&Format::auxValue>("auxValue"),
        stored<&Format::auxFlag3>("auxFlag3"),
    };
    return {.type = RecordType::objectFormatValues, .level = 4, .fields = fields};
}

KTRecordLayout Format::pageLayout()
{
    // Five flags share one field. The class is written as an index, so the archive must also be an
    // RDPageTexts, or storing fails with notSupported. The bits of changedByFormulas are written
    // here and not in the report file.
    static constexpr KTRecordField fields[] = {
        flagBits<Format, &Format::visible, &Format::splitAdornment, &Format::canGrow, &Format::auxFlag1,
            &Format::auxFlag2>("flags"),
        stored<&Format::horizontalAlignment>("horizontalAlignment"),
        compressed<&Format::textRotation>("textRotation"),
        sharedText<&Format::cssClass>("cssClass"),
        stored<&Format::changedByFormulas>("changedByFormulas"),
    };
    return {.type = PageRecordType::objectFormat, .version = 0x0550, .level = 2, .fields = fields};
}

// The reference for verticalAlignment is always empty.
static constexpr RDFormattingKind objectReferences[] = {Kind::suppressObject, Kind::horizontalAlignment,
    Kind::verticalAlignment, Kind::keepObjectTogether, Kind::closeAtPageBreak, Kind::canGrow, Kind::toolTipText,
    Kind::hyperlinkText, Kind::rotation, Kind::cssClass, Kind::displayString, Kind::deltaX, Kind::deltaWidth,
    Kind::graphicLocation};
// The values are followed by 14 references, though the table of properties has 13 formulas. The
// list is part of the file format: if a kind moved, references in existing files would be taken
// for the formula of another property.
static constexpr RDFormatRecord objectRecord {RecordType::objectFormat, 4, &Format::layout, objectReferences};

// --- The format

RDReportObjectFormat::RDReportObjectFormat()
    : RDConditionalFormat(RDFormatFamily::objectFormat, objectRecord)
{
}

RDReportObjectFormat::RDReportObjectFormat(const RDReportObjectFormat& other)
    : RDConditionalFormat(other, objectRecord)
{
}

RDReportObjectFormat& RDReportObjectFormat::operator=(const RDReportObjectFormat& other)
{
    // The base class deletes its assignment operator, so values and formulas are taken over by
    // this call.
    assign(other);
    return *this;
}

void RDReportObjectFormat::setHyperlinkType(VXHyperlinkType type)
{
    change().hyperlinkType = type;
    if (type == vxHyperlinkUndefined) {
        change().hyperlinkText.clear();
        // If the formula stayed, it could still supply a link text for an object that no longer
        // has a link.
        m_formulas.set(Kind::hyperlinkText, nullptr);
    }
}

bool RDReportObjectFormat::hasValueDependentConditions() const
{
    return std::ranges::any_of(objectProperties, [&](const RDFormatProperty& property) {
        const RDFormattingKind kind = property.formula.kind;
        // The test for code comes first, so the pointer is followed only for a kind that has a
        // formula.
        return m_formulas.hasCode(kind) && m_formulas.get(kind)->has(FLDependency::currentFieldValue);
    });
}

KTResult<RDReportObjectFormat::Values> RDReportObjectFormat::evaluateConditionFormulas(
    const RDEvaluation& evaluation) const
{
    Values values = TRY(RDConditionalFormat::evaluateConditionFormulas(evaluation));
    // In a format that has formulas, rotated text never grows, even when they change nothing.
    const bool growsRotated = values->canGrow && values->textRotation != 0;
    // Most results need no correction and are returned as they are. Without a record or without
    // formulas the values stay plain, even if they combine growing with rotation.
    if (!growsRotated || !evaluation.record || !m_formulas.hasCode())
        return values;
    // The correction is made in a copy, so other holders of the evaluated values don't see them
    // change.
    auto changed = std::make_shared<Format>(*values);
    // With plain values of 90 degrees and canGrow true, this turns canGrow off and adds the bit
    // 0x4, just as if a formula had done it.
    changed->formulasApplied(get());
    return Values(std::move(changed));
}
