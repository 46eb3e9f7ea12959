#include "export/records/ExportFormats.h"

#include "ktlib/drawing/LogicalFont.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/sections/RDArea.h"

namespace {

using Kind = RDFormattingKind;

// The rounding type of each code in a record.
constexpr std::uint8_t roundingTypes[] = {1, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 5, 4, 3, 2, 1};

// Copies members of a format into a record. With an arena it copies texts, and adds the formulas.
struct ToRecord {
    ExportArena* arena = nullptr;
    const RDFormatOptionsBase* format = nullptr;

    const char16_t* text(const KTString& text) const { return arena ? arena->copyText(text) : text.c_str(); }
    void formula(const char16_t*& to, Kind kind) const
    {
        const RDFormulaFieldDefinition* formula = format ? format->getFormulas().get(kind) : nullptr;
        if (formula && !formula->getText().isEmpty())
            to = text(formula->getText());
    }

    template <typename To, typename From>
    void operator()(To& to, const From& from) const
    {
        to = static_cast<To>(from);
    }
    void operator()(const char16_t*& to, const KTString& from) const { to = text(from); }
    void operator()(char16_t& to, const KTString& from) const { to = from.c_str()[0]; }
    void operator()(std::uint16_t& to, const VXRoundingType& from) const
    {
        const auto* found = std::find(roundingTypes + 1, std::end(roundingTypes), from);
        to = static_cast<std::uint16_t>(found != std::end(roundingTypes) ? found - roundingTypes : 0);
    }
    void operator()(std::uint16_t& to, const VXLineStyle& from) const
    {
        to = static_cast<std::uint16_t>(from >= vxLSNoLine && from <= vxLSDotLine ? from : vxLSNoLine);
    }
    void operator()(auto& property, const auto& from, Kind kind) const
    {
        (*this)(property.value, from);
        formula(property.formula, kind);
    }
};

// Copies the same members back.
struct ToFormat {
    template <typename From, typename To>
    void operator()(const From& from, To& to) const
    {
        to = static_cast<To>(from);
    }
    void operator()(const std::uint16_t& from, Twips& to) const { to = static_cast<std::int16_t>(from); }
    void operator()(const char16_t* const& from, KTString& to) const { to = from; }
    void operator()(const char16_t& from, KTString& to) const { to = from ? KTString(from) : KTString(); }
    void operator()(const std::uint16_t& from, VXRoundingType& to) const
    {
        if (from < std::size(roundingTypes))
            to = static_cast<VXRoundingType>(roundingTypes[from]);
    }
    void operator()(const auto& property, auto& to, Kind) const { (*this)(property.value, to); }
};

// --- Which member of a format each member of its record is

void linkMembers(QPFCommonFormatRecord& record, auto& format, auto link)
{
    link(record.suppressIfDuplicated, format.suppressIfDuplicated, Kind::suppressIfDuplicated);
    link(record.useSystemDefaults, format.useSystemDefaults);
}

void linkMembers(QPFNumberFormatRecord& record, auto& format, auto link)
{
    link(record.suppressIfZero, format.suppressIfZero, Kind::suppressIfZero);
    link(record.negativeType, format.negativeType, Kind::negativeType);
    link(record.useThousandsSeparators, format.useThousandsSeparators, Kind::useThousandsSeparators);
    link(record.useLeadingZero, format.useLeadingZero, Kind::useLeadingZero);
    link(record.decimalPlaces, format.decimalPlaces, Kind::decimalPlaces);
    link(record.rounding, format.roundingType, Kind::roundingType);
    link(record.currencySymbolType, format.currencySymbolType, Kind::currencySymbolType);
    link(record.useOneSymbolPerPage, format.useOneSymbolPerPage, Kind::oneSymbolPerPage);
    link(record.currencyPosition, format.currencyPosition, Kind::currencyPosition);
    link(record.thousandSymbol, format.thousandSymbol, Kind::thousandSymbol);
    link(record.decimalSymbol, format.decimalSymbol, Kind::decimalSymbol);
    link(record.currencySymbol, format.currencySymbol, Kind::currencySymbol);
    link(record.allowFieldClipping, format.allowFieldClipping, Kind::allowFieldClipping);
    link(record.displayReverseSign, format.displayReverseSign, Kind::reverseSign);
    link(record.zeroValueString, format.zeroValueString);
}

void linkMembers(QPFBooleanFormatRecord& record, auto& format, auto link)
{
    link(record.outputType, format.booleanOutputType, Kind::booleanOutputType);
}

void linkMembers(QPFDateFormatRecord& record, auto& format, auto link)
{
    link(record.windowsDefaultType, format.windowsDefaultType, Kind::windowsDefaultType);
    link(record.dateOrder, format.dateOrder, Kind::dateOrder);
    link(record.yearType, format.yearType, Kind::yearType);
    link(record.monthType, format.monthType, Kind::monthType);
    link(record.dayType, format.dayType, Kind::dayType);
    link(record.dayOfWeekType, format.dayOfWeekType, Kind::dayOfWeekType);
    link(record.firstSeparator, format.firstSeparator, Kind::dateFirstSeparator);
    link(record.secondSeparator, format.secondSeparator, Kind::dateSecondSeparator);
    link(record.dayOfWeekSeparator, format.dayOfWeekSeparator, Kind::dayOfWeekSeparator);
    link(record.prefixSeparator, format.prefixSeparator, Kind::datePrefixSeparator);
    link(record.suffixSeparator, format.suffixSeparator, Kind::dateSuffixSeparator);
}

void linkMembers(QPFTimeFormatRecord& record, auto& format, auto link)
{
    link(record.timeBase, format.timeBase, Kind::timeBase);
    link(record.amPmType, format.amPmType, Kind::amPmType);
    link(record.hourType, format.hourType, Kind::hourType);
    link(record.minuteType, format.minuteType, Kind::minuteType);
    link(record.secondType, format.secondType, Kind::secondType);
    link(record.amString, format.amString, Kind::amString);
    link(record.pmString, format.pmString, Kind::pmString);
    link(record.hourMinuteSeparator, format.hourMinuteSeparator, Kind::hourMinuteSeparator);
    link(record.minuteSecondSeparator, format.minuteSecondSeparator, Kind::minuteSecondSeparator);
}

void linkMembers(QPFDateTimeFormatRecord& record, auto& format, auto link)
{
    link(record.order, format.dateTimeOrder, Kind::dateTimeOrder);
    link(record.separator, format.dateTimeSeparator, Kind::dateTimeSeparator);
}

void linkMembers(QPFStringFormatRecord& record, auto& format, auto link)
{
    link(record.wordWrap, format.wordWrap, Kind::wordWrap);
    link(record.firstLineIndent, format.firstLineIndent, Kind::firstLineIndent);
    link(record.leftIndent, format.leftIndent, Kind::leftIndent);
    link(record.rightIndent, format.rightIndent, Kind::rightIndent);
    link(record.maxNumberOfLines, format.maxNumberOfLines, Kind::maxNumberOfLines);
    link(record.textInterpretation, format.textInterpretation, Kind::textInterpretation);
}

// Calls `visit` with the parts of a record and of a field format that apply to the type.
void visitParts(auto& record, auto& format, RDValueType type, auto visit)
{
    visit(record.common, format.common);
    if (isNumericType(type))
        visit(record.number, type == RDValueType::currency ? format.currency : format.number);
    else if (isTextType(type))
        visit(record.string, format.string);
    else if (type == RDValueType::boolean)
        visit(record.boolean, format.boolean);
    else if (type == RDValueType::date)
        visit(record.date, format.date);
    else if (type == RDValueType::time)
        visit(record.time, format.time);
    else if (type == RDValueType::dateTime)
        visit(record.dateTime, format.dateTime);
}

void linkMembers(QPFNumberDisplayRecord& record, auto& format, auto link)
{
    link(record.suppressIfZero, format.suppressIfZero);
    link(record.negativeType, format.negativeType);
    link(record.useThousandsSeparators, format.useThousandsSeparators);
    link(record.useLeadingZero, format.useLeadingZero);
    link(record.decimalPlaces, format.decimalPlaces);
    link(record.rounding, format.roundingType);
    link(record.currencySymbolType, format.currencySymbolType);
    link(record.useOneSymbolPerPage, format.useOneSymbolPerPage);
    link(record.thousandSymbol, format.thousandSymbol);
    link(record.decimalSymbol, format.decimalSymbol);
    link(record.currencySymbol, format.currencySymbol);
}

void linkMembers(QPFBooleanDisplayRecord& record, auto& format, auto link)
{
    link(record.outputType, format.booleanOutputType);
}

void linkMembers(QPFDateTimeDisplayRecord& record, auto& format, auto link)
{
    link(record.dateOrder, format.dateOrder);
    link(record.dayType, format.dayType);
    link(record.monthType, format.monthType);
    link(record.yearType, format.yearType);
    link(record.firstSeparator, format.firstSeparator);
    link(record.secondSeparator, format.secondSeparator);
}

void visitDisplay(auto& record, auto& format, RDValueType type, auto visit)
{
    if (isNumericType(type))
        visit(record.number, type == RDValueType::currency ? format.currency : format.number);
    else if (type == RDValueType::boolean)
        visit(record.boolean, format.boolean);
    else if (isDateOrTimeType(type))
        visit(record.dateTime, format.date);
}

// --- The formats that go to plug-ins only

void describe(QPFFontRecord& record, const RDFontColourInstance& format, ToRecord link)
{
    link(record.colour, format.colour, Kind::fontColour);
    link.formula(record.faceFormula, Kind::fontName);
    if (format.font) {
        record.font = std::bit_cast<QPFLogFont>(format.font->getLogFont(0).toBytes());
        link(record.fontSize, format.font->getSizeValue());
    }
}

void describe(QPFObjectFormatRecord& record, const RDReportObjectFormatInstance& format, ToRecord link)
{
    link(record.isShown, format.visible, Kind::suppressObject);
    link(record.alignment, format.horizontalAlignment, Kind::horizontalAlignment);
    link(record.keepTogether, format.keepTogether, Kind::keepObjectTogether);
    link(record.splitsBorder, format.splitAdornment, Kind::closeAtPageBreak);
    link(record.canGrow, format.canGrow, Kind::canGrow);
    link(record.toolTipText, format.evaluatedToolTipText.isEmpty() ? format.toolTipText : format.evaluatedToolTipText,
        Kind::toolTipText);
    link(record.hyperlinkText, format.hyperlinkText, Kind::hyperlinkText);
    link(record.rotation, format.textRotation, Kind::rotation);
    link(record.displayString, format.displayString, Kind::displayString);
    link.formula(record.deltaXFormula, Kind::deltaX);
    link.formula(record.deltaWidthFormula, Kind::deltaWidth);
    link.formula(record.graphicLocationFormula, Kind::graphicLocation);
    for (QPFSymbol* text : {&record.toolTipText, &record.hyperlinkText, &record.displayString}) {
        if (!*text->value)
            text->value = nullptr;
    }
}

void describe(QPFBorderRecord& record, const RDAdornmentTypeInstance& format, ToRecord link)
{
    link(record.topLineStyle, format.topLineStyle);
    link(record.leftLineStyle, format.leftLineStyle);
    link(record.rightLineStyle, format.rightLineStyle);
    link(record.bottomLineStyle, format.bottomLineStyle);
    link(record.tightHorizontal, format.tightHorizontal);
    link(record.hasDropShadow, format.hasDropShadow);
    link(record.borderColour, format.borderColour);
    link(record.backgroundColour, format.backgroundColour);
    link.formula(record.topLineStyleFormula, Kind::topLineStyle);
    link.formula(record.leftLineStyleFormula, Kind::leftLineStyle);
    link.formula(record.rightLineStyleFormula, Kind::rightLineStyle);
    link.formula(record.bottomLineStyleFormula, Kind::bottomLineStyle);
    link.formula(record.dropShadowFormula, Kind::dropShadow);
    link.formula(record.borderColourFormula, Kind::borderColour);
    link.formula(record.tightHorizontalFormula, Kind::tightHorizontal);
    link.formula(record.tightVerticalFormula, Kind::tightVertical);
}

void describe(QPFSectionFormatRecord& record, const RDSectionOptionsInstance& format, ToRecord link)
{
    auto option = [&](auto& to, const char16_t*& formula, auto from, Kind kind) {
        link(to, from);
        link.formula(formula, kind);
    };
    option(record.isShown, record.suppressFormula, format.visible, Kind::suppressSection);
    option(record.newPageBefore, record.newPageBeforeFormula, format.newPageBefore, Kind::newPageBefore);
    option(record.newPageAfter, record.newPageAfterFormula, format.newPageAfter, Kind::newPageAfter);
    option(record.keepTogether, record.keepTogetherFormula, format.keepTogether, Kind::keepSectionTogether);
    option(record.suppressIfBlank, record.suppressIfBlankFormula, format.suppressIfBlank, Kind::suppressIfBlank);
    option(record.resetPageNumberAfter, record.resetPageNumberAfterFormula, format.resetPageNumberAfter,
        Kind::resetPageNumberAfter);
    option(record.printAtBottomOfPage, record.printAtBottomOfPageFormula, format.printAtBottomOfPage,
        Kind::printAtBottomOfPage);
    option(record.isNotHidden, record.hideForDrillDownFormula, format.showArea, Kind::hideForDrillDown);
    option(record.underlaySection, record.underlaySectionFormula, format.underlaySection, Kind::underlaySection);
    option(record.backgroundColour, record.backgroundColourFormula, format.backgroundColour, Kind::sectionColour);
}

} // namespace

void refreshRecord(QPFFieldFormatRecord& record, const RDFieldFormatInstance& format, RDValueType type)
{
    auto refresh = [](auto* part, const auto& values) { linkMembers(*part, values, ToRecord()); };
    visitParts(record, format, type, refresh);
    if (type == RDValueType::dateTime) {
        refresh(record.date, format.date);
        refresh(record.time, format.time);
    }
}

void fillRecord(ExportArena& arena, QPFFieldFormatRecord& record, const RDFieldFormat& format, RDValueType type)
{
    visitParts(record, format, type, [&]<typename Part>(Part*& part, const auto& source) {
        part = &arena.make<Part>();
        linkMembers(*part, source.get(), ToRecord {&arena, &source});
    });
}

void applyRecord(const QPFFieldFormatRecord& record, RDFieldFormatInstance& format, RDValueType type)
{
    visitParts(record, format, type, [](auto* part, auto& values) {
        if (part)
            linkMembers(*part, values, ToFormat());
    });
    if (record.number && !record.number->zeroValueString)
        format.number.zeroValueString = format.currency.zeroValueString = format.number.defaultFormatName;
}

void fillDisplayRecord(ExportArena& arena, QPFFieldObjectRecord& record, const RDReportObject& object, RDValueType type)
{
    const RDReportObjectFormatInstance& look = object.getObjectFormat().get();
    if (isTextType(type)) {
        record.string = &arena.make<QPFStringDisplayRecord>();
        record.string->alignment = isA<RDTextObject>(object) ? static_cast<QPFAlignment>(look.horizontalAlignment)
                                                             : toValueAlignment(look.horizontalAlignment);
        record.string->hasSeveralLines = look.canGrow;
        return;
    }
    visitDisplay(record, object.getFieldFormat()->get(), type, [&]<typename Display>(Display*& display, auto& values) {
        display = &arena.make<Display>();
        display->alignment = toValueAlignment(look.horizontalAlignment);
        linkMembers(*display, values, ToRecord {&arena});
        if constexpr (std::is_same_v<Display, QPFNumberDisplayRecord>) {
            display->isCurrencyLeading = values.isCurrencyLeading();
            display->isCurrencyInsideNegative = values.isCurrencyInsideNegative();
        }
    });
}

void applyDisplayRecord(const QPFFieldObjectRecord& record, RDFieldFormatInstance& format, RDValueType type)
{
    if (isTextType(type))
        format.string.wordWrap = record.string->hasSeveralLines ? RDWordWrap::on : RDWordWrap::off;
    visitDisplay(record, format, type, []<typename Display>(Display* display, auto& values) {
        linkMembers(*display, values, ToFormat());
        if constexpr (std::is_same_v<Display, QPFNumberDisplayRecord>)
            values.setCurrencyPosition(display->isCurrencyLeading, display->isCurrencyInsideNegative);
    });
}

void refreshRecord(QPFFontRecord& record, const RDFontColourInstance& format) { describe(record, format, {}); }
void refreshRecord(QPFBorderRecord& record, const RDAdornmentTypeInstance& format) { describe(record, format, {}); }

void refreshRecord(QPFObjectFormatRecord& record, const RDReportObjectFormatInstance& format)
{
    describe(record, format, {});
}

void refreshRecord(QPFSectionFormatRecord& record, const RDSectionOptionsInstance& format)
{
    describe(record, format, {});
}

void fillRecord(ExportArena& arena, QPFFontRecord& record, const RDFontColour& format)
{
    describe(record, format.get(), {&arena, &format});
}

void fillRecord(ExportArena& arena, QPFObjectFormatRecord& record, const RDReportObjectFormat& format)
{
    describe(record, format.get(), {&arena, &format});
}

void fillRecord(ExportArena& arena, QPFBorderRecord& record, const RDAdornmentType& format)
{
    describe(record, format.get(), {&arena, &format});
}

void fillRecord(ExportArena& arena, QPFSectionFormatRecord& record, const RDSectionOptions& format)
{
    describe(record, format.get(), {&arena, &format});
}

void limitSectionFormatRecord(
    QPFSectionFormatRecord& record, const RDArea& area, Described described, std::uint16_t drillDownLevel)
{
    if (drillDownLevel == 0)
        return;
    const RDAreaPair& pair = area.getAreaPair();
    const bool isDetails = pair.getKind() == RDAreaPairKind::detail;
    const std::size_t level = isDetails ? pair.getReport().getNGroups() + 1 : pair.isGroup() ? pair.getGroupLevel() : 0;
    if (level < drillDownLevel) {
        record.isShown = 0;
        record.suppressFormula = nullptr;
    } else if (described == Described::area && level <= drillDownLevel + 1U) {
        record.isNotHidden = 1;
        record.hideForDrillDownFormula = nullptr;
    }
}

QPFAlignment toValueAlignment(VXAlignment alignment)
{
    return alignment >= vxLeftAlign && alignment <= vxRightAlign ? static_cast<QPFAlignment>(alignment)
                                                                 : QPFAlignment::byType;
}
