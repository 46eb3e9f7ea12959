#include "plugins/common/PluginJob.h"

#include "platform/files/Text.h"

static thread_local std::u16string errorTextWithoutJob;

QPStatus PluginJob::guard(PluginJob* job, const std::function<void()>& work) noexcept
{
    std::u16string& text = job ? job->m_errorText : errorTextWithoutJob;
    try {
        work();
        return QPStatus::ok;
    } catch (PluginError& error) {
        text = std::move(error.text);
        return error.status;
    } catch (const std::bad_alloc&) {
        text.clear();
        return QPStatus::outOfMemory;
    } catch (const std::exception& exception) {
        text = plat::fromUtf8(exception.what());
        return QPStatus::failed;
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
