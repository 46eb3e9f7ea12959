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
    void closeSession(const QESession&); // and makes its connections forget their passwords
    const QEDriver* findDriver(std::u16string_view name) const; // null for one that isn't there

private:
    friend class QEConnectionInfo;

    std::vector<const QEDriver*> m_drivers;
    QERef<QEPropertyBag> m_options;
    KTString m_language = u"en";
    std::vector<QEConnectionInfo*> m_connections; // all that are alive
};
