#pragma once

#include "query/QERunPlan.h"
#include "query/base/QEBlock.h"

#include <atomic>

// Carries a plan out, on whichever thread calls it, and fetches the rows of its last statement.
class QERun {
public:
    explicit QERun(QERunPlan plan)
        : m_plan(std::move(plan))
    {
    }
    ~QERun();

    void setTypes(std::vector<QEType> types) { m_plan.steps.back().types = std::move(types); } // of the result fields

    QECode start(); // until the first rows are there
    QECode fetch(); // the next rows; none after the last one
    const QEBlock& getBlock() const { return m_block; }
    // Where in a block the value of each result field stands.
    std::size_t getPlace(std::size_t field) const { return m_places.empty() ? field : m_places[field]; }

    // From any thread. Comes back when nothing runs any more.
    void cancel();

private:
    // Asks the database something that takes time, unless it was cancelled.
    template <typename Question>
    QECode ask(const QERunStep&, Question);
    QECode run(const QERunStep&);
    QECode prepare(const QERunStep&);
    QECode execute(const QERunStep&);
    QECode findPlaces(const QERunStep&);
    QECode fill(const QERunStep&);
    void end(const QERunStep&, bool isKept);

    QERunPlan m_plan;
    std::unique_ptr<QEStatement> m_statement;
    std::vector<std::size_t> m_places; // for a command; else the columns stand in order
    QEBlock m_block;

    std::atomic<bool> m_isCancelled = false;
    std::atomic<QEStatement*> m_running = nullptr;
    std::mutex m_statementMutex; // held while a statement is cancelled, and while one goes
};
