#pragma once

#include "charts/valuegrid/DSGridKey.h"
#include "ktlib/objects/KTObjectWithDependencies.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/RDFollowed.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"

class RDAnalysisObjectDefinition;

// Returns a value as charts and maps draw it: numbers as they are written, dates and times as days since 1900. A null
// value and other types, Booleans included, have no such number.
std::optional<double> toGridNumber(RDValueType, const void* value);

KTString makeValueToolTip(const KTString& label, double); // "East : 12.5"

// The colour that a highlighting item gave. Of two colours, the one with the lower priority number wins.
struct DSGridColour {
    static constexpr std::uint32_t none = 0xFF000000;

    std::uint32_t colour = none;
    std::uint16_t priority = 0;

    bool isSet() const { return colour != none; }
    bool operator==(const DSGridColour&) const = default;
};

// The value of the group behind a row or a column.
struct DSGridHeaderValue {
    RDValueType type;
    RDValueBytes bytes; // empty: null

    const void* get() const { return bytes.empty() ? nullptr : bytes.data(); }
};

// The table of numbers that a chart or map draws. A row is a series and a column is a group; both have labels. The
// dependents of a grid are notified with KTChange::goingAway when it is destroyed.
class DSGridValueBase : public KTObjectWithDependencies {
public:
    using Index = std::int32_t;
    enum class Axis { rows = 0, columns = 1 };
    enum class ToolTip { full, labelOnly };
    struct ColouredCell {
        Index row;
        Index column;
        DSGridColour colour;
    };
    static constexpr Index whole = -1; // in place of a row: the column as a whole, and the other way round

    ~DSGridValueBase() override;

    virtual bool isMapGrid() const = 0;
    RDAnalysisObject* getReportObject() const { return key.reportObject; }
    RDAnalysisObjectDefinition* getAnalysisDefinition() const; // null without an object

    DSGridKey key;
    std::uint16_t dataSourceStamp = 0; // the generation of the data that it was last used with
    // By axis, for a chart that a group of the report has: the places of its names among those of all groups.
    std::array<std::vector<Index>, 2> placesInReport;

    // --- Reading. What lies outside the table is empty.
    Index getNRows() const { return m_rows.size(); }
    Index getNColumns() const { return m_columns.size(); }
    bool hasData() const { return getNRows() > 0 && getNColumns() > 0; }
    std::optional<double> getValue(Index row, Index column, std::uint16_t layer = 0) const;
    double getNumber(Index row, Index column, std::uint16_t layer = 0) const; // 0 for an empty cell
    KTString getRowLabel(Index row) const { return m_rows.getLabel(row); }
    KTString getColumnLabel(Index column) const { return m_columns.getLabel(column); }
    std::optional<Index> findRow(const KTString& label) const { return m_rows.find(label); }
    std::optional<Index> findColumn(const KTString& label) const { return m_columns.find(label); }
    const DSGridHeaderValue* getColumnValue(Index column) const; // null when the column has none
    KTString getToolTip(Index row, Index column, ToolTip = ToolTip::full) const; // "Sales: East : 12.5"
    // Differs between any two grids of the process, and changes with each change of this one.
    std::uint64_t getRevision() const { return m_revision; }

    // --- Filling. The table grows as needed.
    void clear();
    void setRowLabel(Index row, const KTString&); // labels lose their trailing blanks
    void setColumnLabel(Index column, const KTString&);
    // Returns the row that has this value, which is appended if there is none. Equal values with another distinction
    // have rows of their own.
    Index addRowValue(RDFieldDefinition*, RDValueType, const void* value, std::string_view distinction = {});
    Index addColumnValue(RDFieldDefinition*, RDValueType, const void* value); // always appends a column
    void addNumber(Index row, Index column, double, std::uint16_t layer = 0); // to what the cell holds
    void setValueFromTyped(Index row, Index column, RDValueType, const void* value, std::uint16_t layer = 0);

    // --- Colours. A row or column may be `whole`.
    void setHeaderColour(Index, Axis, DSGridColour);
    void setCellColour(Index row, Index column, DSGridColour);
    DSGridColour getHeaderColour(Index, Axis) const;
    std::vector<ColouredCell> getColouredCells() const; // column by column

    // Writes the labels again if the grid was stored under another locale, and returns whether it was. The groupings
    // may be null.
    bool refreshLabelsForLocale(const RDGroupOptions* ofRows, const RDGroupOptions* ofColumns);
    bool refreshLabelsForLocale(); // with the groupings of its definition
    void markLocaleChanged() { m_isLocaleChanged = true; }

    // --- Storage (DSValueGridStorage.cpp). Data sources are stored by their position in the list.
    bool isStorable() const; // false when it is too large for its records; it is then left out and computed again
    KTCode storeGrid(KTRecordArchive&, DSGridKey::DataSources) const;
    static KTResult<std::unique_ptr<DSGridValueBase>> createValueGridFromArchive(
        KTRecordArchive&, RDReportDefinition&, DSGridKey::DataSources);

    void dependeeChanged(KTObject& sender, const KTChange&) override;

    // --- For designers
    DSGridColour getCellColour(Index row, Index column) const;

protected:
    explicit DSGridValueBase(RDAnalysisObject*);

    double m_largestValue = 0;

private:
    friend class DSValueGridStorage;
    using Colours = std::map<std::uint32_t, DSGridColour>;

    // The rows or the columns.
    struct Headers {
        explicit Headers(KTObject& owner)
            : field(owner)
        {
        }

        Index size() const { return static_cast<Index>(labels.size()); }
        void include(Index);
        KTString getLabel(Index) const;
        void setLabel(Index, KTString);
        std::optional<Index> find(KTString label) const;
        Index append(RDFieldDefinition*, RDValueType, const void* value);
        void clear();

        std::vector<KTString> labels;
        std::unordered_map<std::u16string, Index> byLabel;
        std::vector<DSGridHeaderValue> values; // may end before the labels do
        RDFollowed<RDFieldDefinition> field; // of the first value
        Colours colours;
    };
    using Column = std::vector<double>; // up to its last number; NaN is an empty cell
    using Layer = std::vector<Column>;

    bool hasStorableValues(const Headers&) const;
    void relabel(Headers&, const RDGroupOptions*);

    Headers m_rows {*this};
    Headers m_columns {*this};
    std::unordered_map<std::string, Index> m_rowsByValue; // by the bytes of the value
    std::vector<Layer> m_layers {1};
    Colours m_cellColours; // by column * 65536 + row
    std::uint32_t m_locale; // of the labels
    bool m_isLocaleChanged = false;
    std::uint64_t m_revision;
};

class DSChartValueGrid final : public DSGridValueBase {
public:
    explicit DSChartValueGrid(RDAnalysisObject* object = nullptr)
        : DSGridValueBase(object)
    {
    }

    bool isMapGrid() const override { return false; }
    double getLargestValue() const { return m_largestValue; } // at least 0
};

// A map reads its grid the other way round: each group is a region, and each series is a field of the region.
class DSMapValueGrid final : public DSGridValueBase {
public:
    explicit DSMapValueGrid(RDAnalysisObject* object = nullptr)
        : DSGridValueBase(object)
    {
    }

    bool isMapGrid() const override { return true; }
    double getNumberAt(Index region, Index field) const { return getNumber(field, region); }
    // Returns whether the groups are named groups that each list their members.
    bool hasListConditionsOnly() const;
};
