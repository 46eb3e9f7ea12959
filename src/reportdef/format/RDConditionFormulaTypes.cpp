/*
 * Connects the public types of condition formulas with the names, formatting kinds and result
 * kinds used inside the report definition. One constant table holds these links, and the lookups
 * search it by type or by property name. A row found that way is what giveConditionFormulaText()
 * needs to create a formula field with the right purpose, or it puts new text into the field that
 * is already there. The table is never changed, so the lookups need no preparation and keep no
 * state.
 */
#include "reportdef/format/RDConditionFormulaTypes.h"

#include "interfaces/Enumerations.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

using Kind = RDFormattingKind;
using Result = RDResultKind;

// A row holds the public type, the property's name, the formatting kind, the kind of result and,
// for some, another kind that takes the first one's place in the formula's purpose. The font rows
// for name, style, size, strikeout and underline use fontColour there, and the row for the
// drill-down tab text uses onDemandCaption. Both searches stop at the first match, so a type or a
// name that appeared twice would hide the later row. Names can't be derived from the kinds:
// backgroundColour goes with BackColor and horizontalAlignment with HorAlignment.
static constexpr RDConditionFormulaRow rows[] = {
    {vxOutputFormatConditionFormulaType, u"BooleanOutputType", Kind::booleanOutputType, Result::booleanOutputType},
    {vxLeftLineStyleConditionFormulaType, u"LeftLineStyle", Kind::leftLineStyle, Result::lineStyle},
    {vxRightLineStyleConditionFormulaType, u"RightLineStyle", Kind::rightLineStyle, Result::lineStyle},
    {vxTopLineStyleConditionFormulaType, u"TopLineStyle", Kind::topLineStyle, Result::lineStyle},
    {vxBottomLineStyleConditionFormulaType, u"BottomLineStyle", Kind::bottomLineStyle, Result::lineStyle},
    {vxHasDropShadowConditionFormulaType, u"HasDropShadow", Kind::dropShadow, Result::boolean},
    {vxBackgroundColorConditionFormulaType, u"BackColor", Kind::backgroundColour, Result::backgroundColour},
    {vxBorderColorConditionFormulaType, u"BorderColor", Kind::borderColour, Result::colour},
    {vxTightHorizontalConditionFormulaType, u"EnableTightHorizontal", Kind::tightHorizontal, Result::boolean},
    {vxEnableSuppressConditionFormulaType, u"Suppress", Kind::suppressObject, Result::boolean},
    {vxEnableKeepTogetherConditionFormulaType, u"KeepTogether", Kind::keepObjectTogether, Result::boolean},
    {vxEnableCloseAtPageBreakConditionFormulaType, u"CloseAtPageBreak", Kind::closeAtPageBreak, Result::boolean},
    {vxHorizontalAlignmentConditionFormulaType, u"HorAlignment", Kind::horizontalAlignment,
        Result::horizontalAlignment},
    {vxEnableCanGrowConditionFormulaType, u"CanGrow", Kind::canGrow, Result::boolean},
    {vxToolTipTextConditionFormulaType, u"ToolTipText", Kind::toolTipText, Result::text},
    {vxHyperLinkConditionFormulaType, u"HyperLink", Kind::hyperlinkText, Result::text},
    {vxCssClassConditionFormulaType, u"CssClass", Kind::cssClass, Result::text},
    {vxDeltaXConditionFormulaType, u"DeltaX", Kind::deltaX, Result::number},
    {vxDeltaWidthConditionFormulaType, u"DeltaWidth", Kind::deltaWidth, Result::number},
    {vxSuppressIfDuplicatedConditionFormulaType, u"SuppressIfDuplicated", Kind::suppressIfDuplicated, Result::boolean},
    {vxNDecimalPlacesConditionFormulaType, u"DecimalPlaces", Kind::decimalPlaces, Result::number},
    {vxRoundingFormatConditionFormulaType, u"RoundingType", Kind::roundingType, Result::number},
    {vxEnableUseLeadZeroConditionFormulaType, u"UseLeadingZero", Kind::useLeadingZero, Result::boolean},
    {vxNegativeFormatConditionFormulaType, u"NegativeType", Kind::negativeType, Result::negativeType},
    {vxCurrencySymbolFormatConditionFormulaType, u"CurrencySymbolType", Kind::currencySymbolType,
        Result::currencySymbolType},
    {vxEnableSuppressIfZeroConditionFormulaType, u"SuppressIfZero", Kind::suppressIfZero, Result::boolean},
    {vxThousandsSeparatorConditionFormulaType, u"ThousandsSeparators", Kind::useThousandsSeparators, Result::boolean},
    {vxThousandSymbolConditionFormulaType, u"ThousandSymbol", Kind::thousandSymbol, Result::text},
    {vxDecimalSymbolConditionFormulaType, u"DecimalSymbol", Kind::decimalSymbol, Result::text},
    {vxCurrencySymbolConditionFormulaType, u"CurrencySymbol", Kind::currencySymbol, Result::text},
    {vxHasOneSymbolPerPageConditionFormulaType, u"UseOneSymbolPerPage", Kind::oneSymbolPerPage, Result::boolean},
    {vxCurrencyPositionConditionFormulaType, u"CurrencyPositionType", Kind::currencyPosition, Result::currencyPosition},
    {vxDisplayReverseSignConditionFormulaType, u"DisplayReverseSign", Kind::reverseSign, Result::boolean},
    {vxAllowFieldClippingConditionFormulaType, u"AllowFieldClipping", Kind::allowFieldClipping, Result::boolean},
    {vxYearFormatConditionFormulaType, u"YearType", Kind::yearType, Result::yearType},
    {vxMonthFormatConditionFormulaType, u"MonthType", Kind::monthType, Result::monthType},
    {vxDayFormatConditionFormulaType, u"DayType", Kind::dayType, Result::dayType},
    {vxWindowsDefaultTypeConditionFormulaType, u"DateWindowsDefaultType", Kind::windowsDefaultType,
        Result::windowsDefaultType},
    {vxDateOrderConditionFormulaType, u"DateOrder", Kind::dateOrder, Result::dateOrder},
    {vxDayOfWeekTypeConditionFormulaType, u"LeadingDayType", Kind::dayOfWeekType, Result::dayOfWeekType},
    {vxDayOfWeekSeparatorConditionFormulaType, u"LeadingDaySeparator", Kind::dayOfWeekSeparator, Result::text},
    {vxDayOfWeekPositionConditionFormulaType, u"LeadingDayPosition", Kind::dayOfWeekPosition,
        Result::dayOfWeekPosition},
    {vxDateFirstSeparatorConditionFormulaType, u"DateFirstSeparator", Kind::dateFirstSeparator, Result::text},
    {vxDateSecondSeparatorConditionFormulaType, u"DateSecondSeparator", Kind::dateSecondSeparator, Result::text},
    {vxEraTypeConditionFormulaType, u"DateEraType", Kind::eraType, Result::eraType},
    {vxCalendarTypeConditionFormulaType, u"DateCalendarType", Kind::calendarType, Result::calendarType},
    {vxDatePrefixSeparatorConditionFormulaType, u"DatePrefixSeparator", Kind::datePrefixSeparator, Result::text},
    {vxDateSuffixSeparatorConditionFormulaType, u"DateSuffixSeparator", Kind::dateSuffixSeparator, Result::text},
    {vxDayOfWeekEnclosureConditionFormulaType, u"LeadingDayEnclosure", Kind::dayOfWeekEnclosure,
        Result::dayOfWeekEnclosure},
    {vxDateTimeOrderConditionFormulaType, u"DateTimeOrder", Kind::dateTimeOrder, Result::dateTimeOrder},
    {vxDateTimeSeparatorConditionFormulaType, u"DateTimeSeparator", Kind::dateTimeSeparator, Result::text},
    {vxTimeBaseConditionFormulaType, u"TimeBase", Kind::timeBase, Result::timeBase},
    {vxAMPMFormatConditionFormulaType, u"AmPmType", Kind::amPmType, Result::amPmType},
    {vxHourFormatConditionFormulaType, u"HourType", Kind::hourType, Result::hourType},
    {vxMinuteFormatConditionFormulaType, u"MinuteType", Kind::minuteType, Result::minuteType},
    {vxSecondFormatConditionFormulaType, u"SecondType", Kind::secondType, Result::secondType},
    {vxPMStringConditionFormulaType, u"PmString", Kind::pmString, Result::text},
    {vxAMStringConditionFormulaType, u"AmString", Kind::amString, Result::text},
    {vxMinuteSecondSeparatorConditionFormulaType, u"MinuteSecondSeparator", Kind::minuteSecondSeparator, Result::text},
    {vxHourMinuteSeparatorConditionFormulaType, u"HourMinuteSeparator", Kind::hourMinuteSeparator, Result::text},
    {vxColorConditionFormulaType, u"FontColor", Kind::fontColour, Result::colour},
    {vxFontConditionFormulaType, u"Font", Kind::fontName, Result::fontName, Kind::fontColour},
    {vxFontStyleConditionFormulaType, u"FontStyle", Kind::fontStyle, Result::fontStyle, Kind::fontColour},
    {vxFontSizeConditionFormulaType, u"FontSize", Kind::fontSize, Result::fontSize, Kind::fontColour},
    {vxFontStrikeOutConditionFormulaType, u"FontStrikeOut", Kind::fontStrikeOut, Result::fontStrikeOut,
        Kind::fontColour},
    {vxFontUnderLineConditionFormulaType, u"FontUnderLine", Kind::fontUnderline, Result::fontUnderline,
        Kind::fontColour},
    {vxTextInterpretationConditionFormulaType, u"TextFormat", Kind::textInterpretation, Result::textInterpretation},
    {vxCaptionConditionFormulaType, u"CaptionFormula", Kind::onDemandCaption, Result::text},
    {vxDrillDownTabTextConditionFormulaType, u"DrillDownTabTextFormula", Kind::subreportTabText, Result::text,
        Kind::onDemandCaption},
};

// The span refers to the constant table itself, so it stays valid while the program runs, and
// callers may keep it or pointers to its rows.
std::span<const RDConditionFormulaRow> getConditionFormulaRows() { return rows; }

// Returns null for a type that has no row, so callers must test the result before they use it.
const RDConditionFormulaRow* findConditionFormulaRow(RDConditionFormulaType type)
{
    // Goes through the rows from the start and compares their type member. The order of the rows
    // therefore doesn't have to follow the enumeration's.
    auto found = std::ranges::find(rows, type, &RDConditionFormulaRow::type);
    // Turns the iterator into a pointer to the row in the table, not to a copy.
    return found == std::end(rows) ? nullptr : &*found;
}

// Upper and lower case don't matter, but the whole name has to match: "backcolor" finds the row of
// BackColor, while "Back" finds nothing.
std::optional<RDConditionFormulaType> conditionFormulaTypeFromPropertyName(std::u16string_view name)
{
    // The row's name is put into a KTString for each comparison, because that class has the
    // comparison without case.
    auto found = std::ranges::find_if(
        rows, [&](const RDConditionFormulaRow& row) { return KTString(row.name).equalsNoCase(name); });
    // Wrapping the type in an optional gives both branches a common type, which nullopt and a bare
    // enumeration value wouldn't have.
    return found == std::end(rows) ? std::nullopt : std::optional(found->type);
}

// Sets the text of a condition formula and creates its field first if present is null. The
// returned reference is then the caller's way to the new field, as nothing here attaches it to an
// object. For a field that exists the row isn't read, so its purpose stays what it was.
RDFormulaFieldDefinition& giveConditionFormulaText(const RDConditionFormulaRow& row, RDFormulaFieldDefinition* present,
    const KTString& text, FLSyntax syntax, RDFieldManager& manager)
{
    RDFormulaFieldDefinition* formula = present;
    if (!formula) {
        // The row's replacement kind goes into the purpose if it has one, otherwise its own kind.
        // For FontSize that is fontColour together with the result kind fontSize; for
        // LeftLineStyle it is leftLineStyle itself. The kind of result always comes from the row
        // directly, so sharing a kind for the purpose doesn't change what the formula has to
        // return.
        const RDFormulaPurpose purpose {FLFormulaKind::formatting, row.resultKind, row.namedAs.value_or(row.kind)};
        // The manager hands out a reference, and this function just keeps its address and never
        // deletes the field.
        formula = &manager.createFormulaField({}, purpose);
    }
    // Both cases meet here, so new and existing fields get their text and syntax in the same way.
    // It has to come before the check, which would otherwise see the previous text.
    formula->setFormulaText(text, syntax);
    // The check's result is dropped on purpose: text with errors stays in the field, and the
    // caller gets no failure from here. A field that was just created is returned without having
    // been checked.
    if (present)
        (void)formula->check();
    return *formula;
}
