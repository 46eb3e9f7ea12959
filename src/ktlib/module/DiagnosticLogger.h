#pragma once

#include "ktlib/base/KTString.h"

// Collects diagnostic lines about one operation. A logger does nothing until it is given a title, which callers do only
// while logging is enabled:
//
//   DiagnosticLogger log;
//   if (log.isLoggingEnabled()) {
//       log.InitDiagnosticLogger(u"Load document");
//       log.addInformation(u"Document name", path);
//   }
//
// The lines of nested operations are indented. All lines are written together when the outermost logger is destroyed.
class DiagnosticLogger {
public:
    DiagnosticLogger() = default;
    // Takes the title if logging is enabled. Only then are the characters of a literal counted, which the compiler
    // leaves to each call.
    explicit DiagnosticLogger(const std::convertible_to<std::u16string_view> auto& title)
        : DiagnosticLogger() // The destructor then also runs if the title throws std::bad_alloc.
    {
        if (isLoggingEnabled())
            InitDiagnosticLogger(title);
    }
    DiagnosticLogger(const DiagnosticLogger&) = delete;
    DiagnosticLogger& operator=(const DiagnosticLogger&) = delete;
    ~DiagnosticLogger()
    {
        if (m_hasTitle)
            finish();
    }

    static bool isLoggingEnabled();

    void InitDiagnosticLogger(std::u16string_view title);
    // Takes a text, or a label with a text or a number.
    void addInformation(const auto&... information)
    {
        if (m_hasTitle)
            add(information...);
    }

private:
    void add(std::u16string_view text);
    void add(std::u16string_view label, std::u16string_view text);
    void add(std::u16string_view label, std::int32_t number);
    void finish();
    void addLine(int depth, std::u16string_view text);

    bool m_hasTitle = false;
    int m_depth = 0;
    DiagnosticLogger* m_outer = nullptr;
    std::string m_lines;
};

// These start and stop logging for the whole process. It starts only if the section "Logging" of the settings has
// "Diagnostics = Yes".
void InitDiagnosticLogging(std::string_view moduleName);
void ExitDiagnosticLogging();
