#include "query/QERoot.h"

#include "platform/files/Text.h"
#include "query/QEConnectionInfo.h"
#include "query/stored/QEQueryDefinition.h"

QERoot::QERoot(std::span<const QEDriver* const> drivers)
    : m_drivers(drivers.begin(), drivers.end())
    , m_options(plat::makeObject<QEPropertyBag>())
{
    m_drivers.push_back(QEGetQueryDriver());
}

QERef<QEConnectionInfo> QERoot::makeConnectionInfo() { return plat::makeObject<QEConnectionInfo>(*this); }

const QEDriver* QERoot::findDriver(std::u16string_view name) const
{
    for (const QEDriver* driver : m_drivers) {
        // A connection without a driver name is a data file.
        if (name.empty() ? driver->usesFiles() : plat::equalsIgnoreCase(driver->getName(), name))
            return driver;
    }
    return nullptr;
}

QERef<QEConnectionInfo> QERoot::findMatching(QEConnectionInfo& info, bool withUser) const
{
    if (info.isLoggedOn())
        return &info;
    QEConnectionInfo* found = &info;
    for (QEConnectionInfo* other : m_connections) {
        const QESession* session = other->getSession();
        if (!session || !info.isServedBy(*session, withUser))
            continue;
        found = other;
        if (!session->hasGone())
            break;
    }
    return found;
}

void QERoot::closeSession(const QESession& session)
{
    std::vector<QERef<QEConnectionInfo>> users;
    for (QEConnectionInfo* connection : m_connections) {
        if (connection->getSession() == &session)
            users.emplace_back(connection);
    }
    for (const auto& connection : users) {
        connection->close();
        for (const auto& property : connection->getLogonProperties().getProperties()) {
            if (property->isSecret())
                property->setValue({});
        }
    }
}
