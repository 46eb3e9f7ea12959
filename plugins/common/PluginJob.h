#pragma once

#include "export/interface/QPOptions.h"
#include "platform/files/FileError.h"

#include <stdexcept>

// Ends a job of a plug-in. The entry point returns the status, and the engine then asks for the text.
struct PluginError {
    std::u16string text;
    QPStatus status = QPStatus::failed;
};

// These end the job if writing has failed. The text names the file, or the place of temporary files, and the cause.
void checkWritten(plat::FileError, std::u16string_view path);
void checkTemporary(plat::FileError);

// What the jobs of formats and destinations have in common.
class PluginJob {
public:
    virtual ~PluginJob() = default;

    // The options that the job works with. They, and the texts that they point to, live as long as the job.
    virtual const QPOptions* getOptions() const { return nullptr; }
    // The same as a text that may be kept in a report, and so must not hold a password.
    virtual std::string encodeOptions() const { return {}; }

    // --- For the entry points. A job may be null while it is being created.
    static QPStatus guard(PluginJob*, const std::function<void()>& work) noexcept; // keeps exceptions in the plug-in
    static const char16_t* getErrorText(const PluginJob*);
    QPStatus encode(const void** encoded, std::uint16_t* length);

private:
    std::u16string m_errorText;
    std::string m_encodedOptions;
};
