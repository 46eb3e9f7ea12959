#pragma once

// The records that describe how things look. Flags are 0 or 1, colours are 0x00BBGGRR, and enumerations have the
// numbers of the host interface unless they are listed here. A formula is given as its text, and is null when there is
// none. A value with a formula may differ from record to record; the engine's services return the current one.

template <typename Value>
struct QPFProperty {
    Value value = {};
    const char16_t* formula = nullptr;
};
using QPFFlag = QPFProperty<std::int32_t>;
using QPFChoice = QPFProperty<std::uint16_t>;
using QPFSymbol = QPFProperty<const char16_t*>;

enum class QPFAlignment : std::uint16_t { byType = 0, left = 1, centred = 2, right = 3, justified = 4, decimal = 5 };

// --- Values

struct QPFCommonFormatRecord {
    std::uint16_t size = sizeof(QPFCommonFormatRecord);
    QPFFlag suppressIfDuplicated;
    std::int32_t useSystemDefaults = 0;
};

struct QPFNumberFormatRecord {
    std::uint16_t size = sizeof(QPFNumberFormatRecord);
    QPFFlag suppressIfZero;
    QPFChoice negativeType = {1};
    QPFFlag useThousandsSeparators;
    QPFFlag useLeadingZero;
    QPFChoice decimalPlaces;
    QPFChoice rounding; // 1 to 12: from the hundred-thousandth to the million; 13 to 17: the finer places
    QPFChoice currencySymbolType;
    QPFFlag useOneSymbolPerPage;
    QPFChoice currencyPosition;
    QPFSymbol thousandSymbol;
    QPFSymbol decimalSymbol;
    QPFSymbol currencySymbol;
    QPFFlag allowFieldClipping;
    QPFFlag displayReverseSign;
    const char16_t* zeroValueString = nullptr; // null or "<Default Format>": zero is shown as a number
};

struct QPFBooleanFormatRecord {
    std::uint16_t size = sizeof(QPFBooleanFormatRecord);
    QPFChoice outputType;
};

struct QPFDateFormatRecord {
    std::uint16_t size = sizeof(QPFDateFormatRecord);
    QPFChoice windowsDefaultType;
    QPFChoice dateOrder;
    QPFChoice yearType;
    QPFChoice monthType;
    QPFChoice dayType;
    QPFChoice dayOfWeekType;
    QPFSymbol firstSeparator;
    QPFSymbol secondSeparator;
    QPFSymbol dayOfWeekSeparator;
    QPFSymbol prefixSeparator;
    QPFSymbol suffixSeparator;
};

struct QPFTimeFormatRecord {
    std::uint16_t size = sizeof(QPFTimeFormatRecord);
    QPFChoice timeBase;
    QPFChoice amPmType;
    QPFChoice hourType;
    QPFChoice minuteType;
    QPFChoice secondType;
    QPFSymbol amString;
    QPFSymbol pmString;
    QPFSymbol hourMinuteSeparator;
    QPFSymbol minuteSecondSeparator;
};

struct QPFDateTimeFormatRecord {
    std::uint16_t size = sizeof(QPFDateTimeFormatRecord);
    QPFChoice order;
    QPFSymbol separator;
};

struct QPFStringFormatRecord {
    std::uint16_t size = sizeof(QPFStringFormatRecord);
    QPFProperty<std::uint32_t> wordWrap;
    QPFChoice firstLineIndent;
    QPFChoice leftIndent;
    QPFChoice rightIndent;
    QPFChoice maxNumberOfLines;
    QPFChoice textInterpretation;
};

// In the report record it has the common part and the one for the field's type. The service getFieldFormat returns all
// parts. A plug-in may change the parts, and then have a value formatted with them.
struct QPFFieldFormatRecord {
    std::uint16_t size = sizeof(QPFFieldFormatRecord);
    QPFCommonFormatRecord* common = nullptr;
    QPFNumberFormatRecord* number = nullptr; // also of amounts
    QPFBooleanFormatRecord* boolean = nullptr;
    QPFDateFormatRecord* date = nullptr;
    QPFTimeFormatRecord* time = nullptr;
    QPFDateTimeFormatRecord* dateTime = nullptr;
    QPFStringFormatRecord* string = nullptr;
};

// --- The shorter forms of these in the older area layout

struct QPFNumberDisplayRecord {
    std::uint16_t size = sizeof(QPFNumberDisplayRecord);
    QPFAlignment alignment = QPFAlignment::byType;
    std::int32_t suppressIfZero = 0;
    std::uint16_t negativeType = 0;
    std::int32_t useThousandsSeparators = 0;
    std::int32_t useLeadingZero = 0;
    std::uint16_t decimalPlaces = 0;
    std::uint16_t rounding = 0;
    std::uint16_t currencySymbolType = 0;
    std::int32_t useOneSymbolPerPage = 0;
    std::int32_t isCurrencyLeading = 0;
    std::int32_t isCurrencyInsideNegative = 0;
    char16_t thousandSymbol = 0;
    char16_t decimalSymbol = 0;
    const char16_t* currencySymbol = nullptr;
};

struct QPFBooleanDisplayRecord {
    std::uint16_t size = sizeof(QPFBooleanDisplayRecord);
    QPFAlignment alignment = QPFAlignment::byType;
    std::uint16_t outputType = 0;
};

struct QPFDateTimeDisplayRecord {
    std::uint16_t size = sizeof(QPFDateTimeDisplayRecord);
    QPFAlignment alignment = QPFAlignment::byType;
    std::uint16_t dateOrder = 0;
    std::uint16_t dayType = 0;
    std::uint16_t monthType = 0;
    std::uint16_t yearType = 0;
    const char16_t* firstSeparator = nullptr;
    const char16_t* secondSeparator = nullptr;
};

struct QPFStringDisplayRecord {
    std::uint16_t size = sizeof(QPFStringDisplayRecord);
    QPFAlignment alignment = QPFAlignment::byType;
    std::int32_t hasSeveralLines = 0;
};

// --- Objects and sections

struct QPFLogFont { // the stored form of plat::FontDescription
    std::int32_t height, width, escapement, orientation, weight;
    std::uint8_t italic, underline, strikeOut, characterSet, outPrecision, clipPrecision, quality, pitchAndFamily;
    char16_t face[32];
};

struct QPFFontRecord {
    std::uint16_t size = sizeof(QPFFontRecord);
    QPFLogFont font = {};
    QPFProperty<std::uint32_t> colour = {0xFFFFFF};
    std::uint32_t fontSize = 200; // twips
    const char16_t* faceFormula = nullptr;
};

struct QPFObjectFormatRecord {
    std::uint16_t size = sizeof(QPFObjectFormatRecord);
    // The formula says whether the object is suppressed. If it is empty, a handler of the host may show the object.
    QPFFlag isShown = {1};
    QPFProperty<QPFAlignment> alignment;
    QPFFlag keepTogether = {1};
    QPFFlag splitsBorder; // at a page break; its formula says whether the border is closed
    QPFFlag canGrow;
    QPFSymbol toolTipText; // these texts are null when they are empty
    QPFSymbol hyperlinkText;
    QPFChoice rotation; // degrees
    QPFSymbol displayString; // in place of a field's value; of a subreport that is shown on demand, its caption
    const char16_t* deltaXFormula = nullptr;
    const char16_t* deltaWidthFormula = nullptr;
    const char16_t* graphicLocationFormula = nullptr;
};

struct QPFBorderRecord {
    std::uint16_t size = sizeof(QPFBorderRecord);
    std::uint16_t topLineStyle = 0;
    std::uint16_t leftLineStyle = 0;
    std::uint16_t rightLineStyle = 0;
    std::uint16_t bottomLineStyle = 0;
    std::int32_t tightHorizontal = 0;
    std::uint32_t tightVertical = 0; // always 0
    std::int32_t hasDropShadow = 0;
    std::uint32_t borderColour = 0;
    std::uint32_t backgroundColour = 0; // all bits set: none
    const char16_t* topLineStyleFormula = nullptr;
    const char16_t* leftLineStyleFormula = nullptr;
    const char16_t* rightLineStyleFormula = nullptr;
    const char16_t* bottomLineStyleFormula = nullptr;
    const char16_t* dropShadowFormula = nullptr;
    const char16_t* backgroundColourFormula = nullptr; // always null
    const char16_t* borderColourFormula = nullptr;
    const char16_t* tightHorizontalFormula = nullptr;
    const char16_t* tightVerticalFormula = nullptr;
};

// Of an area or a section.
struct QPFSectionFormatRecord {
    std::uint16_t size = sizeof(QPFSectionFormatRecord);
    std::int32_t isShown = 0;
    std::int32_t newPageBefore = 0;
    std::int32_t newPageAfter = 0;
    std::int32_t keepTogether = 0;
    std::int32_t suppressIfBlank = 0;
    std::int32_t resetPageNumberAfter = 0;
    std::int32_t printAtBottomOfPage = 0;
    std::int32_t isNotHidden = 0; // 0: it is shown only in a drill-down, and this export is not of that one
    std::int32_t underlaySection = 0;
    std::uint32_t backgroundColour = 0; // all bits set: none
    const char16_t* suppressFormula = nullptr;
    const char16_t* newPageBeforeFormula = nullptr;
    const char16_t* newPageAfterFormula = nullptr;
    const char16_t* keepTogetherFormula = nullptr;
    const char16_t* suppressIfBlankFormula = nullptr;
    const char16_t* resetPageNumberAfterFormula = nullptr;
    const char16_t* printAtBottomOfPageFormula = nullptr;
    const char16_t* hideForDrillDownFormula = nullptr;
    const char16_t* underlaySectionFormula = nullptr;
    const char16_t* backgroundColourFormula = nullptr;
};
