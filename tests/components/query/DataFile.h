/*
 * Gives a test an SQLite file of its own in the temporary folder and deletes it with the object.
 * Statements go straight through the SQLite library, not through the drivers under test, and each
 * call of run opens and closes its own connection.
 */
#pragma once

#include "ktlib/base/KTString.h"

#include <cstdio>
#include <gtest/gtest.h>
#include <sqlite3.h>
#include <unistd.h>

// A data file made of statements, removed with the object.
class DataFile {
public:
    // The process id keeps programs that run at once apart, the counter the files of one program.
    explicit DataFile(const char* statements)
        : m_path(::testing::TempDir() + "data-" + std::to_string(getpid()) + "-" + std::to_string(++s_count) + ".db")
    {
        run(statements);
    }
    ~DataFile() { std::remove(m_path.c_str()); }
    DataFile(const DataFile&) = delete;
    DataFile& operator=(const DataFile&) = delete;

    void run(const char* statements) const
    {
        sqlite3* database = nullptr;
        sqlite3_open(m_path.c_str(), &database);
        char* error = nullptr;
        EXPECT_EQ(sqlite3_exec(database, statements, nullptr, nullptr, &error), SQLITE_OK) << error;
        sqlite3_free(error);
        sqlite3_close(database);
    }

    const std::string& getPath() const { return m_path; }
    KTString getConnectionText() const { return KTString::fromUtf8("Data File=" + m_path); }

private:
    static inline int s_count = 0;
    std::string m_path;
};
