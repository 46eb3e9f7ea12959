#pragma once

#include "query/Forward.h"
#include "query/base/QEProperty.h"
#include "query/drivers/QEDrivers.h"

// Where the engine begins. It knows the connection infos that are alive and the drivers that open them. A program has
// one, or one for each thread that works with reports on its own.
class QERoot final : public QEObject {
public:
    explicit QERoot(std::span<const QEDriver* const> drivers = QEGetDrivers());

    QEPropertyBag& getOptions() const { return *m_options; }
    const KTString& getLanguage() const { return m_language; } // "en"
    void setLanguage(KTString language) { m_language = std::move(language); }

    QERef<QEConnectionInfo> makeConnectionInfo();
    // The connection info to use in place of this one: one that is logged on and matches, else this one itself. See
    // QELogon::matches.
    QERef<QEConnectionInfo> findMatching(QEConnectionInfo&, bool withUser) const;
    const QEDriver* findDriver(std::u16string_view name) const; // null for one that isn't there

private:
    friend class QEConnectionInfo;

    std::vector<const QEDriver*> m_drivers;
    QERef<QEPropertyBag> m_options;
    KTString m_language = u"en";
    std::vector<QEConnectionInfo*> m_connections; // all that are alive
};
