#pragma once

#include "plugins/documents/PageParts.h"
#include "plugins/worksheet/Layout.h"
#include "plugins/worksheet/SectionRows.h"

namespace worksheet {

struct RowOptions {
    bool keepsFormats = true;
    bool keepsPictures = true;
    bool hasHeadings = false;
    bool keepsPositions = false; // each line of a section is a row, and gaps become empty rows and columns
    bool keepsAlignment = true; // an object goes under the object of the chosen area that it overlaps most
    bool chopsPageHeader = false; // to its last line
};

// The tabular and the data-only form, in which every object is one cell. Nothing is merged but notes and addresses
// beside the data.
class RowLayout final : public Layout {
public:
    RowLayout(const QPFReportRecord&, const QPFWorksheetOptions&, RowOptions);

private:
    void arrange(const pages::Page&, Sections, bool wantsRepeated) override;
    void beginSheet() override;
    void addSection(const pages::Section&, const pages::Object* subreport);
    void addGrid(const pages::Section&, const pages::Object* subreport, const pages::Object& firstPiece);
    void putGridCell(xls::Block&, std::size_t row, std::size_t column, const GridTable::Place&);
    Twips getNeededHeight(const xls::Cell&, Twips width, const pages::Object&);
    Twips raiseRow(xls::Row&, const xls::Cell&, Twips width, const pages::Object&);
    bool reachesOverPaper(std::u16string_view text, std::size_t column);
    bool continueText(const pages::Object&, const pages::Object* subreport);
    void addEmptyRows(Twips gap);
    // The first row is added, and the others follow it.
    void addRow(std::span<const ColumnsOfRow>, const pages::Section&, const pages::Object* subreport);
    struct RowPlace {
        const Objects& objects; // all of the row
        std::span<const std::size_t> columns; // of these
        std::span<const ColumnsOfRow> nextRows;
        const pages::Section& section;
        const pages::Object* subreport;
        std::vector<bool> isTaken = {}; // by column

        void take(std::size_t first, std::size_t last)
        {
            isTaken.resize(std::max(isTaken.size(), last + 1));
            std::fill_n(isTaken.begin() + static_cast<std::ptrdiff_t>(first), last + 1 - first, true);
        }
    };
    bool isReadable(const xls::Cell&, const pages::Object&, std::size_t column, const RowPlace&);
    const QPFObjectRecord* findOwnColumn(const pages::Object&, const pages::Object* subreport) const;
    bool isBar(const pages::Object&, const pages::Object* subreport) const;
    std::size_t putCell(xls::Block&, const pages::Object&, std::size_t column, RowPlace&);
    struct Reach {
        std::size_t first, last; // column
    };
    Reach findReach(const pages::Object&, bool isNote, std::size_t column, const RowPlace&) const;
    std::size_t reachBesideNextRows(const xls::Cell&, const pages::Object&, Reach, const RowPlace&);
    void makeRoomForTexts(std::span<const xls::Cell>, std::span<const CellSource>, const std::vector<bool>& isTaken);
    void format(xls::Block&, std::span<const CellSource>, const RowPlace&);
    void paintBehind(xls::Block&, std::vector<CellSource>, const RowPlace&);
    using Columns = TableColumns;
    Records findColumnObjects() const;
    void takeColumnsOfGrid(Sections);
    Columns getColumns(const pages::Object* subreport) const;
    bool isCovered(std::size_t column, const TwipRect&, const Columns&) const;
    std::vector<std::size_t> findColumns(
        const Objects&, const pages::Section&, const pages::Object* subreport, const ColumnsOfRow* above) const;
    std::size_t findColumn(const pages::Object&, const pages::Section&, const Columns&,
        std::optional<std::size_t> overlapped, const pages::Object* subreport) const;
    void addPicture(xls::Block&, const pages::Object&, std::size_t column, const RowPlace&);

    const RowOptions m_wanted;
    bool m_wantsRepeated = true; // of the headings in subreports
    const bool m_hasHeadings; // the names of the fields below
    Records m_columnObjects;
    std::size_t m_columnCount = 0; // of these and those of subreports
    std::vector<QPFObjectRecord> m_gridColumns; // which are these in a report without others
    std::map<std::u16string_view, std::size_t> m_columnsByName;
    // Each subreport may have objects of the same name, so its own name comes first. It is empty in the main report.
    using FullName = std::pair<std::u16string, std::u16string>;
    static FullName getFullName(const pages::Object* subreport, const pages::Object& object)
    {
        return {std::u16string(subreport ? subreport->name.view() : u""), std::u16string(object.name.view())};
    }
    std::vector<HighText> m_highTexts; // that reach into the current row, or begin there
    std::vector<xls::PlacedPicture> m_picturesBelow; // of a section that underlays, until the next row
    struct CutText {
        xls::OpenText text;
        Twips width = 0; // of its cell
        Twips height = 0; // of its parts together
        pages::Line lastLine;
    };
    std::map<FullName, CutText> m_cutTexts; // by page breaks
    const pages::Page* m_page = nullptr;
    bool isChopped(const pages::Section& section) const
    {
        return m_wanted.chopsPageHeader && section.kind == pages::Section::Kind::pageHeader;
    }
    HeadingRows m_headings; // in a page header that is chopped
    FullName m_lastGrid;
};

} // namespace worksheet
