#pragma once

#include "ktlib/base/Geometry.h"
#include "ktlib/base/KTCode.h"
#include "ktlib/calendar/KTCalendar.h"
#include "values/RDFieldFormatInstance.h"
#include "values/RDValueType.h"

class KTPort;
class LogicalFont;

// Reads a value from bytes that need not be aligned.
template <typename T>
T readValue(const void* bytes)
{
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

// The settings that decide a number's digits. Callers change them to show more or fewer digits than the format does.
struct PFNumberShape {
    int decimalPlaces;
    VXRoundingType roundingType;
    std::u16string_view thousandSymbol; // empty: no groups
    std::u16string_view decimalSymbol;

    explicit PFNumberShape(const RDNumericFieldFormatInstance&);
    void showAndRoundTo(int decimals);
    void showAllDecimals(double hundredths); // no digit is lost
};

// A text beside the number: a currency symbol, a sign.
struct PFSideText {
    KTString layout; // the longest text that any value of the column may show; its width is reserved for all values
    KTString shown; // what this value shows
};

// A line of a text that was broken to fit its field.
struct PFTextRun {
    KTString text;
    std::uint32_t start = 0; // in the whole text
    bool endsParagraph = false; // the line ends at a line break or the end of the text, not at a wrap
};

// How a value is laid out in its field.
struct PFValueLayout {
    VXAlignment alignment = vxDefaultAlign;
    bool isPlainText = false; // the value has no field rectangle, so symbols and signs become part of the main text
    bool isVisible = true;
    bool mayGrow = true; // it may take several lines
    bool allowsClipping = true; // if false, a value that doesn't fit is drawn as ####
    bool showsCurrencySymbol = true; // false for later values when a page shows the symbol once
    Twips firstLineIndent = 0;
    Twips leftIndent = 0;
    Twips rightIndent = 0;
    std::int32_t rotation = 0; // 0, 90 or 270 degrees

    // Returns the indent of the line that begins at this offset of the whole text.
    Twips getIndent(std::size_t start) const { return start == 0 ? firstLineIndent : leftIndent; }

    // These describe a text that continues from page to page.
    bool hasOverflow = false;
    std::uint32_t continuationOffset = 0; // where this part of the text begins
    std::uint32_t linesBefore = 0;
    Twips heightBefore = 0;
};

// A view of the texts of a value that takes one line. Pages keep this, with the texts in their own memory.
struct PFValueParts {
    struct Side {
        std::u16string_view layout;
        std::u16string_view shown;
    };
    Side fixedLeading;
    Side floatingLeading;
    std::u16string_view mainText;
    Side floatingTrailing;
    Side fixedTrailing;
    VXAlignment alignment = vxDefaultAlign;
    bool fixedLeadingIsInsideSign = true;
    bool fixedTrailingIsInsideSign = true;
    bool allowsClipping = true;

    bool hasSides() const
    {
        return !fixedLeading.layout.empty() || !floatingLeading.layout.empty() || !floatingTrailing.layout.empty()
            || !fixedTrailing.layout.empty();
    }
    KTString getText() const;
    // These are in values/drawing. Drawing leaves the font and the colour selected.
    Twips getWidth(const LogicalFont&) const; // of all parts
    bool fits(const LogicalFont&, Twips width) const; // or may be cut
    void clipToWidth(const LogicalFont&, Twips width); // drops the characters of the main text that can't be seen
    // Returns the signs that take the place of a value that would lose characters, or an empty text if it has room.
    KTString makeFilling(const LogicalFont&, Twips width) const;
    void draw(KTPort&, LogicalFont&, std::uint32_t colour, const TwipRect&, std::int32_t rotation) const;
    TwipRect getUsedRect(const LogicalFont&, const TwipRect&, std::int32_t rotation) const;
};

// One value, converted to the text that a field shows.
class PFFormattedValue {
public:
    PFFormattedValue() = default;
    explicit PFFormattedValue(const PFValueLayout& layout)
        : layout(layout)
    {
    }

    // `value` points to bytes in the layout of the type, or is null for a null value. Texts are not broken into lines.
    KTCode format(RDValueType, const void* value, const RDFieldFormatInstance&);
    // Formats the longest value that the field may have, so that callers can measure it.
    KTCode formatSampleValue(RDValueType, std::uint32_t valueSize, const RDFieldFormatInstance&);

    void formatDouble(double hundredths, const RDNumericFieldFormatInstance&, bool showsSymbol);
    void formatDouble(double hundredths, const RDNumericFieldFormatInstance&, const PFNumberShape&, bool showsSymbol);
    void formatInteger(std::int32_t, const RDNumericFieldFormatInstance&);
    void formatInteger(std::uint32_t, const RDNumericFieldFormatInstance&); // never with a sign
    KTCode formatBoolean(bool, const RDBooleanFieldFormatInstance&, std::uint32_t localeId = 0); // 0: the user's
    KTCode formatDate(KTDate, const RDDateFieldFormatInstance&);
    void formatTime(KTTime, const RDTimeFieldFormatInstance&);
    KTCode formatDateTime(KTDate, KTTime, const RDFieldFormatInstance&);
    // Writes the full year and a numeric month, in the order of the user's locale.
    KTCode formatDateNumeric(KTDate, const RDDateFieldFormatInstance&);

    KTString getText() const;
    PFValueParts getParts() const // ignores the runs
    {
        auto view = [](const PFSideText& side) { return PFValueParts::Side {side.layout, side.shown}; };
        return {view(fixedLeading), view(floatingLeading), mainText, view(floatingTrailing), view(fixedTrailing),
            layout.alignment, fixedLeadingIsInsideSign, fixedTrailingIsInsideSign, layout.allowsClipping};
    }

    void clear(); // clears the texts

    // The parts in the order in which they are shown. Fixed parts are drawn at the edges of the field.
    PFSideText fixedLeading;
    PFSideText floatingLeading;
    KTString mainText;
    PFSideText floatingTrailing;
    PFSideText fixedTrailing;
    bool fixedLeadingIsInsideSign = true;
    bool fixedTrailingIsInsideSign = true;
    std::vector<PFTextRun> runs; // the lines of a text; if there are any, they replace the parts above
    std::uint32_t fittingCount = 0; // number of fully visible characters of a clipped line
    PFValueLayout layout;

    // --- For designers
    const KTString& getFirstRunText(); // also stores it as the main text
    void truncateRuns(std::size_t count);
    // A blank also matches a non-breaking space. Returns KTString::notFound when there is no match.
    std::int32_t findText(std::u16string_view, std::int32_t start, KTCase, bool wholeWord) const;
    void reset(); // also resets the layout, except linesBefore and rotation

    // These are in values/drawing.
    // Breaks the text into lines, starting at layout.continuationOffset. `size` is the field's size on entry and has
    // the height of the lines on return. If the lines exceed the available height, the offset is set to where the next
    // page continues. Without a font or a width the text is not broken.
    void breakText(std::u16string_view, const RDStringFieldFormatInstance&, const LogicalFont*, Twips availableHeight,
        TwipSize& size);
    void clipToWidth(const LogicalFont&, Twips width); // applies only to a single line that may not grow
    // Returns the part of the rectangle that the value covers.
    TwipRect draw(KTPort&, LogicalFont&, std::uint32_t colour, const TwipRect&) const;
    TwipRect getUsedRect(const LogicalFont&, const TwipRect&) const; // with the height of its lines

private:
    void addCurrencySymbol(const RDNumericFieldFormatInstance&, bool isShown);
    void addSign(const RDNumericFieldFormatInstance&, bool isShown);
    void startNumber(const RDNumericFieldFormatInstance&, std::optional<bool> isNegative, bool showsSymbol);
    void endNumber();
};

// Measures the widest value that a field is expected to show, so that a new field cuts none. It is in values/drawing.
Twips measureWidestValue(RDValueType, std::uint32_t valueSize, const RDFieldFormatInstance&, const LogicalFont&);
