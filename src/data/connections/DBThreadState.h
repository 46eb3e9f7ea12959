#pragma once

#include "ktlib/base/KTResult.h"
#include "query/QEConnectionInfo.h"
#include "query/QERoot.h"

// The query engine's root and the connections that the host logged on to. In thread-safe mode each thread has its own
// state; otherwise there is one for the process.
class DBThreadState {
public:
    DBThreadState() = default;
    DBThreadState(const DBThreadState&) = delete;
    DBThreadState& operator=(const DBThreadState&) = delete;
    ~DBThreadState() { clear(); }

    static DBThreadState& getCurrent();
    static DBThreadState& getProcessState();

    QERoot& getRoot(); // created on first use
    void setRoot(QERef<QERoot> root) { m_root = std::move(root); } // for a root with other drivers
    // A kept connection keeps its session open for the reports that match it. It replaces one that differs only in the
    // password, since a host may get a new one for each logon.
    void keep(QEConnectionInfo&);
    std::span<const QERef<QEConnectionInfo>> getKept() const { return m_connections; } // the oldest first
    void forget(const QESession&); // drops the kept connections that use it, and with them their passwords
    // Reports that are still open keep their root, and with it their sessions.
    void clear();

private:
    QERef<QERoot> m_root;
    std::vector<QERef<QEConnectionInfo>> m_connections;
};

QERef<QERoot> initializeQueryEngine(); // returns a new root with the language and the start-up options
inline QERoot& getQueryEngineRoot() { return DBThreadState::getCurrent().getRoot(); }
void releaseThreadDatabaseState(); // the calling thread's; this also happens when the thread ends
void shutDownQueryEngine(); // call it when the last Application is released
