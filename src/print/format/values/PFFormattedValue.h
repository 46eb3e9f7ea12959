#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/Geometry.h"
#include "ktlib/base/KTCode.h"
#include "ktlib/calendar/KTCalendar.h"
#include "reportdef/format/instances/RDFieldFormatInstance.h"

#include <cstring>
#include <optional>
#include <vector>

class KTPort;
class LogicalFont;

// The value behind bytes that lie anywhere.
template <typename T>
T readValue(const void* bytes)
{
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

// The digits of a number: what changes when a caller wants more or fewer of them than the format says.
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
    KTString layout; // what any value of the column may show, so that all of them take the same room
    KTString shown; // what this value shows
};

// A line of a text that was broken to fit its field.
struct PFTextRun {
    KTString text;
    std::uint32_t start = 0; // in the whole text
    bool endsParagraph = false; // at a line break or at the end of the text; else the text was wrapped here
};

// How a value is laid out in its field.
struct PFValueLayout {
    VXAlignment alignment = vxDefaultAlign;
    bool isPlainText = false; // there is no field with edges, so all that is shown goes into the main text
    bool isVisible = true;
    bool mayGrow = true; // it may take several lines
    bool allowsClipping = true; // else a number without room is drawn as ####
    bool showsCurrencySymbol = true; // false for later values when a page shows the symbol once
    Twips firstLineIndent = 0;
    Twips leftIndent = 0;
    Twips rightIndent = 0;
    std::int32_t rotation = 0; // 0, 90 or 270 degrees

    // Of the line that begins there in the text. On a later page none is the first.
    Twips getIndent(std::size_t start) const { return start == 0 ? firstLineIndent : leftIndent; }

    // Of a text that goes on from page to page.
    bool hasOverflow = false;
    std::uint32_t continuationOffset = 0; // where this part of the text begins
    std::uint32_t linesBefore = 0;
    Twips heightBefore = 0;
};

// One value made into the text that a field shows.
class PFFormattedValue {
public:
    PFFormattedValue() = default;
    explicit PFFormattedValue(const PFValueLayout& layout)
        : layout(layout)
    {
    }

    // Bytes in the layout of the type, null for no value. Texts come as one line.
    KTCode format(RDValueType, const void* value, const RDFieldFormatInstance&);
    // A value as long as those of the field may be, to find out how much room they need.
    KTCode formatSampleValue(RDValueType, std::uint32_t valueSize, const RDFieldFormatInstance&);

    void formatDouble(double hundredths, const RDNumericFieldFormatInstance&, bool showsSymbol);
    void formatDouble(double hundredths, const RDNumericFieldFormatInstance&, const PFNumberShape&, bool showsSymbol);
    void formatInteger(std::int32_t, const RDNumericFieldFormatInstance&);
    void formatInteger(std::uint32_t, const RDNumericFieldFormatInstance&); // never with a sign
    KTCode formatBoolean(bool, const RDBooleanFieldFormatInstance&);
    KTCode formatDate(KTDate, const RDDateFieldFormatInstance&);
    void formatTime(KTTime, const RDTimeFieldFormatInstance&);
    KTCode formatDateTime(KTDate, KTTime, const RDFieldFormatInstance&);
    // With the whole year and the month as a number, in the order of the user's locale.
    KTCode formatDateNumeric(KTDate, const RDDateFieldFormatInstance&);

    KTString getText() const;
    const KTString& getFirstRunText(); // becomes the main text
    void truncateRuns(std::size_t count);
    // Blanks that don't break a line are found as blanks. KTString::notFound when it isn't there.
    std::int32_t findText(std::u16string_view, std::int32_t start, KTCase, bool wholeWord) const;

    // --- In a field on a page (print/format/drawing)
    // Makes lines of the text from layout.continuationOffset on. The size comes in as the field's and goes out with the
    // height that is taken; what doesn't fit the available height goes on from the new offset. Without a font or a
    // width the text stays one.
    void breakText(std::u16string_view, const RDStringFieldFormatInstance&, const LogicalFont*, Twips availableHeight,
        TwipSize& size);
    void clipToWidth(const LogicalFont&, Twips width); // a text of one line that may not grow
    Twips getTextWidth(const LogicalFont&) const; // of the longest line
    // Answers what the value takes of the rectangle.
    TwipRect draw(KTPort&, LogicalFont&, std::uint32_t colour, const TwipRect&) const;
    TwipRect getUsedRect(const LogicalFont&, const TwipRect&) const; // with the height of its lines

    void clear(); // the texts
    void reset(); // the layout, too, but for the lines before and the rotation

    // In the order in which they are shown. The fixed ones stand at the edges of the field.
    PFSideText fixedLeading;
    PFSideText floatingLeading;
    KTString mainText;
    PFSideText floatingTrailing;
    PFSideText fixedTrailing;
    bool fixedLeadingIsInsideSign = true;
    bool fixedTrailingIsInsideSign = true;
    std::vector<PFTextRun> runs; // when there are any, they stand for all of the above
    std::uint32_t fittingCount = 0; // of the characters of a clipped line: those that are seen whole
    PFValueLayout layout;

private:
    void addCurrencySymbol(const RDNumericFieldFormatInstance&, bool isShown);
    void addSign(const RDNumericFieldFormatInstance&, bool isShown);
    void startNumber(const RDNumericFieldFormatInstance&, std::optional<bool> isNegative, bool showsSymbol);
    void endNumber();
};
