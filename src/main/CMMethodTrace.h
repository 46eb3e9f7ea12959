#pragma once

#include "ktlib/base/KTString.h"
#include "ktlib/module/KTHiResTimer.h"

class KTDoc;

// Writes a line to the call-trace log when it is constructed and another when it is destroyed. While that log is
// disabled ("Methods" in the section "Logging") it formats nothing and reads no clock.
class CMMethodTrace {
public:
    CMMethodTrace(std::u16string_view function, const KTDoc*);
    // The function column is "function(argument)".
    CMMethodTrace(std::u16string_view function, std::u16string_view argument, const KTDoc*);
    CMMethodTrace(const CMMethodTrace&) = delete;
    CMMethodTrace& operator=(const CMMethodTrace&) = delete;
    ~CMMethodTrace();

    static void loadLoggingOptions();

    // The method may fill these in for the exit line. They must never hold a password.
    KTString description;
    KTString parametersIn;
    KTString parametersOut;
    KTCode errorCode;

private:
    void start(KTString function, const KTDoc*);
    void writeLine(std::u16string_view elapsed) const;

    KTString m_function;
    KTString m_report;
    KTString m_start;
    std::int32_t m_jobNumber = 0; // identifies the document
    std::optional<KTHiResTimer> m_timer; // empty while the log is disabled
};
