#pragma once

#include "ktlib/base/KTString.h"

#include <cstdint>
#include <string>
#include <string_view>

// What a piece of work finds out, for people who look into a problem. Made always, it does nothing until it gets a
// title, which callers give only while logging is on:
//
//   DiagnosticLogger log;
//   if (log.isLoggingEnabled()) {
//       log.InitDiagnosticLogger(u"Load document");
//       log.addInformation(u"Document name", path);
//   }
//
// The lines of work within other work are indented. All of them are written together when the outermost is done.
class DiagnosticLogger {
public:
    DiagnosticLogger() = default;
    DiagnosticLogger(const DiagnosticLogger&) = delete;
    DiagnosticLogger& operator=(const DiagnosticLogger&) = delete;
    ~DiagnosticLogger();

    static bool isLoggingEnabled();

    void InitDiagnosticLogger(std::u16string_view title);
    void addInformation(std::u16string_view text);
    void addInformation(std::u16string_view label, std::u16string_view text);
    void addInformation(std::u16string_view label, std::int32_t number);

private:
    void addLine(int depth, std::u16string_view text);

    bool m_hasTitle = false;
    int m_depth = 0;
    DiagnosticLogger* m_outer = nullptr;
    std::string m_lines;
};

// For the whole process: turns logging on when the settings say so ("Diagnostics = Yes" below "Logging"), and off.
void InitDiagnosticLogging(std::string_view moduleName);
void ExitDiagnosticLogging();
