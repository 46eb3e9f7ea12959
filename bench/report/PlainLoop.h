#pragma once

#include <sqlite3.h>
#include <string_view>

// One row of the view "sales" that make-data.py creates.
struct Sale {
    std::string_view region;
    std::string_view customer;
    int order;
    std::string_view day;
    std::string_view product;
    int quantity;
    double price;
    double amount;
};

// Reads the rows in the order of the report, as directly as SQLite allows. This is the floor of the report benchmarks.
template <typename Visit>
bool readSales(const char* databaseFile, Visit visit)
{
    sqlite3* database = nullptr;
    sqlite3_stmt* query = nullptr;
    sqlite3_open_v2(databaseFile, &database, SQLITE_OPEN_READONLY, nullptr);
    sqlite3_prepare_v2(
        database, "SELECT * FROM sales ORDER BY region, customer, ordered_on, order_id", -1, &query, nullptr);
    auto text = [&](int column) { return reinterpret_cast<const char*>(sqlite3_column_text(query, column)); };
    int status = SQLITE_ERROR;
    while (query && (status = sqlite3_step(query)) == SQLITE_ROW) {
        visit(Sale {text(0), text(1), sqlite3_column_int(query, 2), text(3), text(4), sqlite3_column_int(query, 5),
            sqlite3_column_double(query, 6), sqlite3_column_double(query, 7)});
    }
    sqlite3_finalize(query);
    sqlite3_close(database);
    return status == SQLITE_DONE;
}
