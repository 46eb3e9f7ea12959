#pragma once

#include "export/interface/QPLayoutRecords.h"
#include "plugins/pagereader/Page.h"
#include "plugins/workbook/Workbook.h"

namespace worksheet {

// Which object a cell of a block shows.
struct CellSource {
    std::size_t row = 0;
    std::size_t column = 0;
    const pages::Object* object = nullptr;
    const pages::Section* section = nullptr; // null inside a subreport or a cross-tab
    std::size_t rowCount = 1;
};

// Turns the summaries in footers into worksheet functions over the details above them. A summary stays a plain number
// unless the function gives the same result, which it doesn't when records are hidden or lie on another sheet.
class Totals {
public:
    explicit Totals(const QPFReportRecord&);

    void beginSheet();
    // Call it for each block before that is added. The sources come in the order of their sections.
    void insertFunctions(xls::Block&, std::size_t firstRow, std::span<const CellSource>);

private:
    struct Summary {
        xls::Subtotal::Function function;
        std::u16string field;
    };
    struct Number {
        std::size_t row;
        double value;
    };
    // Where the details of the current group of a level have begun.
    struct Group {
        pages::GroupPath path;
        std::size_t firstRow;
    };

    void noteDetail(const CellSource&, std::size_t row);
    std::optional<xls::Subtotal> findFunction(const CellSource&, std::size_t row, double value) const;

    std::map<std::u16string, Summary, std::less<>> m_summaries; // by the name of their object
    std::map<std::u16string, std::u16string, std::less<>> m_detailFields; // likewise

    // Of the current sheet
    std::map<std::u16string, std::size_t> m_columns; // by field
    std::map<std::size_t, std::vector<Number>> m_numbers; // by column; the functions aren't among them
    std::vector<Group> m_groups; // the report is level 0
    std::size_t m_lastDetailRow = 0;
};

} // namespace worksheet
