#pragma once

#include "Engine.h"

#include <memory>
#include <vector>

// Records of the host's own, for reports without a database:
//     Records({u"name", u"hours"}, {{u"Ada", 38.5}, {u"Bob", 20.0}}).addTo(engine, *report, u"payslips");
// The report copies them when it runs. It doesn't save them, so a report that was opened gets them again by giveTo.
class Records {
public:
    using Row = std::vector<plat::Variant>; // texts, numbers, bool, *plat::fromCalendar({2027, 1, 31}); {} is null

    // Columns take the types of their first values, but one of whole numbers may also have others. Throws
    // std::invalid_argument if a row has another length. addTo and giveTo throw it for a value that can't take the type
    // of its column, such as a text among numbers.
    Records(std::vector<std::u16string> columns, std::vector<Row> rows);

    void addTo(const Engine&, IReport&, std::u16string_view table) const;
    void giveTo(const Engine&, IReport&, std::u16string_view table) const;

private:
    struct Data;

    plat::Variant makeCursor(const Engine&) const; // which walks through the records

    std::shared_ptr<const Data> m_data;
};
