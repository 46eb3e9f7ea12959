// plain-loop DATABASE               reads the view "sales"
// plain-loop DATABASE N             reads the first N orders, and each once more with a query of its own
// plain-loop DATABASE invoices N    opens the database N times, and reads an invoice and its payments each time
// plain-loop DATABASE TABLE FILE    copies the table's pictures into a file

#include "PlainLoop.h"

#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

// Writes the pictures one after the other with nothing in between, just as the database holds
// them.
static bool copyPictures(const char* databaseFile, const std::string& table, const char* file)
{
    std::ofstream out(file, std::ios::binary);
    sqlite3* database = nullptr;
    sqlite3_stmt* query = nullptr;
    sqlite3_open_v2(databaseFile, &database, SQLITE_OPEN_READONLY, nullptr);
    sqlite3_prepare_v2(database, ("SELECT picture FROM " + table).c_str(), -1, &query, nullptr);
    // If the query can't be prepared, the loop never runs and this value makes the function fail.
    int status = SQLITE_ERROR;
    while (query && (status = sqlite3_step(query)) == SQLITE_ROW)
        out.write(static_cast<const char*>(sqlite3_column_blob(query, 0)), sqlite3_column_bytes(query, 0));
    sqlite3_finalize(query);
    sqlite3_close(database);
    // The stream holds back what it has not written yet, so it is flushed before its state is
    // asked.
    return status == SQLITE_DONE && out.flush().good();
}

// Collects the ids with one query, then looks up each order with a second one that is prepared
// just once.
static bool readOrdersTwice(const char* databaseFile, int count)
{
    sqlite3* database = nullptr;
    sqlite3_stmt* all = nullptr;
    sqlite3_stmt* one = nullptr;
    sqlite3_open_v2(databaseFile, &database, SQLITE_OPEN_READONLY, nullptr);
    sqlite3_prepare_v2(database, "SELECT id FROM orders WHERE id <= ?", -1, &all, nullptr);
    sqlite3_prepare_v2(database, "SELECT ordered_on FROM orders WHERE id = ?", -1, &one, nullptr);
    std::vector<int> ids;
    sqlite3_bind_int(all, 1, count);
    while (sqlite3_step(all) == SQLITE_ROW)
        ids.push_back(sqlite3_column_int(all, 0));
    sqlite3_finalize(all);
    // Adding up the lengths makes use of each value, and a sum of zero tells that nothing was
    // read.
    std::size_t length = 0;
    for (const int id : ids) {
        sqlite3_bind_int(one, 1, id);
        while (sqlite3_step(one) == SQLITE_ROW)
            length += sqlite3_column_bytes(one, 0);
        // SQLite takes a new value for the parameter only after the statement has been reset.
        sqlite3_reset(one);
    }
    sqlite3_finalize(one);
    sqlite3_close(database);
    return length > 0;
}

// Opens and closes the database in each call, so the cost of connecting and of preparing both
// queries is included.
static bool readInvoice(const char* databaseFile, int number)
{
    sqlite3* database = nullptr;
    sqlite3_open_v2(databaseFile, &database, SQLITE_OPEN_READONLY, nullptr);
    std::size_t length = 0;
    // The first query gives a row for each item, with the invoice and its customer repeated in
    // each. Both queries take the invoice number as their only parameter.
    for (const char* sql : {"SELECT * FROM invoices JOIN customers ON customers.id = customer_id JOIN items ON"
                            " invoice_id = invoices.id JOIN products ON products.id = product_id WHERE invoices.id = ?",
             "SELECT * FROM payments WHERE invoice_id = ?"}) {
        sqlite3_stmt* query = nullptr;
        sqlite3_prepare_v2(database, sql, -1, &query, nullptr);
        sqlite3_bind_int(query, 1, number);
        while (sqlite3_step(query) == SQLITE_ROW) {
            for (int column = 0; column < sqlite3_column_count(query); ++column)
                length += sqlite3_column_bytes(query, column);
        }
        // Every statement must be finalized before the database is closed, or SQLite refuses to
        // close it.
        sqlite3_finalize(query);
    }
    sqlite3_close(database);
    return length > 0;
}

int main(int argumentCount, char** arguments)
{
    // This must be asked before the other form with three arguments, which would take the word for
    // the name of a table.
    if (argumentCount == 4 && std::string(arguments[2]) == "invoices") {
        int found = 0;
        // The numbers go from 1001 to 1144 and round again, the same ones that the invoices
        // command of the host workloads uses.
        for (int i = 0; i < std::atoi(arguments[3]); ++i)
            found += readInvoice(arguments[1], 1001 + i % 144);
        return found > 0 ? 0 : 1;
    }
    if (argumentCount == 3)
        return readOrdersTwice(arguments[1], std::atoi(arguments[2])) ? 0 : 1;
    if (argumentCount == 4)
        return copyPictures(arguments[1], arguments[2], arguments[3]) ? 0 : 1;
    // The exit status depends on this sum, so the loop has to look at a number and a text of each
    // row.
    double sum = 0;
    auto add = [&](const Sale& sale) { sum += sale.amount + static_cast<double>(sale.product.size()); };
    // The count is checked first, because without an argument there is no file name to read.
    return argumentCount == 2 && readSales(arguments[1], add) && sum > 0 ? 0 : 1;
}
