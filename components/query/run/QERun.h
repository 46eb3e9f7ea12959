#pragma once

#include "query/base/QEBlock.h"
#include "query/run/QECancellation.h"
#include "query/run/QERunPlan.h"

// Executes a plan on the calling thread and fetches the rows of its last statement.
class QERun {
public:
    explicit QERun(QERunPlan, QERef<QECancellation> = nullptr);
    ~QERun();

    void setTypes(std::vector<QEType> types) { m_plan.steps.back().types = std::move(types); } // of the result fields

    QECode start(); // runs until the first rows have arrived
    // Prepares the statements for databases, without running any. Returns the columns of the last one.
    QEResult<std::vector<QEColumnInfo>> check();
    QEResult<std::vector<QEColumnInfo>> describe(); // starts a single statement for its columns
    QECode fetch(); // reads the next block, which is empty after the last row
    const QEBlock& getBlock() const { return m_block; }
    const QERunPlan& getPlan() const { return m_plan; }
    // Returns the block column that holds a result field.
    std::size_t getPlace(std::size_t field) const { return m_places.empty() ? field : m_places[field]; }

    // These may be called from any thread, and return when the running statement has stopped.
    void cancel(); // for good
    void interrupt(); // for a request of its QECancellation

private:
    bool isCancelled() const { return m_isCancelled || (m_cancellation && m_cancellation->isRequested()); }
    // Makes a long call of a database or a statement, unless the run was cancelled.
    template <typename Question>
    QECode ask(const QERunStep&, QECancellable&, Question);
    QECode run(const QERunStep&);
    QECode prepare(const QERunStep&);
    QECode checkColumns(const QERunStep&); // whether the report's fields can still hold their values
    QECode execute(const QERunStep&);
    QECode findPlaces(const QERunStep&);
    QECode fill(const QERunStep&);
    void end(const QERunStep&, bool isKept);

    QERunPlan m_plan;
    std::unique_ptr<QEStatement> m_statement;
    std::vector<std::size_t> m_places; // for a command; otherwise the columns are in field order
    QEBlock m_block;
    KTString m_sql; // of the statement, before its markers got other types
    bool m_hasCalled = false; // a procedure, which may have written something
    bool m_hasFailed = false; // in its latest database call, without being cancelled

    QERef<QECancellation> m_cancellation;
    std::atomic<bool> m_isCancelled = false;
    QECancellable* m_running = nullptr;
    std::mutex m_runningMutex; // for the member above, and held while that is cancelled
};
