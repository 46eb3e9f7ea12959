/*
 * Collects timestamped lines in each logger's own buffer and writes them to one shared file when
 * the outermost logger ends. The loggers of a thread form a stack linked through m_outer, with its
 * top in a thread-local pointer, so a nested operation finds its outer one without being told. A
 * finished logger passes its lines outwards, which keeps the lines of one operation together even
 * when several threads log.
 */
#include "ktlib/module/DiagnosticLogger.h"

#include "ktlib/base/KTScope.h"

#include "ktlib/module/KTLog.h"
#include "platform/files/Settings.h"
#include "platform/files/Text.h"
#include "platform/locale/Clock.h"
#include "platform/threads/Event.h"

#include <cstdio>

static std::atomic<bool> isEnabled;
static plat::LogFile file;
static thread_local DiagnosticLogger* innermost = nullptr;

bool DiagnosticLogger::isLoggingEnabled() { return isEnabled; }

void DiagnosticLogger::InitDiagnosticLogger(std::u16string_view title)
{
    if (!isEnabled)
        return;
    // A second title only adds a line. Linking the logger again could make it its own outer
    // logger.
    if (!m_hasTitle) {
        m_hasTitle = true;
        m_outer = innermost;
        m_depth = m_outer ? m_outer->m_depth + 1 : 0;
        innermost = this;
    }
    addLine(m_depth, title);
}

void DiagnosticLogger::finish()
{
    // The logger is being destroyed, so it leaves the stack before anything that can fail;
    // otherwise innermost would dangle.
    innermost = m_outer;
    KTDoIfPossible([this] {
        if (m_outer)
            m_outer->m_lines += m_lines;
        else
            file.write(m_lines);
    });
}

void DiagnosticLogger::addLine(int depth, std::u16string_view text)
{
    const plat::LocalTime now = plat::getLocalTime();
    char start[64];
    // The indent is an empty string padded to two spaces per level and stops at 20. With 23
    // characters of time, up to 10 of thread number and two separating spaces, the start takes at
    // most 55 of the 64.
    std::snprintf(start, sizeof start, "%04d-%02d-%02d %02d:%02d:%02d.%03d %6u %*s", now.date.year, now.date.month,
        now.date.day, now.time.hour, now.time.minute, now.time.second, now.millisecond, plat::currentThreadId(),
        2 * std::min(depth, 10), "");
    m_lines.append(start).append(plat::toUtf8(plat::cleanLogText(text))) += '\n';
}

void DiagnosticLogger::add(std::u16string_view text) { addLine(m_depth + 1, text); }

void DiagnosticLogger::add(std::u16string_view label, std::u16string_view text)
{
    add(std::u16string(label).append(u": ").append(text));
}

void DiagnosticLogger::add(std::u16string_view label, std::int32_t number)
{
    KTString digits;
    digits.formatInt32s(number);
    add(label, digits);
}

void InitDiagnosticLogging(std::string_view moduleName)
{
    constexpr std::u16string_view key = u"Logging";
    // The file gets its place before the flag is set, so a thread that sees logging enabled finds
    // it ready.
    file.setPlace(getLoggingFolder(key), std::string(moduleName) + "-diagnostics", "");
    isEnabled = plat::readUserThenMachine(key, u"Diagnostics") == u"Yes";
}

void ExitDiagnosticLogging()
{
    isEnabled = false;
    file.close();
}
