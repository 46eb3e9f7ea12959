#pragma once

#include "platform/drawing/Font.h"
#include "plugins/pagereader/Page.h"
#include "plugins/workbook/Workbook.h"
#include "plugins/worksheet/NumberFormats.h"

#include <deque>

namespace worksheet {

// Turns the objects of a page into cells and pictures of a workbook.
class CellMaker {
public:
    struct Options {
        bool keepsFormats = true; // otherwise only dates and times have one, since they can't be read without it
        bool convertsDatesToTexts = false;
        std::uint32_t locale = 0; // of the report
    };

    CellMaker(xls::Workbook&, Options);

    const Options options;

    // Returns a cell without border and background. Its text exists until the next page begins.
    xls::Cell makeCell(const pages::Object&);
    // Indents a left-aligned text that begins behind the cell's place on the page, as far as there is room.
    void indent(xls::Cell&, const pages::Object&, Twips cellLeft, Twips cellWidth, Twips least = 0);
    static Twips getCellWidth(const xls::Cell&, Twips textWidth); // with margins and indentation
    // Returns the width at which a worksheet program breaks no word that the page shows whole, and has room for a text
    // of one line.
    Twips getNeededWidth(const xls::Cell&, const pages::Object&);
    // Returns the height at which it shows all lines that the page shows.
    Twips getNeededHeight(const xls::Cell&, const pages::Object&, Twips cellWidth);
    // Returns how many lines a text takes in a cell without formats.
    std::int32_t countPlainLines(std::u16string_view text, Twips cellWidth);
    // Lets a cell cut a text that the page cuts, too, where it would shrink otherwise and can't run over another cell.
    void cutAsOnPage(std::span<xls::Row>, const xls::Range&, const pages::Object&) const;
    void limitFont(xls::Cell&, const pages::Object&, Twips rowHeight); // so that a text of one line fits
    // Programs show pictures above the cells, so the texts on one become a part of it unless it is transparent. Returns
    // nothing when the object has no usable picture.
    std::optional<std::size_t> addPicture(const pages::Object&, std::span<const pages::Object* const> texts = {});
    void beginPage(); // forgets what it knows by the addresses of the last page

private:
    using TabColumns = std::map<std::ptrdiff_t, std::vector<Twips>>; // widths by the number of tabs in a line
    static TabColumns measureColumns(std::u16string_view text, const pages::Object&);
    std::u16string fillGaps(
        std::u16string_view text, const pages::Object&, const pages::Paragraph&, const TabColumns& = {}) const;
    std::u16string_view getShownText(const pages::Object&); // is valid until m_text changes
    std::u16string_view makeShownText(const pages::Object&); // likewise
    std::u16string_view getWholeText(const pages::Object&); // likewise, with tabs
    bool takeFurtherLines(const pages::Object&, std::u16string_view shown);
    std::u16string_view keepDirections(std::u16string_view text, const std::vector<pages::Paragraph>&);
    bool putValue(xls::Cell&, const pages::Field&, std::u16string_view shown);
    void putNumber(xls::Cell&, double, const pages::Field&);
    bool putMoment(xls::Cell&, std::optional<pages::Date>, std::optional<pages::Time>, const pages::Field&);
    void putLook(xls::Cell&, const pages::Object&);
    std::uint16_t findFont(const pages::Font&, Twips size);
    std::uint16_t findFormat(const pages::Field&, Sign = Sign::shown);
    struct Lines {
        std::int32_t count = 1;
        Twips longestWord = 0;
    };
    enum class Slashes : std::uint8_t { asOnPage, asInPrograms };
    // Breaks a paragraph as a worksheet program does.
    Lines breakIntoLines(
        const xls::Cell&, std::u16string_view paragraph, Twips width, Slashes slashes = Slashes::asOnPage) const;
    std::int32_t countLines(const xls::Cell&, std::u16string_view paragraph, Twips width) const;
    Twips measure(const xls::Cell&, std::u16string_view) const;

    xls::Workbook& m_book;
    std::map<std::pair<const pages::Font*, Twips>, std::uint16_t> m_fonts; // with their sizes
    std::map<std::uint16_t, std::shared_ptr<const plat::Font>> m_measures; // of the workbook's fonts, in twips
    std::map<std::tuple<const pages::FieldFormat*, pages::ValueType, bool, Sign>, std::uint16_t> m_formats;
    std::map<std::pair<const plat::Picture*, pages::Colour>, std::optional<std::size_t>>
        m_pictures; // on their backgrounds
    std::u16string m_text; // the last text that was put together
    const pages::Object* m_shownObject = nullptr; // whose text is m_shownText, until m_text changes
    std::u16string_view m_shownText;
    std::deque<std::u16string> m_texts; // those that are in cells
};

// Whether the second line of a paragraph begins with what had no room at the end of the first one. That ends with a
// space, except in scripts without spaces.
bool isWrapped(const pages::Line&, const pages::Line& next, Twips width);
// Makes a text shrink to fit its cells if a neighbouring cell would cut it off.
void shrinkIfHemmedIn(xls::Style&, const std::vector<bool>& isTaken, std::size_t firstColumn, std::size_t lastColumn);
// Returns the first and the last column that a text of one line may run over without leaving the colour behind it.
std::pair<std::size_t, std::size_t> findRoomOnColour(std::span<const xls::Cell>, std::size_t column);
// Gives the cells of a range a background, and lines along its edges. The rows must have these cells.
void paint(std::span<xls::Row>, const xls::Range&, const pages::Border&);
xls::Edge toEdge(VXLineStyle, const pages::Border&);

} // namespace worksheet
