#include "ktlib/base/KTError.h"
#include "ktlib/module/KTAlert.h"
#include "messages/document.h"
#include "messages/ktlib.h"
#include "reportdef/containers/RDChangeInProgress.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/definition/RDViewerSelection.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"

// --- Completing the saved data

KTResult<bool> RDReportDocument::canKeepSavedData()
{
    using enum RDDataSources::SavedData;
    RDDataSources::SavedData state = m_dataSources->checkSavedData();
    if (state == unusable)
        return false;
    if (state == outdated) {
        notify(RDChange::regeneration, {.flag = false});
        KTResult<bool> isComplete = generateSavedData();
        notify(RDChange::regeneration, {.flag = true});
        return isComplete;
    }
    if (!m_dataSources->hasDataSources())
        return true;

    m_isSavingData = true;
    KTResult<bool> isComplete = m_dataSources->completeSavedData(RDDataSources::Generate::no);
    m_isSavingData = false;
    if (isComplete.failed())
        return false;
    if (m_dataSources->mustGenerate())
        return generateSavedData();
    if (*isComplete)
        return true;
    plat::Answer answer = KTAlert(codes::cannotSaveDataTitle, codes::generateDataQuestion, plat::Icon::question,
        plat::Buttons::yesNoCancel, plat::Answer::no);
    if (answer == plat::Answer::cancel)
        return KTRStoreError(codes::userCancelled);
    return answer == plat::Answer::yes ? generateSavedData() : false;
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
    if (m_savesData)
        m_omitsData = !TRY(canKeepSavedData());
    return success;
}

// --- Saving

KTCode RDReportDocument::saveToFile(const KTString& path)
{
    if (isSubreport() || !m_definition)
        return KTRStoreError(codes::notSupported);
    const RDChangeInProgress inProgress(*this);
    notify(RDChange::aboutToSave);
    TRY(completeSavedData());

    tellReportFolder(path); // locations are stored relative to the new file
    KTCode code = onSaveDocument(path);
    if (code.failed() || !remember)
        tellReportFolder(getPathName());
    return code;
}

static bool showsFileName(RDReportDocument& document)
{
    const RDFieldDefinition* field =
        document.getDefinition().getFieldManager().findSpecialVarField(RDSpecialVarFieldDefinition::fileName);
    return field && field->isUsed();
}

KTCode RDReportDocument::saveAs(const KTString& path)
{
    TRY(saveToFile(path));
    SetPathName(path);
    for (RDReportDocument* document : getAllDocuments()) {
        if (document->m_dataSources && document->m_dataSources->hasDataSources() && showsFileName(*document))
            document->m_dataSources->fileNameChanged();
    }
    notify(RDChange::pathName);
    return success;
}

KTCode RDReportDocument::saveCopyAs(const KTString& path, KeepData keep)
{
    auto before = std::tuple(remember, m_savesData, m_savesSummaries);
    remember = false;
    if (keep == KeepData::yes && !m_savesData && !isSubreport()) {
        bool wasChecked = savedDataChecked;
        setSaveDataWithReport(true);
        savedDataChecked = wasChecked;
    }
    KTCode code = saveToFile(path);
    std::tie(remember, m_savesData, m_savesSummaries) = before;
    return code;
}
