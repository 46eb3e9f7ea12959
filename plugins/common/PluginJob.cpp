#include "plugins/common/PluginJob.h"

#include "export/interface/QPEntries.h"
#include "platform/files/Path.h"
#include "platform/files/Text.h"
#include "platform/threads/ServerWaitMarks.h"

#include <cerrno>
#include <cstring>

static void check(plat::FileError error, const std::u16string& failure, const char16_t* advice = u"")
{
    if (error.failed()) {
        // It is English like our own texts, whatever locale the host has set.
        const std::string cause = strerrordesc_np(error.systemError ? error.systemError : EIO);
        throw PluginError {failure + u": " + plat::fromUtf8(cause) + u"." + advice, QPStatus::fileError};
    }
}

void checkWritten(plat::FileError error, std::u16string_view path)
{
    check(error, std::u16string(path) + u" could not be written");
}

void checkTemporary(plat::FileError error)
{
    check(error, u"A temporary file in " + plat::tempFolder() + u" could not be written",
        u" The variable TMPDIR can name another folder.");
}

static thread_local std::u16string errorTextWithoutJob;

QPStatus PluginJob::guard(PluginJob* job, const std::function<void()>& work) noexcept
{
    std::u16string& text = job ? job->m_errorText : errorTextWithoutJob;
    try {
        try {
            work();
            return QPStatus::ok;
        } catch (PluginError& error) {
            text = std::move(error.text);
            return error.status;
        } catch (const std::bad_alloc&) {
            throw;
        } catch (const std::exception& exception) {
            text = plat::fromUtf8(exception.what());
            return QPStatus::failed;
        }
    } catch (const std::bad_alloc&) { // or there is none for the text
        text.clear();
        return QPStatus::outOfMemory;
    }
}

const char16_t* PluginJob::getErrorText(const PluginJob* job)
{
    return (job ? job->m_errorText : errorTextWithoutJob).c_str();
}

QPStatus PluginJob::encode(const void** encoded, std::uint16_t* length)
{
    return guard(this, [&] {
        m_encodedOptions = encodeOptions();
        if (m_encodedOptions.size() > UINT16_MAX)
            throw PluginError {u"The options are too long."};
        *encoded = m_encodedOptions.data();
        *length = static_cast<std::uint16_t>(m_encodedOptions.size());
    });
}

QPStatus QPMarkServerWaits(void (*begin)(), void (*end)())
{
    plat::alsoUseServerWaitMarks({begin, end});
    return QPStatus::ok;
}
