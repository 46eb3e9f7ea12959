#pragma once

#include "ktlib/base/KTString.h"
#include "platform/system/Log.h"

#include <initializer_list>

// A value of a log line, for %s or for %d, %i, %u and %x (also with l).
using KTLogValue = std::variant<std::u16string_view, std::int64_t>;

// A log whose lines have columns. Derived classes define the line format. The log is disabled until the settings enable
// it, and testing isLoggingEnabled is cheap.
//
//   [Logging]
//   Methods = Yes        the log of that name, here "methods"
//   Folder = /var/log    of all logs; the default is the folder for temporary files
//   ErrorsOnly = No
//   AtStart = Yes        a line when an operation begins
//   AtEnd = Yes          and one when it ends
//   Verbose = No         the second form of lines
class KTLog {
public:
    // The constructor is constexpr because logs are static objects, constructed while the library is being loaded.
    constexpr KTLog(const char* moduleName, const char* logName)
        : m_moduleName(moduleName)
        , m_logName(logName)
    {
    }
    KTLog(const KTLog&) = delete;
    KTLog& operator=(const KTLog&) = delete;
    virtual ~KTLog() = default;

    void loadLoggingOptions(std::u16string_view settingsKey);

    // Categories range from 0 to 31.
    bool isLoggingEnabled(std::uint16_t category) const { return m_categories >> category & 1; }
    void setLoggingDir(std::u16string_view folder);

    bool logErrorsOnly() const { return m_errorsOnly; }
    bool logAtStart() const { return m_atStart; }
    bool logAtEnd() const { return m_atEnd; }

    void writeLogEntry(std::initializer_list<KTLogValue> values); // in the order of the line format

protected:
    virtual const char* getHeader() const = 0;
    virtual const char* getLineFormat() const = 0;
    virtual const char* getVerboseLineFormat() const = 0;

private:
    const char* const m_moduleName;
    const char* const m_logName;
    std::atomic<std::uint32_t> m_categories = 0;
    std::atomic<bool> m_errorsOnly = false;
    std::atomic<bool> m_atStart = true;
    std::atomic<bool> m_atEnd = true;
    std::atomic<bool> m_isVerbose = false;
    plat::LogFile m_file;
};

// Returns the folder for logs: the one named in the settings, or else the folder for temporary files.
std::u16string getLoggingFolder(std::u16string_view settingsKey);
