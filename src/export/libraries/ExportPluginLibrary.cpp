#include "export/libraries/ExportPluginLibrary.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "messages/output.h"
#include "platform/drawing/Font.h"
#include "platform/threads/ServerWaitMarks.h"

bool ExportPluginLibrary::findEntries(Entries entries)
{
    m_functions.clear();
    for (const QPEntryName* entry : entries) {
        if (void* function = getFunction(entry->name))
            m_functions.emplace(entry, function);
        else if (entry->need == QPEntryName::Need::required)
            return false;
    }
    return true;
}

KTCode ExportPluginLibrary::start(const Start& how)
{
    const QPStatus status = call(how.initialize, qpEngineVersion);
    if (status != QPStatus::ok)
        return KTRStoreError(
            status == QPStatus::unavailable ? codes::pluginStartFailed : how.failure, {}, getModuleName());
    if (std::ranges::count(how.versions, call(how.getVersion)) == 0) {
        call(how.terminate);
        return KTRStoreError(codes::pluginVersionRefused, {}, getModuleName());
    }
    const plat::ServerWaitMarks marks = plat::getServerWaitMarks();
    call(qpMarkServerWaits, marks.begin, marks.end);
    m_terminate = &how.terminate;
    return success;
}

void ExportPluginLibrary::uninitializeDLL() { call(*m_terminate); }

void ExportPluginLibrary::run(const QPEntryName& entry, const Work& work)
{
    if (!isLoaded() && loadDLL().failed())
        return;
    auto found = m_functions.find(&entry);
    if (found == m_functions.end())
        return;
    if (isThreadSafe() || IsInServerThread() || !needMarshaling(true))
        return work(found->second);
    const std::uintptr_t arguments[] = {
        reinterpret_cast<std::uintptr_t>(&work), reinterpret_cast<std::uintptr_t>(found->second)};
    KTServerThreadMessage message {entry.operation, arguments};
    SendServerThreadMessage(message);
}

bool ExportPluginLibrary::onServerThreadMsg(KTServerThreadMessage& message)
{
    if (!KTThreadSafeDLL::onServerThreadMsg(message))
        (*reinterpret_cast<const Work*>(message.arguments[0]))(reinterpret_cast<void*>(message.arguments[1]));
    return true;
}

KTCode ExportFormatLibrary::initializeDLL()
{
    using namespace qpf;
    static constexpr const QPEntryName* entries[] = {&initialize, &terminate, &getVersion, &qpf::getFormatVersion,
        &getExportFormats, &initExportFormat, &termExportFormat, &encodeFormatOptions, &decodeFormatOptions,
        &freeFormatOptions, &startJob, &endJob, &processRecord, &processRecordEx, &getJobConfiguration, &getPageN,
        &getPageCount, &getNPageRanges, &getNthPageRange, &pageNeeded, &processPage, &processMemPage,
        &processPageSections, &qpf::getErrorText, &callerFreesEncodedOptions, &drawPage, &qpGetOptionForm,
        &qpMarkServerWaits, &shareFonts};
    static constexpr std::uint16_t versions[] = {0x100, 0x452, 0x500, 0x800, 0x801, 0x806};
    if (!findEntries(entries))
        return KTRStoreError(codes::formatEntryMissing, {}, getModuleName());
    call(shareFonts, plat::getFontList());
    return start({initialize, getVersion, terminate, versions, codes::formatStartFailed});
}

std::uint16_t ExportFormatLibrary::getFormatVersion(std::uint32_t formatIndex)
{
    return has(qpf::getFormatVersion) ? call(qpf::getFormatVersion, formatIndex) : call(qpf::getVersion);
}
