/*
 * Exports a report to a destination, for a viewer's current view or into memory, and can also ask
 * for the options alone. The exports run as jobs that end in runExport, which finds the plug-ins,
 * obtains the data and drives an ExportRouter. Answers given while exporting go into a copy and
 * last for that export, whereas promptForExportOptions replaces the stored exportOptions that
 * later exports start from.
 */
#include "job/PFExportChoice.h"
#include "job/RDExportSettings.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "main/TempFile.h"
#include "messages/ktlib.h"
#include "print/datasource/manager/DSDataSourceRef.h"
#include "reportdef/containers/definition/RDViewerSelection.h"
#include "reportdef/containers/document/RDReservedNames.h"

static bool writesReport(const RDExportOptionsRecord& options)
{
    return options.formatType == vxEFTVortaneReport || options.formatType == vxEFTVortaneReport70;
}

KTCode RDExportSettings::promptForExportOptions()
{
    TRY(refuseWhileRunning());
    // The questions work on a copy. exportOptions is replaced as the last step, so a cancel or a
    // failure on the way leaves the earlier options in force.
    RDExportOptionsRecord asked = exportOptions;
    auto ask = [&]() -> KTCode {
        TRY(chooseExport(asked));
        const ExportSelection selection = TRY(buildExportChoice(asked));
        // A function of its own, so that the cancellable and the switched-off parameter prompting
        // end before the router is prepared.
        auto obtainQuietly = [this] {
            const Cancellable cancellable(of(m_document.getMainReport()));
            const KTValueScope quiet(enableParameterPrompting, false);
            return obtainDataSource(FirstPass::asNeeded);
        };
        const Run run = TRY(obtainQuietly());

        // Starts with just the types and library names. The option values come from what the
        // router decodes, not from the answers in asked.
        RDExportOptionsRecord answered {
            getFormatType(selection.format), asked.destinationType, asked.formatDllName, asked.destinationDllName};
        auto router = TRY(ExportRouter::prepareExport(*run.source, *run.parameters, selection, m_dialogParent));
        TRY(router->getDecodedOptions([&](const QPOptions* options) { takeFormatOptions(answered, options); },
            [&](const QPOptions* options) { takeDestinationOptions(answered, options); }));
        TRY(router->storeFormatOptions());
        exportOptions = std::move(answered);
        return success;
    };
    // TRY inside ask returns from ask alone, so a cancel at any of its steps arrives here and sets
    // the state. Other codes pass through unchanged.
    KTCode code = ask();
    if (code != codes::userCancelled)
        return code;
    setState(vxPrintingCancelled);
    return KTRStoreError(code);
}

KTCode RDExportSettings::exportReport(Prompt prompt)
{
    return runJob([&]() -> KTCode {
        if (prompt == Prompt::no)
            return runExport(exportOptions);
        RDExportOptionsRecord chosen = exportOptions;
        TRY(chooseExport(chosen));
        return runExport(chosen);
    });
}

KTCode RDExportSettings::exportForViewer(const PFPageViewContext& view)
{
    return runJob(JobKind::outputOfView, [&]() -> KTCode {
        RDExportOptionsRecord chosen = exportOptions;
        // The format must be known before the selection is touched, and the selection must be
        // restored before runExport obtains the data.
        TRY(chooseExport(chosen));
        // A copy of the report must not keep the viewer's selection.
        if (writesReport(chosen))
            RDViewerSelection::of(m_document).restoreDesign();
        return runExport(chosen, view);
    });
}

KTResult<RDExportSettings::Bytes> RDExportSettings::exportToBytes(const PFPageViewContext& view)
{
    Bytes bytes;
    // The file is read inside the job, while target is still in scope.
    TRY(runJob([&]() -> KTCode {
        TempFile target;
        TRY(target.createInTempFolder(u"exp"));
        // Without names of their own, these formats write one document to the destination.
        RDExportOptionsRecord options = exportOptions;
        options.destinationType = vxEDTDiskFile;
        options.disk.path = target.getPath().c_str();
        options.html.fileName = options.xml.fileName = {};
        options.html.separatesPages = options.xml.allowsMultipleFiles = false;
        TRY(runExport(options, view));
        bytes = TRY(target.readAll());
        return success;
    }));
    if (m_state == vxPrintingCancelled)
        return KTRStoreError(codes::userCancelled); // An empty document is no answer.
    return bytes;
}

KTCode RDExportSettings::runExport(RDExportOptionsRecord& options, const PFPageViewContext& view)
{
    const ExportSelection selection = TRY(buildExportChoice(options));
    const KTString path(options.disk.path);
    // Checked before the data is obtained, so a reserved name fails without a run. Other formats
    // and destinations aren't tested.
    if (writesReport(options) && options.destinationType == vxEDTDiskFile && isReservedFileName(path))
        return KTRStoreErrorAt(path, codes::badPath);
    const Run run = TRY(obtainViewSource(view));
    // Taken after obtainViewSource, which may bind another source; an earlier hold would be on the
    // previous one.
    const DSDataSourceRefHold hold(*m_binding);
    auto router = TRY(ExportRouter::prepareExport(*run.source, *run.parameters, selection, m_dialogParent));
    router->mayHaveChanges = m_hadListeners;
    return runRoute(*router, [&] { return router->runExport(); });
}
