#pragma once

#include "query/QESession.h"
#include "query/QETable.h"

enum class QEConnectionState : std::int32_t { open = 0, closed = 1, partlyOpen = 3 };

// One database as a report knows it: which driver, where, and what to log on with. Behind it stands an open session
// while it is logged on, which all connection infos share that match.
class QEConnectionInfo final : public QEObject {
public:
    explicit QEConnectionInfo(QERoot&);
    ~QEConnectionInfo() override;

    QERoot& getRoot() const { return *m_root; }
    const KTString& getDriverName() const { return m_driverName; } // "vxdb_odbc.dll"; short forms are completed
    void setDriverName(std::u16string_view);
    KTString getServerType() const; // the driver's own name for its databases
    KTString getLocation() const; // the server, else the database
    const KTString& getExtraText() const { return m_extraText; } // the report engine's own
    void setExtraText(KTString text) { m_extraText = std::move(text); }

    // The logon properties as one text, without secrets, and back.
    KTString getConnectionText() const;
    void setConnectionText(std::u16string_view);
    void setReportFolder(KTString folder) // where relative data files lie
    {
        m_reportFolder = std::move(folder);
        m_servedSince = 0;
    }
    QEPropertyBag& getLogonProperties() const { return *m_logonProperties; }
    // A copy for people to edit, with the descriptors that say how each property is shown.
    QERef<QEPropertyBag> getEditableLogonProperties() const;
    // What the database can do. Most of it is known only after a logon.
    QEPropertyBag& getCapabilities() const { return *m_capabilities; }

    // --- The session
    QEConnectionState getState() const; // closed again as soon as its properties lead elsewhere
    bool isLoggedOn() const { return getState() == QEConnectionState::open; }
    // Joins an open session that matches, else opens one. Does nothing when logged on, unless the server has gone.
    QECode logOn(bool withUser = false);
    void close(); // leaves the session, which others may go on using
    QELogon getLogon() const;
    bool isServedBy(const QESession&, bool withUser) const; // see QELogon::matches
    QESession* getSession() const { return m_session.get(); } // none while it is closed
    bool isSameConnection(const QEConnectionInfo&, bool withUser) const;

    // --- Tables. They are made for the caller; the connection keeps none.
    // Those that the database has. Verifying one gives it its fields.
    QEResult<std::vector<QERef<QETable>>> getTables();
    // With its fields, found by name with or without qualifiers. DISP_E_BADINDEX when there is none.
    QEResult<QERef<QETable>> findTable(std::u16string_view location, bool isProcedure = false);
    QERef<QETable> makeCommandTable(std::u16string_view name, KTString commandText);
    // The rows of an object of the host, which becomes the connection's database.
    QEResult<QERef<QETable>> makeDataObjectTable(std::u16string_view name, plat::Ref<plat::IUnknown> dataObject);

    QERef<QESQLExpression> makeExpression(KTString name, KTString text);
    QESQLExpression* findExpression(std::u16string_view name) const; // the one made last; null when there is none

private:
    friend class QESQLExpression;

    QERef<QETable> makeTable(const QETableInfo&);
    bool isServed() const;

    QERef<QERoot> m_root;
    KTString m_driverName;
    KTString m_extraText;
    KTString m_reportFolder;
    QERef<QEPropertyBag> m_logonProperties;
    QERef<QEPropertyBag> m_capabilities;
    QERef<QESession> m_session;
    mutable std::uint64_t m_servedSince = 0; // the count of property changes when the session was last found to match
    std::vector<QESQLExpression*> m_expressions; // all that are alive
};
