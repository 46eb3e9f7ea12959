/*
 * Copies fonts, object formats and field formats between report definitions and the properties of
 * an outside object model. The public entry points hand a raw dispatch pointer to runExchange,
 * which calls a lambda with the wrapped model and gives back the result. Fonts and object formats
 * have separate export and import functions, which must agree on property names and codes. Field
 * formats have one list of properties for each part, used with writerOf to save and readerOf to
 * load. Failures are recorded on the model objects, so the imports read several properties first
 * and check hasFailed before they apply what depends on them.
 */
#include "reportdef/designers/interchange/RDFormatInterchange.h"

#include "ktlib/base/KTNumber.h"
#include "ktlib/drawing/FontManager.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/format/RDFieldFormat.h"
#include "reportdef/format/RDFontColour.h"
#include "reportdef/format/RDReportObjectFormat.h"

// The range check comes before the cast, so a code from outside that the enumeration doesn't cover
// becomes the default alignment.
VXAlignment horizontalAlignmentFromObjectModel(std::int32_t alignment)
{
    return alignment >= vxLeftAlign && alignment <= vxJustified ? static_cast<VXAlignment>(alignment) : vxDefaultAlign;
}

// Takes a plain integer because it also accepts 7, which has no counterpart in the model and is
// exported as horizontally centred. Other values go through the same range check as an import.
std::int32_t horizontalAlignmentToObjectModel(std::int32_t alignment)
{
    constexpr std::int32_t verticallyCentred = 7;
    return alignment == verticallyCentred ? vxHorCenterAlign : horizontalAlignmentFromObjectModel(alignment);
}

VXAlignment importAlignment(const RDModelObject& model, VXAlignment unchanged)
{
    std::int32_t alignment = 0;
    model.get(u"Alignment", alignment);
    // hasFailed concerns the model, not just this read, so a failure recorded before the call also
    // keeps the old alignment.
    return model.hasFailed() ? unchanged : horizontalAlignmentFromObjectModel(alignment);
}

// --- Font and colour

static constexpr std::pair<std::u16string_view, std::uint32_t> modelFontStyles[] = {
    {u"Italic", KTFontDesc::italic}, {u"Underline", KTFontDesc::underline}, {u"Strikethrough", KTFontDesc::strikeOut}};

void exportFontColour(const RDFontColour& fontColour, const RDModelObject& model)
{
    // Checked before anything is created or written, so a missing font leaves the model as it was.
    if (!fontColour.getFont())
        return model.fail(plat::E_FAIL);
    const KTFontDesc& description = fontColour.getFont()->getFontDesc();
    const RDModelObject font = model.create(modelClasses::font);
    model.put(u"Font", font);
    model.put(u"Color", fontColour.getColour());
    font.put(u"Name", description.face);
    // The size travels as a currency amount, which counts ten-thousandths. The import converts it
    // back with CyToTwips.
    font.put(u"Size", plat::Currency {TwipsToCy(description.size)});
    for (const auto& [name, bit] : modelFontStyles)
        font.put(name, (description.style & bit) != 0);
    // Bold is not among modelFontStyles. It reaches the model through the weight alone, and the
    // import derives the style bit from it again.
    font.put(u"Weight", description.weight);
    font.put(u"Charset", plat::defaultCharacterSet);
}

// Collects the whole description first and changes fontColour only after the check for failures,
// so an unreadable font leaves the old font and colour in place.
void importFontColour(RDFontColour& fontColour, const RDModelObject& model, FontManager& fonts,
    std::uint32_t keptAttributes, RDImportColour importsColour)
{
    const RDModelObject font = model.getObject(u"Font");
    KTFontDesc description;
    // Names the attributes that this description supplies: face, size and styles.
    description.mask = KTFontDesc::faceName | KTFontDesc::fontSize | KTFontDesc::styles;
    font.get(u"Name", description.face);
    plat::Currency size;
    font.get(u"Size", size);
    description.size = CyToTwips(size.tenThousandths);
    for (const auto& [name, bit] : modelFontStyles) {
        bool isSet = false;
        font.get(name, isSet);
        description.style |= isSet ? bit : 0;
    }
    font.get(u"Weight", description.weight);
    // Must follow the reading of the weight, and precede the merge, which works on the finished
    // style bits.
    description.style |= description.isBold() ? KTFontDesc::bold : 0;
    if (model.hasFailed())
        return;

    // The attributes in keptAttributes come from the current font. Without a current font there is
    // nothing to keep, and the description is used as it was read.
    if (fontColour.getFont())
        description.merge(fontColour.getFont()->getFontDesc(), keptAttributes);
    fontColour.setFont(fonts.findFont(description));
    // Starts from the current colour, so that setting it below changes nothing when the caller
    // doesn't want the colour imported.
    std::uint32_t colour = fontColour.getColour();
    if (importsColour == RDImportColour::yes)
        model.get(u"Color", colour);
    fontColour.setColour(colour);
}

plat::HResult exportToFontColorObject(const RDFontColour& fontColour, plat::IDispatch* model)
{
    // The second argument of runExchange is the result for a null model. The object format
    // functions pass E_POINTER instead, and callers can see the difference.
    return runExchange(model, plat::E_INVALIDARG, [&](const auto& object) { exportFontColour(fontColour, object); });
}

plat::HResult importFromFontColorObject(RDFontColour& fontColour, plat::IDispatch* model, FontManager& fonts,
    std::uint32_t keptAttributes, RDImportColour importsColour)
{
    return runExchange(model, plat::E_INVALIDARG,
        [&](const auto& object) { importFontColour(fontColour, object, fonts, keptAttributes, importsColour); });
}

// --- The format of an object

namespace {

// Ties each formatting formula to its fixed place in the model's collection. The index is written
// out because the rows don't follow its order and 6 is not used. resultKind matters only to the
// import, which needs it to create the formula field.
constexpr struct {
    std::int32_t index; // in the model's collection
    RDFormattingKind kind;
    RDResultKind resultKind;
} modelConditions[] = {
    {2, RDFormattingKind::closeAtPageBreak, RDResultKind::boolean},
    {0, RDFormattingKind::suppressObject, RDResultKind::boolean},
    {3, RDFormattingKind::horizontalAlignment, RDResultKind::horizontalAlignment},
    {1, RDFormattingKind::keepObjectTogether, RDResultKind::boolean},
    {4, RDFormattingKind::canGrow, RDResultKind::boolean},
    {5, RDFormattingKind::toolTipText, RDResultKind::text},
    {7, RDFormattingKind::hyperlinkText, RDResultKind::text},
    {8, RDFormattingKind::cssClass, RDResultKind::text},
    {9, RDFormattingKind::displayString, RDResultKind::text},
    {10, RDFormattingKind::deltaX, RDResultKind::number},
    {11, RDFormattingKind::deltaWidth, RDResultKind::number},
};

// These numbers are stored in the model, so they must not change.
enum class ModelSyntax : std::int32_t { vortane = 1, basic = 2 };
// The position is the code: 0 stands for 0 degrees, 1 for 90 and 2 for 270. Reordering the array
// would change the meaning of models already written.
constexpr std::uint16_t modelRotations[] = {0, 90, 270}; // by their codes

} // namespace

void exportObjectFormat(const RDReportObjectFormat& format, const RDModelObject& model)
{
    model.put(u"Alignment", horizontalAlignmentToObjectModel(format->horizontalAlignment));
    model.put(u"ToolTipText", format->toolTipText);
    // The model stores the opposite of our flag; the import turns it round again.
    model.put(u"Suppress", !format->visible);
    model.put(u"KeepTogether", format->keepTogether);
    model.put(u"SplitAdornment", format->splitAdornment);
    model.put(u"CanGrow", format->canGrow);
    model.put(u"CssClass", format->cssClass);
    model.put(u"HyperlinkText", format->hyperlinkText);
    model.put(u"HyperlinkType", format->hyperlinkType);
    // An angle that is not in the table is found at the end, position 3, and 3 % 3 gives code 0,
    // no rotation. An angle of 270 is at position 2 and stays 2.
    model.put(u"Rotation",
        (std::ranges::find(modelRotations, format->textRotation) - modelRotations) % std::size(modelRotations));

    for (const auto& condition : modelConditions) {
        const RDFormulaFieldDefinition* formula = format.getFormulas().get(condition.kind);
        if (!formula)
            continue;
        // Asked for only once a formula is found, so an object without formulas doesn't get an
        // empty collection. Later rounds get the one that the first created.
        const RDModelObject formulas = model.getOrCreateObject(u"ConditionFormulas", modelClasses::conditionFormulas);
        // An item already at this index is reused and overwritten; otherwise a new one is made and
        // put in its place below.
        const RDModelObject existing = formulas.getItem(condition.index);
        const RDModelObject item = existing ? existing : model.create(modelClasses::conditionFormula);
        item.put(u"Text", formula->getText());
        item.put(u"Syntax", formula->getSyntax() == FLSyntax::basic ? ModelSyntax::basic : ModelSyntax::vortane);
        formulas.putItem(condition.index, item);
    }
}

// Goes through the table, not the collection, so items at other indices are ignored. A condition
// without an item keeps the formula that the format has.
static void importConditionFormulas(RDReportObjectFormat& format, const RDModelObject& formulas, RDFieldManager& fields)
{
    for (const auto& condition : modelConditions) {
        const RDModelObject item = formulas.getItem(condition.index);
        if (!item)
            continue;
        KTString text;
        ModelSyntax syntax = ModelSyntax::vortane;
        item.get(u"Text", text);
        item.get(u"Syntax", syntax);
        // This check stands before createFormulaField, so an empty or unreadable item doesn't
        // leave an unused field in the field manager.
        if (text.isEmpty() || item.hasFailed())
            continue;
        RDFormulaFieldDefinition& formula =
            fields.createFormulaField({}, {FLFormulaKind::formatting, condition.resultKind, condition.kind});
        // Any code other than that of Basic is taken as the other syntax.
        formula.setFormulaText(text, syntax == ModelSyntax::basic ? FLSyntax::basic : FLSyntax::vortane);
        format.setFormula(&formula, condition.kind);
    }
}

// Most values are read straight into the format, so those read before a failure stay changed. The
// rotation and the formulas are applied only when all the reads have succeeded.
void importObjectFormat(RDReportObjectFormat& format, const RDModelObject& model, RDFieldManager& fields)
{
    RDReportObjectFormatInstance& values = format.change();
    values.horizontalAlignment = importAlignment(model, values.horizontalAlignment);
    model.get(u"ToolTipText", values.toolTipText);
    model.get(u"CanGrow", values.canGrow);
    model.get(u"KeepTogether", values.keepTogether);
    // An integer rather than a bool, since automation commonly represents true as -1. It starts
    // from the current state, in the inverted sense of the model.
    std::int32_t suppress = !values.visible; // any value but false suppresses
    model.get(u"Suppress", suppress);
    values.visible = suppress == 0;
    model.get(u"SplitAdornment", values.splitAdornment);
    model.get(u"CssClass", values.cssClass);
    model.get(u"HyperlinkText", values.hyperlinkText);
    model.get(u"HyperlinkType", values.hyperlinkType);
    std::uint32_t rotation = 0;
    model.get(u"Rotation", rotation);
    if (model.hasFailed())
        return;
    // The code comes from outside, so it is checked before it is used as an index. Code 1 gives 90
    // degrees, and 3 or more gives none.
    values.textRotation = rotation < std::size(modelRotations) ? modelRotations[rotation] : 0;
    if (const RDModelObject formulas = model.getObject(u"ConditionFormulas"))
        importConditionFormulas(format, formulas, fields);
}

plat::HResult exportToObjectFormatObject(const RDReportObjectFormat& format, plat::IDispatch* model)
{
    return runExchange(model, plat::E_POINTER, [&](const auto& object) { exportObjectFormat(format, object); });
}

plat::HResult importFromObjectFormatObject(RDReportObjectFormat& format, plat::IDispatch* model, RDFieldManager& fields)
{
    return runExchange(model, plat::E_POINTER, [&](const auto& object) { importObjectFormat(format, object, fields); });
}

// --- The format of a field

namespace {

// The overloads of linkValues are chosen by the type of the part. Each calls link with a property
// name and a member, and link either writes the member or reads into it, so a new property needs
// one line for both directions. The names belong to the outside model and may differ from the
// members, so rename a member freely but not its string.
void linkValues(RDCommonFieldFormatInstance& format, auto link)
{
    link(u"SuppressIfDuplicated", format.suppressIfDuplicated);
    link(u"UseSystemDefaults", format.useSystemDefaults);
}

void linkValues(RDBooleanFieldFormatInstance& format, auto link) { link(u"OutputType", format.booleanOutputType); }

void linkValues(RDNumericFieldFormatInstance& format, auto link)
{
    link(u"DecimalPlaces", format.decimalPlaces);
    link(u"RoundingType", format.roundingType);
    link(u"UseLeadingZero", format.useLeadingZero);
    link(u"NegativeType", format.negativeType);
    link(u"CurrencySymbolType", format.currencySymbolType);
    link(u"SuppressIfZero", format.suppressIfZero);
    link(u"ThousandsSeparators", format.useThousandsSeparators);
    link(u"ThousandSymbol", format.thousandSymbol);
    link(u"DecimalSymbol", format.decimalSymbol);
    link(u"CurrencySymbol", format.currencySymbol);
    link(u"OneSymbolPerPage", format.useOneSymbolPerPage);
    link(u"CurrencyPosition", format.currencyPosition);
    link(u"DisplayReverseSign", format.displayReverseSign);
    link(u"ZeroValueString", format.zeroValueString);
    // Runs after the links, so a loaded count above the limit is cut: with a limit of 10, 12
    // becomes 10. In a save it touches only the caller's copy, after the values are written.
    format.decimalPlaces = std::min<std::uint16_t>(format.decimalPlaces, format.mostDecimalPlaces);
}

void linkValues(RDDateFieldFormatInstance& format, auto link)
{
    // The property and the member have different names here; the string is the one that the model
    // knows.
    link(u"SystemDefaultType", format.windowsDefaultType);
    link(u"DateOrder", format.dateOrder);
    link(u"YearType", format.yearType);
    link(u"MonthType", format.monthType);
    link(u"DayType", format.dayType);
    link(u"PrefixSeparator", format.prefixSeparator);
    link(u"FirstSeparator", format.firstSeparator);
    link(u"SecondSeparator", format.secondSeparator);
    link(u"SuffixSeparator", format.suffixSeparator);
    link(u"DayOfWeekType", format.dayOfWeekType);
    link(u"DayOfWeekPosition", format.dayOfWeekPosition);
    link(u"DayOfWeekEnclosure", format.dayOfWeekEnclosure);
    link(u"DayOfWeekSeparator", format.dayOfWeekSeparator);
    link(u"EraType", format.eraType);
    link(u"CalendarType", format.calendarType);
}

void linkValues(RDTimeFieldFormatInstance& format, auto link)
{
    link(u"TimeBase", format.timeBase);
    link(u"AmPmType", format.amPmType);
    link(u"HourType", format.hourType);
    link(u"MinuteType", format.minuteType);
    link(u"SecondType", format.secondType);
    link(u"PmString", format.pmString);
    link(u"AmString", format.amString);
    link(u"MinuteSecondSeparator", format.minuteSecondSeparator);
    link(u"HourMinuteSeparator", format.hourMinuteSeparator);
}

// Holds only how the two halves are joined. The date and time parts have their own properties and
// overloads.
void linkValues(RDDateTimeFieldFormatInstance& format, auto link)
{
    link(u"Order", format.dateTimeOrder);
    link(u"Separator", format.dateTimeSeparator);
}

void linkValues(RDStringFieldFormatInstance& format, auto link)
{
    link(u"WordWrap", format.wordWrap);
    link(u"FirstLineIndent", format.firstLineIndent);
    link(u"LeftIndent", format.leftIndent);
    link(u"RightIndent", format.rightIndent);
    link(u"LineSpacing", format.lineSpacing);
    link(u"LineSpacingType", format.lineSpacingType);
    link(u"CharacterSpacing", format.characterSpacing);
    link(u"MaxNumberOfLines", format.maxNumberOfLines);
    // Another pair whose names differ: the model's text format is the member textInterpretation.
    link(u"TextFormat", format.textInterpretation);
    link(u"ReadingOrder", format.readingOrder);
}

// Visits each part with its property, its class, and whether it is written for the type. Amounts use the number's
// part, and a date-time has neither a date's nor a time's.
void visitParts(auto& format, RDValueType type, auto visit)
{
    // The common part is always marked as written. The conditions on the type after it matter to a
    // save only, since a load ignores the flag. The format is taken as auto&, so the same list
    // serves a const format and one being changed.
    visit(format.common, u"CommonFormat", modelClasses::commonFormat, true);
    visit(format.boolean, u"BooleanFormat", modelClasses::booleanFormat, type == RDValueType::boolean);
    visit(format.number, u"NumberFormat", modelClasses::numberFormat, isNumericType(type));
    visit(format.date, u"DateFormat", modelClasses::dateFormat, type == RDValueType::date);
    visit(format.time, u"TimeFormat", modelClasses::timeFormat, type == RDValueType::time);
    visit(format.dateTime, u"DateTimeFormat", modelClasses::dateTimeFormat, type == RDValueType::dateTime);
    visit(format.string, u"StringFormat", modelClasses::stringFormat, isTextType(type));
}

} // namespace

plat::HResult saveToObjectModel(const RDFieldFormat& format, RDValueType type, plat::IDispatch* model)
{
    return runExchange(model, plat::E_INVALIDARG, [&](const RDModelObject& whole) {
        visitParts(format, type, [&](const auto& part, std::u16string_view name, const plat::Guid& id, bool isWritten) {
            if (!isWritten)
                return;
            const RDModelObject object = whole.create(id);
            // A copy, because linkValues takes a reference that is not const and may adjust a
            // value, while the format being saved is const.
            auto values = part.get();
            linkValues(values, writerOf(object));
            // The part is attached after its values have been written, so the model receives it
            // filled.
            whole.put(name, object);
        });
    });
}

plat::HResult loadFromObjectModel(RDFieldFormat& format, plat::IDispatch* model)
{
    return runExchange(model, plat::E_INVALIDARG, [&](const RDModelObject& whole) {
        // The empty type is only a placeholder, as the visitor ignores the flag. All the parts are
        // tried, and the model decides which are loaded by having an object for them.
        visitParts(format, {}, [&](auto& part, std::u16string_view name, const plat::Guid&, bool) {
            const RDModelObject object = whole.getObject(name);
            // A part that the model lacks keeps both its values and its formulas.
            if (!object)
                return;
            // Formulas attached to the properties of this part are removed, so the loaded part
            // consists of plain values.
            for (const RDFormatProperty& property : part.getProperties())
                part.removeFormula(property.formula.kind);
            // The part is reset to its defaults before reading, so no earlier value is mixed into
            // the loaded ones. The assignment yields the part itself, and linkValues then reads
            // into it in place.
            linkValues(part.change() = {}, readerOf(object));
        });
    });
}
