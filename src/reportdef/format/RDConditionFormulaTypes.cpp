#include "reportdef/format/RDConditionFormulaTypes.h"

#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDFormulaFieldDefinition.h"
#include "reportdef/format/RDFormatOptionsBase.h"
#include "reportdef/report/RDReport.h"

// clang-format off
static constexpr RDConditionFormulaRow rows[] = {
    {RDConditionFormulaType {20}, u"BooleanOutputType", 15, 15, 21},
    {RDConditionFormulaType {40}, u"LeftLineStyle", 41, 41, 5},
    {RDConditionFormulaType {41}, u"RightLineStyle", 42, 42, 5},
    {RDConditionFormulaType {42}, u"TopLineStyle", 43, 43, 5},
    {RDConditionFormulaType {43}, u"BottomLineStyle", 44, 44, 5},
    {RDConditionFormulaType {44}, u"HasDropShadow", 47, 47, 22},
    {RDConditionFormulaType {45}, u"BackColor", 49, 49, 2},
    {RDConditionFormulaType {46}, u"BorderColor", 48, 48, 1},
    {RDConditionFormulaType {47}, u"EnableTightHorizontal", 45, 45, 22},
    {RDConditionFormulaType {60}, u"Suppress", 52, 52, 22},
    {RDConditionFormulaType {61}, u"KeepTogether", 55, 55, 22},
    {RDConditionFormulaType {62}, u"CloseAtPageBreak", 56, 56, 22},
    {RDConditionFormulaType {63}, u"HorAlignment", 53, 53, 3},
    {RDConditionFormulaType {64}, u"CanGrow", 57, 57, 22},
    {RDConditionFormulaType {65}, u"ToolTipText", 58, 58, 23},
    {RDConditionFormulaType {67}, u"HyperLink", 76, 76, 23},
    {RDConditionFormulaType {68}, u"CssClass", 87, 87, 23},
    {RDConditionFormulaType {69}, u"DeltaX", 91, 91, 24},
    {RDConditionFormulaType {70}, u"DeltaWidth", 92, 92, 24},
    {RDConditionFormulaType {80}, u"SuppressIfDuplicated", 1, 1, 22},
    {RDConditionFormulaType {100}, u"DecimalPlaces", 6, 6, 24},
    {RDConditionFormulaType {101}, u"RoundingType", 7, 7, 24},
    {RDConditionFormulaType {102}, u"UseLeadingZero", 5, 5, 22},
    {RDConditionFormulaType {103}, u"NegativeType", 3, 3, 18},
    {RDConditionFormulaType {104}, u"CurrencySymbolType", 8, 8, 20},
    {RDConditionFormulaType {105}, u"SuppressIfZero", 2, 2, 22},
    {RDConditionFormulaType {106}, u"ThousandsSeparators", 4, 4, 22},
    {RDConditionFormulaType {107}, u"ThousandSymbol", 11, 11, 23},
    {RDConditionFormulaType {108}, u"DecimalSymbol", 12, 12, 23},
    {RDConditionFormulaType {109}, u"CurrencySymbol", 13, 13, 23},
    {RDConditionFormulaType {110}, u"UseOneSymbolPerPage", 9, 9, 22},
    {RDConditionFormulaType {111}, u"CurrencyPositionType", 10, 10, 19},
    {RDConditionFormulaType {112}, u"DisplayReverseSign", 79, 79, 22},
    {RDConditionFormulaType {114}, u"AllowFieldClipping", 14, 14, 22},
    {RDConditionFormulaType {120}, u"YearType", 18, 18, 7},
    {RDConditionFormulaType {121}, u"MonthType", 19, 19, 8},
    {RDConditionFormulaType {122}, u"DayType", 20, 20, 9},
    {RDConditionFormulaType {123}, u"DateWindowsDefaultType", 16, 16, 11},
    {RDConditionFormulaType {124}, u"DateOrder", 17, 17, 6},
    {RDConditionFormulaType {125}, u"LeadingDayType", 23, 23, 10},
    {RDConditionFormulaType {126}, u"LeadingDaySeparator", 24, 24, 23},
    {RDConditionFormulaType {127}, u"LeadingDayPosition", 75, 75, 27},
    {RDConditionFormulaType {128}, u"DateFirstSeparator", 21, 21, 23},
    {RDConditionFormulaType {129}, u"DateSecondSeparator", 22, 22, 23},
    {RDConditionFormulaType {130}, u"DateEraType", 71, 71, 25},
    {RDConditionFormulaType {131}, u"DateCalendarType", 72, 72, 26},
    {RDConditionFormulaType {132}, u"DatePrefixSeparator", 73, 73, 23},
    {RDConditionFormulaType {133}, u"DateSuffixSeparator", 74, 74, 23},
    {RDConditionFormulaType {134}, u"LeadingDayEnclosure", 78, 78, 29},
    {RDConditionFormulaType {140}, u"DateTimeOrder", 34, 34, 17},
    {RDConditionFormulaType {141}, u"DateTimeSeparator", 35, 35, 23},
    {RDConditionFormulaType {160}, u"TimeBase", 25, 25, 12},
    {RDConditionFormulaType {161}, u"AmPmType", 26, 26, 16},
    {RDConditionFormulaType {162}, u"HourType", 27, 27, 13},
    {RDConditionFormulaType {163}, u"MinuteType", 28, 28, 14},
    {RDConditionFormulaType {164}, u"SecondType", 29, 29, 15},
    {RDConditionFormulaType {165}, u"PmString", 33, 33, 23},
    {RDConditionFormulaType {166}, u"AmString", 32, 32, 23},
    {RDConditionFormulaType {167}, u"MinuteSecondSeparator", 31, 31, 23},
    {RDConditionFormulaType {168}, u"HourMinuteSeparator", 30, 30, 23},
    {RDConditionFormulaType {180}, u"FontColor", 69, 69, 1},
    {RDConditionFormulaType {181}, u"Font", 69, 85, 35},
    {RDConditionFormulaType {182}, u"FontStyle", 69, 84, 34},
    {RDConditionFormulaType {183}, u"FontSize", 69, 81, 31},
    {RDConditionFormulaType {184}, u"FontStrikeOut", 69, 82, 32},
    {RDConditionFormulaType {185}, u"FontUnderLine", 69, 83, 33},
    {RDConditionFormulaType {200}, u"TextFormat", 77, 77, 28},
    {RDConditionFormulaType {220}, u"CaptionFormula", 70, 70, 23},
    {RDConditionFormulaType {221}, u"DrillDownTabTextFormula", 70, 86, 23},
};
// clang-format on

std::span<const RDConditionFormulaRow> getConditionFormulaRows() { return rows; }

const RDConditionFormulaRow* findConditionFormulaRow(RDConditionFormulaType type)
{
    auto found = std::ranges::find(rows, type, &RDConditionFormulaRow::type);
    return found == std::end(rows) ? nullptr : &*found;
}

std::optional<RDConditionFormulaType> conditionFormulaTypeFromPropertyName(std::u16string_view name)
{
    auto found = std::ranges::find_if(
        rows, [&](const RDConditionFormulaRow& row) { return KTString(row.name).equalsNoCase(name); });
    return found == std::end(rows) ? std::nullopt : std::optional(found->type);
}

// --- Formulas of a format

static const RDConditionFormulaRow* findRowOf(const RDFormatOptionsBase& format, RDConditionFormulaType type)
{
    const RDConditionFormulaRow* row = findConditionFormulaRow(type);
    return row && getFormattingFormulaFamily(row->slotKind) == format.getFamily() ? row : nullptr;
}

RDFormulaFieldDefinition* getConditionFormula(const RDFormatOptionsBase& format, RDConditionFormulaType type)
{
    const RDConditionFormulaRow* row = findRowOf(format, type);
    return row ? format.getConditionFormula(row->slotKind) : nullptr;
}

RDFormulaFieldDefinition& giveConditionFormulaText(const RDConditionFormulaRow& row, RDFormulaFieldDefinition* present,
    const KTString& text, FLSyntax syntax, RDFieldManager& manager)
{
    RDFormulaFieldDefinition* formula = present;
    if (!formula) {
        RDFormulaPurpose purpose {FLFormulaKind::formatting, row.resultKind, row.formattingKind};
        formula = &manager.createFormulaField({}, purpose);
    }
    formula->setFormulaText(text, syntax);
    if (present)
        (void)formula->check();
    return *formula;
}

KTCode setConditionFormulaText(RDFormatOptionsBase& format, RDConditionFormulaType type, const KTString& text,
    FLSyntax syntax, RDFieldManager& manager)
{
    const RDConditionFormulaRow* row = findRowOf(format, type);
    if (!row)
        return success;
    RDFormulaFieldDefinition* present = format.getConditionFormula(row->slotKind);
    KTString oldText = present ? present->getText() : KTString();
    RDFormulaFieldDefinition& formula = giveConditionFormulaText(*row, present, text, syntax, manager);
    if (!present)
        format.setConditionFormula(&formula, row->slotKind);

    RDReport* report = formula.getReport();
    if (report && format.getFamily() == RDFormatFamily::objectFormat) {
        report->setModified();
        report->sendChangeHint(RDChange::formulaText, {.field = &formula, .oldText = oldText});
    }
    return success;
}
