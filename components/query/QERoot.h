#pragma once

#include "query/Forward.h"
#include "query/base/QEProperty.h"
#include "query/drivers/QEDrivers.h"

// The entry point of the engine. It knows the drivers and all existing connection infos. A program has one root, or one
// for each thread that runs reports independently.
class QERoot final : public QEObject {
public:
    explicit QERoot(std::span<const QEDriver* const> drivers = QEGetDrivers()); // it adds the query driver

    QEPropertyBag& getOptions() const { return *m_options; }
    const KTString& getLanguage() const { return m_language; } // "en"
    void setLanguage(KTString language) { m_language = std::move(language); }

    QERef<QEConnectionInfo> makeConnectionInfo();
    // Returns a logged-on connection info that matches the given one (see QELogon::matches), else one whose session the
    // server has ended, else the given one.
    QERef<QEConnectionInfo> findMatching(QEConnectionInfo&, bool withUser) const;
    // Adds what it leaves to the host: to an equal logon, else to the latest one.
    void completeByHost(QELogon&, const QEDriver*) const;
    // A host may know a server only by the name that a table tells. Adds how the open reports reach it; returns false
    // if none does, or not all in the same way.
    bool completeByReports(QEConnectionInfo& named) const;
    // A session of the same database, whose password may open another one with other settings or another owner, or else
    // the host's logon to the server without a database, which is one to all of them. Null if there is none.
    QERef<QESession> findLender(const QEDriver&, const QELogon&) const;
    // The open session that a host means which names as much of its logon as it likes, and no password. Its own ones
    // are preferred; with the user, only they count.
    QERef<QESession> findNamed(const QEConnectionInfo&, bool withUser) const;
    // And those that its password has opened. Their connections forget their passwords.
    void closeSession(const QESession&);
    const QEDriver* findDriver(std::u16string_view name) const; // null for one that isn't there

private:
    friend class QEConnectionInfo;

    std::vector<const QEDriver*> m_drivers;
    QERef<QEPropertyBag> m_options;
    KTString m_language = u"en";
    std::vector<QEConnectionInfo*> m_connections; // all that are alive
};
