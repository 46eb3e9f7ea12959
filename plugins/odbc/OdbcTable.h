#pragma once

#include "export/interface/QPOptions.h"
#include "plugins/records/FieldValue.h"

#include <sqlext.h>

// A new table in an ODBC data source. Unless it is committed, it is dropped by the destructor. Members fail by
// throwing PluginError.
class OdbcTable {
public:
    struct Column {
        std::u16string name;
        QPFValueType type;
        std::size_t length; // the most characters of a string
    };

    OdbcTable();
    OdbcTable(const OdbcTable&) = delete;
    OdbcTable& operator=(const OdbcTable&) = delete;
    ~OdbcTable();

    void create(const QPFOdbcOptions&, const std::vector<Column>&); // fails if the table exists
    void setValue(std::size_t column, const FieldValue&);
    void addRow(); // values that weren't set are null
    void commit();

    static constexpr std::size_t mostRows = 100; // that are sent at once

private:
    class Handle {
    public:
        Handle(SQLSMALLINT kind, const Handle* parent);
        operator SQLHANDLE() const { return m_handle.get(); }
        void check(SQLRETURN) const;

    private:
        struct Free {
            SQLSMALLINT kind;
            void operator()(SQLHANDLE handle) const { SQLFreeHandle(kind, handle); }
        };
        std::unique_ptr<void, Free> m_handle;
    };
    // One for each column. It has a cell for each row that waits to be sent.
    struct Parameter {
        void setCell(std::size_t row, std::span<const std::byte> content, SQLLEN length);

        SQLSMALLINT sqlType;
        SQLSMALLINT valueType;
        SQLULEN size;
        SQLSMALLINT decimals = 0;
        std::size_t cellSize = 0;
        std::vector<std::byte> cells = {};
        std::vector<SQLLEN> lengths = std::vector<SQLLEN>(mostRows, SQL_NULL_DATA);
    };

    std::u16string quote(std::u16string_view name) const;
    bool isSchema(std::u16string_view name) const;
    std::u16string quoteTable(std::u16string_view name) const;
    std::u16string addParameter(const Column&); // returns the type of the column in the database
    std::u16string findTypeName(SQLSMALLINT, std::size_t length) const;
    std::u16string askForType(SQLSMALLINT) const;
    bool isLikeMySQL() const;
    void run(const std::u16string& sql) const;
    void sendRows();

    Handle m_environment;
    std::optional<Handle> m_connection;
    std::optional<Handle> m_insert;
    bool m_isConnected = false;
    std::u16string m_uncommittedName; // set from when the table was created
    std::vector<Parameter> m_parameters;
    std::size_t m_rowsAtOnce = mostRows;
    std::size_t m_waitingRows = 0;
};
