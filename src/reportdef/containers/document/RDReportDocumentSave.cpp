#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "messages/datasource.h"
#include "messages/document.h"
#include "messages/ktlib.h"
#include "reportdef/containers/RDChangeInProgress.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/definition/RDViewerSelection.h"
#include "reportdef/containers/document/RDKeptRecords.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/containers/document/RDReservedNames.h"
#include "reportdef/olap/RDCubeFiles.h"

// --- Completing the saved data

// Records that the report as it is now can't use are given up here, also because the day is another one.
KTResult<bool> RDReportDocument::isSavedDataOutdated()
{
    RDReportDocument& main = getMainReport();
    main.attachments.get<RDKeptRecords>().wereThere |= main.hasSavedData();
    return main.m_dataSources->isSavedDataOutdated();
}

bool RDReportDocument::hasCurrentData()
{
    RDDataSources* sources = getMainReport().getDataSources();
    if (!sources || !sources->hasDataSources())
        return false;
    if (isIdle() && isSavedDataOutdated().failed()) { // then the next run fails too, and says why
        KTRIgnoreError();
        return false;
    }
    return hasSavedData();
}

KTResult<bool> RDReportDocument::completeData(bool mayRead)
{
    const bool isOwnRun = !isRunning(); // Some data is known only when the pages have been formatted.
    const KTAtEnd end([&] {
        if (isOwnRun)
            endRun();
    });
    if (isOwnRun)
        beginRun();
    const KTValueScope saving(m_isSavingData, true);
    return m_dataSources->completeSavedData(mayRead ? RDDataSources::Generate::yes : RDDataSources::Generate::no);
}

// Reads what is missing, but only for data that the host was promised.
KTResult<bool> RDReportDocument::ensureCompleteData(bool isPromised, bool isOutdated)
{
    if (!isOutdated && TRY(completeData(false)))
        return true;
    if (!isPromised)
        return false;
    notify(RDChange::regeneration);
    const KTAtEnd end([this] { notify(RDChange::regeneration); });
    return completeData(true);
}

KTCode RDReportDocument::completeSavedData()
{
    if (auto* selection = attachments.find<RDViewerSelection>(); selection && isIdle())
        selection->restoreDesign();
    m_omitsData = false;
    if (std::exchange(savedDataChecked, false) || !m_dataSources)
        return success;
    if (RDDatabase* database = m_definition->getDatabase(); database && m_dataSources->hasDataSources())
        database->prepareForSaving();
    const auto& keptRecords = attachments.get<RDKeptRecords>();
    if (!m_savesData || !(m_dataSources->hasDataSources() || keptRecords.wereThere))
        return success;

    const KTResult<bool> isOutdated = isSavedDataOutdated();
    const auto isCancelled = [this](KTCode code) {
        return m_definition->isCancelled() || (code.failed() && GetKTErrorChain(code).contains(codes::userCancelled));
    };
    const bool canRun =
        isOutdated.succeeded() || GetKTErrorChain(isOutdated.code()).contains(codes::beginReadingFailed);
    // A report that can't run for a fault of its own, such as that of a formula, needs its records when that is mended.
    if (!canRun && !isCancelled(isOutdated.code()) && m_dataSources->keepRecordsAlone()) {
        KTRIgnoreError();
        return success;
    }
    const bool isPromised = keptRecords.outlastFailedRun || (canRun && (keptRecords.wereThere || hasSavedData()));
    const KTResult<bool> isComplete =
        isOutdated.succeeded() ? ensureCompleteData(isPromised, *isOutdated) : KTResult<bool>(isOutdated.code());
    // Also if all seems to be there: after a cancel, a walk through the records may end before the last one.
    if (isCancelled(isComplete.code()))
        return KTRStoreError(codes::userCancelled);
    m_omitsData = isComplete.failed() || !*isComplete;
    // The same goes for one whose formula fails on rows that the database has just returned, and will return again.
    const KTErrorChain errors = GetKTErrorChain(isComplete.code());
    const bool failsOnRows =
        isComplete.failed() && errors.contains(codes::readLoopFailed) && !errors.contains(codes::readNextRecordFailed);
    if (m_omitsData && isPromised && !failsOnRows)
        return KTRStoreError(codes::savedDataIncomplete, isComplete.code());
    if (isComplete.failed())
        KTRIgnoreError();
    return success;
}

// --- Saving

KTCode RDReportDocument::saveToFile(const KTString& path, const KTString& place)
{
    if (isSubreport() || !m_definition)
        return KTRStoreError(codes::notSupported);
    if (isReservedFileName(place))
        return KTRStoreErrorAt(place, codes::badPath);
    const RDChangeInProgress inProgress(*this);
    notify(RDChange::aboutToSave);
    TRY(completeSavedData());
    return storeFor(place, [&] { return onSaveDocument(path); });
}

KTCode RDReportDocument::saveInto(plat::Ref<plat::IStorage> storage)
{
    return storeFor({}, [&] { return SaveToStorage(std::move(storage)); });
}

KTCode RDReportDocument::storeFor(const KTString& place, const std::function<KTCode()>& store)
{
    bool isOwnFile = false;
    RDCubeFiles cubes(*this, place);
    cubes.exchangeNames();
    const KTAtEnd end([&] {
        if (isOwnFile)
            return;
        cubes.exchangeNames();
        tellReportFolder(getPathName());
    });
    tellReportFolder(place); // locations are stored relative to the new file
    TRY(store());
    isOwnFile = remember;
    return success;
}

KTCode RDReportDocument::saveCopyAs(const KTString& path)
{
    const KTValueScope isCopy(remember, false);
    return saveToFile(path, path);
}

KTCode RDReportDocument::saveForExport(const KTString& temporary)
{
    const KTValueScope isCopy(remember, false);
    const KTValueScope savesData(m_savesData, m_savesData), savesSummaries(m_savesSummaries, m_savesSummaries);
    if (!m_savesData && !isSubreport()) {
        const bool wasChecked = savedDataChecked;
        setSaveDataWithReport(true);
        savedDataChecked = wasChecked;
    }
    return saveToFile(temporary, {});
}
