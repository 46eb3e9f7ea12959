/*
 * Wraps the SQLite driver so that one chosen call fails, either with an error result or with
 * std::bad_alloc, while the rest pass through to the real objects. The driver's open wraps the
 * real database, and that database's prepare wraps the real statement. Both wrappers refer back to
 * the one driver, which holds the shared countdown and the number of live wrappers, so the driver
 * must outlive them.
 */
#pragma once

#include "query/drivers/QEDrivers.h"

// A driver that does what SQLite's does until a certain call, which fails.
class FailingDriver final : public QEDriver {
public:
    enum class Failure { error, noMemory };
    explicit FailingDriver(int failingCall, Failure failure = Failure::error)
        : m_callsLeft(failingCall)
        , m_failure(failure)
    {
    }

    // Zero-based: 0 fails the next counted call, 2 lets two through and fails the third. A value
    // of 0 or more also makes hasFailed() false again.
    void failAt(int call) { m_callsLeft = call; } // counted from now
    // The failing call takes the countdown from 0 to -1, so a negative value means it has
    // happened. A negative start would read as failed at once.
    bool hasFailed() const { return m_callsLeft < 0; }
    int getLiveObjects() const { return m_liveObjects; } // databases and statements

    std::u16string_view getName() const override { return QEGetSQLiteDriver()->getName(); }
    std::u16string_view getServerType() const override { return u"Failures"; }
    bool usesFiles() const override { return true; }
    void describeLogon(QEPropertyBag&) const override { }

    QEResult<std::unique_ptr<QEDatabase>> open(const QELogon& logon) const override
    {
        TRY(call());
        // If the real open fails, TRY returns before a Database exists, so the live count stays as
        // it was.
        return std::make_unique<Database>(*this, TRY(QEGetSQLiteDriver()->open(logon)));
    }

private:
    // Ties the live count to a wrapper's lifetime: it changes on construction and destruction, not
    // on close().
    struct Life {
        explicit Life(const FailingDriver& its)
            : driver(its)
        {
            ++driver.m_liveObjects;
        }
        ~Life() { --driver.m_liveObjects; }
        const FailingDriver& driver;
    };

    class Statement final : public QEStatement {
    public:
        Statement(const FailingDriver& driver, std::unique_ptr<QEStatement> real)
            : m_life(driver)
            , m_real(std::move(real))
        {
        }
        std::span<const QEColumnInfo> getColumns() const override { return m_real->getColumns(); }
        QECode execute(std::span<const QEBoundValue> values, std::span<const QEType> types) override
        {
            // Counted before the real call, so a failing execute never reaches SQLite.
            TRY(m_life.driver.call());
            return m_real->execute(values, types);
        }
        QECode fetch(QEBlock& block) override
        {
            TRY(m_life.driver.call());
            return m_real->fetch(block);
        }
        void close() override { m_real->close(); }
        void cancel() override { m_real->cancel(); }

    private:
        // Declared before m_real and so destroyed after it: the count drops only once the real
        // statement is gone.
        Life m_life;
        std::unique_ptr<QEStatement> m_real;
    };

    class Database final : public QEDatabase {
    public:
        Database(const FailingDriver& driver, std::unique_ptr<QEDatabase> real)
            : m_life(driver)
            , m_real(std::move(real))
        {
        }
        // getDialect and isAlive don't use up the countdown.
        const QEDialect& getDialect() const override { return m_real->getDialect(); }
        bool isAlive() override { return m_real->isAlive(); }
        QEResult<std::vector<QETableInfo>> getTables() override
        {
            TRY(m_life.driver.call());
            return m_real->getTables();
        }
        QEResult<std::vector<QEColumnInfo>> getColumns(const QETableInfo& table) override
        {
            TRY(m_life.driver.call());
            return m_real->getColumns(table);
        }
        QEResult<std::vector<QEIndexInfo>> getIndexes(const QETableInfo& table) override
        {
            TRY(m_life.driver.call());
            return m_real->getIndexes(table);
        }
        QEResult<std::vector<QEParameterInfo>> getParameters(const QETableInfo& table) override
        {
            TRY(m_life.driver.call());
            return m_real->getParameters(table);
        }
        QEResult<std::unique_ptr<QEStatement>> prepare(std::u16string_view sql) override
        {
            TRY(m_life.driver.call());
            // The statement gets the driver itself, not the database, so its execute and fetch
            // continue the same countdown.
            return std::make_unique<Statement>(m_life.driver, TRY(m_real->prepare(sql)));
        }

    private:
        Life m_life;
        std::unique_ptr<QEDatabase> m_real;
    };

    QECode call() const
    {
        // The decrement happens on passing calls too. From 1: the first call sees 1 and passes,
        // the second sees 0 and fails, the third sees -1 and passes, so the failure occurs once.
        if (m_callsLeft-- != 0)
            return {};
        if (m_failure == Failure::noMemory)
            throw std::bad_alloc();
        return QEFail(qe::cannotRead, u"the call that fails", 77);
    }

    // Mutable because open() is const and the wrappers hold a const reference, yet both must
    // count.
    mutable int m_callsLeft;
    const Failure m_failure;
    mutable int m_liveObjects = 0;
};
