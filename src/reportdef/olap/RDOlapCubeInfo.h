#pragma once

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "reportdef/olap/Forward.h"

class KTRecordArchive;
class RDReportDefinition;

// A report's description of the connection to one cube, and the session while the cube is open. Grids and fields share
// it with the report's RDOLAPCubeManager.
class RDOlapCubeInfo {
public:
    explicit RDOlapCubeInfo(RDReportDefinition* owner = nullptr) // relative paths start from the owner's folder
        : m_owner(owner)
    {
    }
    void assignFrom(const RDOlapCubeInfo&); // all but the owner, the password and the saved state

    KTString provider; // for people; it also tells how member names are formed
    KTString text2; // only compared and stored
    KTString driverDll;
    KTString serverName;
    KTString databaseName;
    KTString userName; // is read from files, but never written
    KTString password; // is never stored

    // The text is held enciphered.
    KTString getConnectionText() const;
    void setConnectionText(const KTString&);
    const KTString& getEncipheredText() const { return m_connectionText; }

    bool isOleDbForOlap() const;
    bool isEssbase() const;

    // True when both have the same session, or texts that name the same cube.
    bool matches(const RDOlapCubeInfo&) const;
    static bool equalsDriverName(KTString, KTString); // their second characters don't count
    static bool equalsConnectionText(const KTString& enciphered, const KTString& otherEnciphered); // nor do passwords

    // --- The session
    bool isConnected() const { return m_session != nullptr; }
    const std::shared_ptr<OlapSession>& getCubeSession() const { return m_session; } // null while the cube is closed
    void setCubeSession(std::shared_ptr<OlapSession> session) { m_session = std::move(session); }
    // When the cube can't be opened as it is described, the user is asked. If the user cancels, or nobody is there, the
    // result is null and no error.
    KTResult<std::shared_ptr<OlapSession>> openCube();
    const KTErrorChain& getOpenFailure() const { return m_openFailure; } // why the user had to be asked
    KTCode verifyConnection() const; // asks nobody, and leaves a closed cube closed

    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&);

    // --- For designers
    bool isSap() const;
    bool isMsOlap2() const;
    void appendLogonText(KTString&) const;
    // Describes a cube of our own provider; see OlapConnectionText.
    static RDOlapCubeInfo describe(const KTString& connectionText);
    // These are false or empty while the cube is closed.
    bool supportsExcludedDimensions() const;
    bool hasCaptionSetProperty() const { return getCaptionSet().has_value(); }
    std::optional<KTString> getCaptionSet() const;

private:
    friend class RDOLAPCubeManager;

    KTString getFolder() const;
    KTString getTextWithPassword() const;
    KTResult<std::shared_ptr<OlapSession>> connect();
    void convertLoadedText();

    RDReportDefinition* m_owner;
    KTString m_connectionText;
    std::optional<KTString> m_savedState; // from the file, until a session has taken it
    std::shared_ptr<OlapSession> m_session;
    KTErrorChain m_openFailure;
};
