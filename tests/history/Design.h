#pragma once

#include "history/RandomReport.h"

// The orders and customers of a shop, with the same rows in each kind of database.
class ShopDatabase {
public:
    enum class Kind { sqlite, postgreSql, mariaDb };

    explicit ShopDatabase(Kind, const std::string& prefix = {}); // of the tables' names
    // Makes the tables anew. The widened column has longer or finer values: "pieces", "city" or "day".
    void fill(std::string_view widened = {}) const;
    void addTables(const Late& report) const;
    void addCommand(const Late& report, const std::u16string& statement) const; // on the table "orders"
    void logOn(const Late& report) const; // after opening

    const Kind kind;

private:
    void run(std::initializer_list<const char*> statements) const;

    std::string m_prefix;
    DataFile m_file {""};
    std::string m_connection; // of a server
};

// One thing that a report has. It names groups by their fields, so it fits whatever the order of the groups is.
struct Part {
    enum class Kind {
        formula,
        group,
        field, // in the details
        total,
        share, // of a group's total in that of another, or of the report
        runningTotal, // which begins anew with the group
        crossTab,
        chart,
        sorting,
        selection,
        groupSelection,
        subreport,
        alert,
        topGroups, // the first, or the last for a negative number, or all of them sorted for 0
        command,
        parameter, // see ChosenValues
        groupOption, // see GroupOption
        special, // a value of the engine; see VXSpecialVarType
        text, // with a field in it
        sqlExpression,
        suppression, // of the details or the group's footer
        option, // a property of the report
    };
    Kind kind;
    int number = 0; // for its name and its place on the page
    std::u16string field; // or the text of a formula
    std::u16string group; // to which it belongs; empty for the whole report
    std::u16string other; // a second field
    std::int32_t choice = 0; // of its kinds
};

enum ChosenValues { oneValue, severalValues, range };

enum class GroupOption { specifiedOrder, hierarchy, hidden, ownPages, keptTogether };

using Design = std::vector<Part>;

Design drawDesign(Draw&);
void addPart(const Late& report, const Part&, const ShopDatabase&); // throws when it is refused
std::string describe(const Part&);
Late addParameter(const Late& report, const std::u16string& name, int values); // of ChosenValues, for customers

Late findField(const Late& report, const std::u16string& name); // of a table, or a formula
int findGroup(const Late& report, const std::u16string& field); // from 1; 0 without a field
