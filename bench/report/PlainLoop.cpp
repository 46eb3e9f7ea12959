// plain-loop DATABASE               reads the view "sales"
// plain-loop DATABASE TABLE FILE    copies the table's pictures into a file

#include "PlainLoop.h"

#include <fstream>
#include <string>

static bool copyPictures(const char* databaseFile, const std::string& table, const char* file)
{
    std::ofstream out(file, std::ios::binary);
    sqlite3* database = nullptr;
    sqlite3_stmt* query = nullptr;
    sqlite3_open_v2(databaseFile, &database, SQLITE_OPEN_READONLY, nullptr);
    sqlite3_prepare_v2(database, ("SELECT picture FROM " + table).c_str(), -1, &query, nullptr);
    int status = SQLITE_ERROR;
    while (query && (status = sqlite3_step(query)) == SQLITE_ROW)
        out.write(static_cast<const char*>(sqlite3_column_blob(query, 0)), sqlite3_column_bytes(query, 0));
    sqlite3_finalize(query);
    sqlite3_close(database);
    return status == SQLITE_DONE && out.flush().good();
}

int main(int argumentCount, char** arguments)
{
    if (argumentCount == 4)
        return copyPictures(arguments[1], arguments[2], arguments[3]) ? 0 : 1;
    double sum = 0;
    auto add = [&](const Sale& sale) { sum += sale.amount + static_cast<double>(sale.product.size()); };
    return argumentCount == 2 && readSales(arguments[1], add) && sum > 0 ? 0 : 1;
}
