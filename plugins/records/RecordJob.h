#pragma once

#include "ktlib/base/Geometry.h"
#include "plugins/records/DataJob.h"
#include "plugins/records/GridLines.h"

// A format that exports records. This class runs through the areas and sections of each record, and calls the virtual
// functions for those that are shown. A subreport runs through the same functions.
class RecordJob : public DataJob {
public:
    RecordJob(const char16_t* extension, const QPFReportRecord&);

    void start() final;
    void processPosition(const QPFPositionRecord&);
    void end() final;
    virtual std::uint32_t getPageCount() const { return 0; } // see QPFGetPageCountW

protected:
    virtual void beginDocument() { } // is called again if the pages were counted first
    virtual void endDocument() { flush(); }
    // Around the report, a group or the details of one record.
    virtual void beginPair(const QPFAreaRecord& /*header*/) { }
    virtual void endPair() { }
    // Around the sections of an area, if any is shown.
    virtual void beginArea(const QPFAreaRecord&, const QPFSectionFormatRecord&) { }
    virtual void endArea(const QPFSectionFormatRecord&) { }
    // The values of the section's objects can be read only in the first of these.
    virtual void writeSection(const QPFAreaRecord&, const QPFSectionRecord&, const QPFSectionFormatRecord&) = 0;
    // Returns what takes back all that is written from now on, for a section that turns out to be blank.
    virtual std::function<void()> markPlace()
    {
        return [this, length = out.size()] {
            out.resize(length);
            textsAbove = {};
        };
    }
    // Returns whether it has taken the section back, to begin a page before it. The section is then written anew, since
    // its values may depend on the page.
    virtual bool beginsPageBefore(const QPFSectionFormatRecord&) { return false; }
    virtual void sectionLeft(const QPFSectionRecord&, const QPFSectionFormatRecord&) { }
    // A section that isn't shown, or null for an area without shown sections. It may still break the page.
    virtual void passHidden(const QPFAreaRecord&, const QPFSectionRecord*, const QPFSectionFormatRecord&) { }
    // These are called after the report header and the report footer of the main report.
    virtual void beginPages() { exportPageArea(Side::header); }
    virtual void endPages() { exportPageArea(Side::footer); }

    void exportPageArea(Side);
    // Exports a subreport in its place, with rows of its own. One that is shown on demand is a text: its caption.
    void exportSubreport(const QPFSubreportRecord&);
    static bool isInPlace(const QPFObjectRecord& object)
    {
        return object.kind == QPFObjectKind::subreport && !object.subreport->isOnDemand;
    }
    static bool showsText(const QPFObjectRecord& object)
    {
        return object.kind == QPFObjectKind::text
            || (object.kind == QPFObjectKind::subreport && object.subreport->isOnDemand);
    }
    static TwipRect getRect(const QPFObjectRecord& object)
    {
        return TwipRect {0, 0, object.width, object.height}.offsetBy(object.left, object.top);
    }
    bool isInSubreport() const { return m_run.report != &report; }
    const QPFAreaRecord* findArea(QPFAreaKind) const; // the first one of the main report
    const QPFAreaRecord* findDetails() const; // of the subreport that runs, or of the main report
    // The same, or the footer of the innermost group in a report of totals alone.
    const QPFAreaRecord* findTable();

    using Line = std::vector<const QPFObjectRecord*>;
    // Subreports and grids
    static bool hasOwnRows(const QPFObjectRecord& object)
    {
        return isInPlace(object) || object.kind == QPFObjectKind::grid;
    }
    static bool takeTurns(const QPFAreaRecord&); // since all sections have a formula, so that they share their columns
    // Whether most columns of the table have a heading in this line. Those of a record's further lines have none.
    enum class RowsOfTable { records, lines };
    bool areHeadings(const QPFAreaRecord&, const QPFSectionRecord&, const Line&, RowsOfTable);
    // Returns the cell of a row in the table that a heading or a total lies over or under. Other values in headers
    // follow their labels, and so do totals in that of the report.
    std::optional<std::size_t> findColumn(
        const QPFAreaRecord&, const QPFSectionRecord&, const Line&, const QPFObjectRecord&, RowsOfTable);
    // Returns the cells of fields that all stand below a heading in the line above, as in tiles, and otherwise nothing.
    std::vector<std::size_t> findCellsBelowHeadings(const Line&) const;
    struct PlacedObjects {
        Line objects;
        std::vector<std::size_t> cells; // in which they stand

        void add(const QPFObjectRecord& object, std::size_t cell)
        {
            objects.push_back(&object);
            cells.push_back(cell);
        }
    };
    PlacedObjects textsAbove; // of the line above in the same area
    // Returns the cell of what an object lies under, or the first one.
    static std::size_t findCellBelow(const PlacedObjects& above, const QPFObjectRecord&);

    static bool mayBeShown(const QPFSectionFormatRecord& design) { return design.isShown || design.suppressFormula; }
    // The fields, texts, subreports and grids of a section that may be shown, line by line and from left to right.
    const std::vector<Line>& getDesignedLines(const QPFSectionRecord&);
    // The same without those that a handler hides for the current record. Call it only in writeSection().
    const std::vector<Line>& getLines(const QPFSectionRecord&);
    // The same as rows of a table, in which a heading of several lines stands beside the others. Headings and totals
    // that lie over or under no column follow the others, which so stay in theirs.
    const std::vector<Line>& getRows(const QPFAreaRecord&, const QPFSectionRecord&, RowsOfTable);

    const QPFObjectFormatRecord& getFormat(const QPFObjectRecord&) const; // for the current record
    FieldValue readField(const QPFFieldReferenceRecord&) const;
    // Appends what a field or a text object shows, in UTF-8. Returns how a field is aligned.
    QPFAlignment appendShown(std::string&, const QPFFieldReferenceRecord&, const FieldValue&) const;
    // Returns false for a text that repeats the last one and is to be left out, unless the format wants all values.
    bool appendShownText(std::string&, const QPFObjectRecord&) const;
    // Appends a field object's value in the given style. A string loses its markup, and gives way to a display string.
    void appendValue(std::string&, const QPFObjectRecord&, const FieldValue&, ValueStyle) const;
    // Gives the lines of a grid with their texts: as the report shows them, or in the given style. Their values are
    // valid until the next grid is read.
    void readGrid(const QPFObjectRecord&, std::optional<ValueStyle>, const TakeGridLine&) const;

    const QPFReportRecord& report;

private:
    struct Run {
        const QPFReportRecord* report;
        bool hasBegun = false;
    };

    void exportLevel(std::uint16_t level, Side) final;
    void exportArea(const QPFAreaRecord&);
    bool exportSection(const QPFAreaRecord&, const QPFSectionFormatRecord& areaFormat, const QPFSectionRecord&,
        const QPFSectionFormatRecord&, bool& hasBegun);
    enum class Content : std::uint8_t { none, ofSubreports, some }; // that of subreports is known once they have run
    Content findContent(const QPFSectionRecord&) const;
    void exportHierarchyFooters(const QPFAreaRecord&);
    const Line& getLongestLine(const QPFSectionRecord&); // the last of them, or an empty one if it is never shown
    // Whether the next line has the headings of columns, and this one those of several columns each.
    bool isAboveHeadings(const QPFAreaRecord&, const Line&);
    static std::vector<Line> joinLines(std::vector<Line>); // as rows of a table
    // Returns which of the texts above or below a line belongs to each of its values, or nothing if one has none.
    static std::vector<std::size_t> findLabels(const Line& texts, const Line&);
    // Figures above their labels stand in the columns of those, as in tiles.
    std::optional<std::size_t> findColumnOfLabel(
        const QPFAreaRecord&, const QPFSectionRecord&, const Line&, const QPFObjectRecord& value, RowsOfTable);
    struct Place {
        std::optional<std::size_t> cell;
        bool isBehindTable = false; // since another of the line has the nearest column
    };
    Place findPlace(const QPFObjectRecord& value, const Line&, const QPFAreaRecord& table, RowsOfTable);
    void readGridEntry(GridEntry&, std::optional<ValueStyle>) const;

    Run m_run;
    struct Lines {
        std::vector<Line> all;
        std::vector<Line> shown; // for the current record, if a handler decides about some of their objects
        std::vector<Line> rows; // the same of a header
        bool hasHandler = false;
    };

    std::unordered_map<const QPFSectionRecord*, Lines> m_lines;
    std::unordered_map<const QPFObjectRecord*, Place> m_places; // of headings and totals
};
