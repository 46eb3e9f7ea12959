/*
 * Declares the host's entry object, through which reports are opened or created and database
 * servers logged on to or off from. Reports come back as proxies in a KTResult, so a failure
 * arrives as a code in place of the object, while the log-on members answer with a KTCode alone.
 * Its one data member ties the object's lifetime to the engine's client count.
 */
#pragma once

#include "automation/base/VCOMFront.h"
#include "lumo/CMModule.h"

class RDReportDocumentProxy;
struct IReport;

// The host's Application object. Its Report objects keep it alive.
class CMApplication : public KTDualObject {
public:
    static Ref<CMApplication> create();

    KTCode check(VCOMGuard) const { return success; }

    KTResult<Ref<RDReportDocumentProxy>> openReport(std::u16string_view fileName, const Variant& openMethod);
    KTResult<Ref<RDReportDocumentProxy>> newReport();
    bool canClose() const; // false while any report of the process runs a job
    std::int16_t getVersion() const { return 0x0900; }

    KTCode logOnServer(std::u16string_view driver, std::u16string_view server, const Variant& database,
        const Variant& user, const Variant& password);
    KTCode logOnServerEx(std::u16string_view driver, std::u16string_view server, const Variant& database,
        const Variant& user, const Variant& password, const Variant& serverType, const Variant& connectionString);
    KTCode logOnServerWithPrivateInfo(std::u16string_view driver, const Variant& privateInfo);
    KTCode logOffServer(std::u16string_view driver, std::u16string_view server, const Variant& database,
        const Variant& user, const Variant& password);
    void setMatchLogOnInfo(bool);

    // Accepted without effect; the value isn't kept.
    void setMorePrintEngineErrorMessages(bool) { }
    KTCode runReportWizard(IReport*, const Variant&) { return refusals::notImplemented; }

private:
    KTCode checkLogOn(std::initializer_list<std::u16string_view> requiredNames) const;

    // Registers a client on construction and removes it on destruction, so the engine's shared
    // state isn't released while this object exists.
    CMModule::Client m_client;
};
