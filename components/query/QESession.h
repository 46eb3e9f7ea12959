#pragma once

#include "query/Forward.h"
#include "query/base/QEDriver.h"
#include "query/base/QEObject.h"

#include <mutex>

// An open database, shared by all connection infos that match. It closes with the last of them.
class QESession final : public QEObject {
public:
    QESession(const QEDriver& driver, QELogon logon, std::unique_ptr<QEDatabase> database)
        : m_driver(driver)
        , m_logon(std::move(logon))
        , m_database(std::move(database))
    {
    }

    const QEDriver& getDriver() const { return m_driver; }
    const QELogon& getLogon() const { return m_logon; } // that opened it
    QEDatabase& getDatabase() const { return *m_database; }
    // Held by whoever asks the database: asynchronous runs do so on threads of their own.
    std::recursive_mutex& getMutex() { return m_mutex; }
    bool isAlive(); // asks the server; a database that is busy is alive
    bool hasGone() const { return m_hasGone; } // was found dead

    // The entry of the catalogue that is meant, whose name and qualifiers may be written in another way: all of them,
    // only the inner ones, in other letter case.
    QEResult<std::optional<QETableInfo>> findTable(const QETableInfo& meant);
    QEResult<bool> isThere(const QETableInfo&); // asks the database anew

    // Statements are prepared once and kept between their runs.
    std::unique_ptr<QEStatement> takeStatement(const KTString& sql); // null when none is kept
    void keepStatement(const KTString& sql, std::unique_ptr<QEStatement>);

private:
    QECode readTables();

    std::recursive_mutex m_mutex;
    std::atomic<bool> m_hasGone = false;
    const QEDriver& m_driver;
    QELogon m_logon;
    std::unique_ptr<QEDatabase> m_database;
    std::optional<std::vector<QETableInfo>> m_tables; // as last read
    std::vector<std::pair<KTString, std::unique_ptr<QEStatement>>> m_statements; // the one kept last stands last
};
