/*
 * Writes the lines of a call-trace log through one log object that all traces share. The
 * constructors ask it whether it is enabled, and only then does start() note the function, the
 * report's file name and a job number and create the timer. The destructor takes an existing timer
 * as the sign that the trace was begun, and adds the elapsed time and whatever the traced method
 * has put into the public fields.
 */
#include "main/CMMethodTrace.h"

#include "ktlib/base/KTScope.h"

#include "ktlib/documents/KTDoc.h"
#include "ktlib/module/KTLog.h"
#include "platform/files/Path.h"
#include "platform/locale/Clock.h"
#include "platform/threads/Event.h"

#include <cstdio>

namespace {

class CMMethodLog final : public KTLog {
public:
    constexpr CMMethodLog()
        : KTLog("mobelux", "methods")
    {
    }

    bool isEnabled() const { return isLoggingEnabled(0); }

private:
    const char* getHeader() const override
    {
        return "Thread\tStart\tTime\tPrintJob\tFunction\tReport\tDesc\tErrCode\tParamIn\tParamOut\n";
    }
    // Both formats must keep the order and types of the eleven values that writeLine() passes. The
    // header names ten, as the last is just the "<==" marker.
    const char* getLineFormat() const override { return "0x%lx\t%s\t%s\t%i\t%s\t%s\t%s\t%lu\t%s\t%s\t%s\n"; }
    const char* getVerboseLineFormat() const override
    {
        return "Thread: 0x%lx\t Start: %s\t Time: %s\t JobId: %i\t Fn: %s\t Report: %s\tDesc: %s\t ErrCode: %lu\t "
               "ParamIn: %s\t ParamOut: %s \t%s\n";
    }
};

CMMethodLog methodLog;

} // namespace

static KTString getTimeText()
{
    const plat::LocalTime now = plat::getLocalTime();
    char text[48];
    std::snprintf(
        text, sizeof text, "%02d:%02d:%02d.%03d", now.time.hour, now.time.minute, now.time.second, now.millisecond);
    return KTString::fromUtf8(text);
}

void CMMethodTrace::loadLoggingOptions() { methodLog.loadLoggingOptions(u"Logging"); }

CMMethodTrace::CMMethodTrace(std::u16string_view function, const KTDoc* document)
{
    if (methodLog.isEnabled())
        start(function, document);
}

CMMethodTrace::CMMethodTrace(std::u16string_view function, std::u16string_view argument, const KTDoc* document)
{
    if (methodLog.isEnabled())
        start(KTString(function) + u"(" + argument + u")", document);
}

void CMMethodTrace::start(KTString function, const KTDoc* document)
{
    m_function = std::move(function);
    if (document) {
        const plat::PathParts path = plat::splitPath(document->getPathName());
        m_report = path.name + path.extension;
        // The low 31 bits of the object's address, which are never negative. A later document at
        // the same address gets the same number.
        m_jobNumber = static_cast<std::int32_t>(reinterpret_cast<std::uintptr_t>(document) & INT32_MAX);
    }
    m_start = getTimeText();
    if (methodLog.logAtStart())
        writeLine({});
    // Comes last, so that the work above isn't counted in the elapsed time.
    m_timer.emplace();
}

CMMethodTrace::~CMMethodTrace()
{
    if (!m_timer || !methodLog.logAtEnd())
        return;
    // Formatting may throw, and an exception that left the destructor would end the program.
    KTDoIfPossible([this] {
        KTString elapsed;
        elapsed.formatInt32u(m_timer->stop());
        writeLine(elapsed);
    });
}

void CMMethodTrace::writeLine(std::u16string_view elapsed) const
{
    if (methodLog.logErrorsOnly() && errorCode.succeeded())
        return;
    methodLog.writeLogEntry({plat::currentThreadId(), m_start, elapsed, m_jobNumber, m_function, m_report, description,
        errorCode.value(), parametersIn, parametersOut, u"<=="});
}
