/*
 * Carries the host's calls for saving, printing, exporting and reading records to the document and
 * its export settings. Optional arguments arrive as variants and are converted and checked here
 * before a job sees them. The settings of jobs belong to the document's RDExportSettings, not to
 * the proxy. Cancelling aims at the main report's running job and, without one, at its database.
 */
#include "data/DBDatabaseDefinition.h"
#include "job/RDExportSettings.h"
#include "job/RunningJobs.h"
#include "ktlib/automation/KTVariant.h"
#include "lumo/RDReportDocumentProxy.h"
#include "platform/com/VariantConversion.h"
#include "platform/system/UserInterface.h"
#include "platform/threads/ServerWait.h"
#include "print/format/PFInfo.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"

using Proxy = RDReportDocumentProxy;
using Prompt = RDExportSettings::Prompt;

// --- Saving

KTCode Proxy::save(std::u16string_view path) { return saveAs(path, vxDefaultFileFormat); }

// All formats are saved alike.
KTCode Proxy::saveAs(std::u16string_view path, VXReportFileFormat format)
{
    // A null pointer is refused, while an empty path that has a pointer goes on to the document.
    if (!path.data())
        return toCode(E_POINTER);
    if (format != vxDefaultFileFormat && format != vx70FileFormat && format != vx80FileFormat)
        return refusals::invalidArgument;
    // Stays in place until saveCopyAs has returned, so it covers the whole save.
    const RDExportSettings::Cancellable cancellable(getExportSettings());
    return m_document->saveCopyAs(path);
}

// --- Settings of jobs

RDExportSettings& Proxy::getExportSettings() const { return RDExportSettings::of(*m_document); }

KTCode Proxy::setDialogParentWindow(std::int32_t window)
{
    return getExportSettings().setDialogParentWindow(static_cast<plat::WindowNumber>(window));
}

bool Proxy::getEnableParameterPrompting() const { return getExportSettings().enableParameterPrompting; }
void Proxy::setEnableParameterPrompting(bool isOn) { getExportSettings().enableParameterPrompting = isOn; }

bool Proxy::getDisplayProgressDialog() const { return getExportSettings().displayProgressDialog; }
void Proxy::setDisplayProgressDialog(bool isOn) { getExportSettings().displayProgressDialog = isOn; }

KTResult<KTString> Proxy::getSQLQueryString() const { return getExportSettings().getSQLQueryString(); }
KTCode Proxy::setSQLQueryString(std::u16string_view text) { return getExportSettings().setSQLQueryString(text); }

// --- Printing and exporting

// Reads an optional argument of any type that converts to T.
template <typename T>
static KTResult<T> convertArgument(const Variant& given, T fallback)
{
    // A variant that refers to another is followed first, so the value behind the reference is
    // what gets tested and converted. The caller's variant stays unchanged, since the conversion
    // works on this copy.
    Variant value = given.dereferenced();
    if (value.isMissing())
        return fallback;
    if (failed(changeType(value, plat::variantTypeOf<T>)))
        return refusals::typeMismatch;
    // After a successful conversion the value holds a T, which is why the pointer isn't tested.
    return *value.getIf<T>();
}

KTCode Proxy::printOut(const Variant& prompt, const Variant& copies, const Variant& collated, const Variant& firstPage,
    const Variant& lastPage)
{
    return printOutEx(prompt, copies, collated, firstPage, lastPage, {});
}

// Arguments that are left out mean: prompt, collate, one copy, from page 1 to the last page.
KTCode Proxy::printOutEx(const Variant& prompt, const Variant& copies, const Variant& collated,
    const Variant& firstPage, const Variant& lastPage, std::u16string_view printFile)
{
    constexpr std::int32_t toLastPage = -1;
    const bool prompts = TRY(convertArgument<plat::VariantBool>(prompt, true));
    const bool collates = TRY(convertArgument<plat::VariantBool>(collated, true));
    const std::int32_t count = TRY(convertArgument(copies, 1));
    const std::int32_t first = TRY(convertArgument(firstPage, 1));
    const std::int32_t last = TRY(convertArgument(lastPage, toLastPage));
    // Pages count from 1. With first 3, a last of 2 is refused, while a last of -1, given or left
    // out, prints from page 3 to the end.
    if (count < 1 || first < 1 || (last < first && last != toLastPage))
        return refusals::invalidArgument;

    // The check above leaves only positive numbers here, apart from -1 as the last page, so the
    // casts to unsigned keep them. The -1 is exchanged for the print options' own mark and never
    // cast.
    const plat::PageRange pages {static_cast<std::uint32_t>(first),
        last == toLastPage ? PFPrintOptions::toLastPage : static_cast<std::uint32_t>(last)};
    RDExportSettings& job = getExportSettings();
    // Replaces a parent window that was set through setDialogParentWindow by the one active now.
    // If this fails, no job is started.
    TRY(job.setDialogParentWindow(plat::userInterface().activeWindow()));
    return job.printOut(
        {.ranges = {pages}, .copies = static_cast<std::uint32_t>(count), .collate = collates, .printFile = printFile},
        prompts ? Prompt::yes : Prompt::no);
}

KTCode Proxy::exportReport(const Variant& prompt)
{
    // A missing prompt counts as yes. A variant that isn't a bool is refused and not converted,
    // unlike in printOutEx.
    if (!isBoolVariant(prompt, KTMissing::allowed))
        return refusals::typeMismatch;
    return getExportSettings().exportReport(prompt.isMissing() || variantToBool(prompt) ? Prompt::yes : Prompt::no);
}

void Proxy::cancelPrinting()
{
    const RDReportDocument& main = m_document->getMainReport();
    // If a job was cancelled, nothing more is needed. What follows is for a call that keeps the
    // database busy outside a job.
    if (runningJobs::cancel(main))
        return;
    // The database may be busy with a table that is being added or verified.
    const plat::ServerWaitLimit ownLimit(plat::patienceAfterCancel);
    // The waits are limited before the database is asked to cancel. The number returned stands for
    // the host call found under way; the second cancel takes it, so as to tell a job of that call
    // from one of the next call.
    const std::uint64_t call = plat::HostCall::limitWaits(m_thread, &main, plat::patienceAfterCancel);
    DBDatabaseDefinition::of(main.getDefinition()).requestCancel();
    (void)runningJobs::cancel(main, call); // It may have begun a job meanwhile, or ended, and the next one has a job.
}

KTResult<bool> Proxy::getNeedUpdatePages() const
{
    // The host may still hold the proxy when its document is gone.
    if (!m_document)
        return refusals::objectGone;
    // Pages need an update when there are no page infos or their list is empty. The list is looked
    // up only after the test for missing infos.
    return !m_document->getPageInfos() || PFInfoList::of(*m_document).isEmpty();
}

// --- Records

KTCode Proxy::readRecords() { return getExportSettings().readRecords(); }

void Proxy::discardSavedData() { getExportSettings().discardSavedData(); }

bool Proxy::getHasSavedData() const
{
    // For a subreport, too, the main report's settings are used here, while the answer is about
    // this document's own data.
    const RDExportSettings::Cancellable cancellable(RDExportSettings::of(m_document->getMainReport()));
    return m_document->hasCurrentData();
}

// Memo and binary fields, and those without a value type, get no column in the rows.
static bool fitsIntoRow(RDValueType type)
{
    return !isMemoType(type) && !isBinaryType(type) && type != RDValueType::none;
}

KTResult<Variant> Proxy::getNextRows(std::int32_t startRow, std::int32_t& rowCount)
{
    getDefinition().getFieldManager().checkUsedFormulas(); // they decide which columns are in use
    // The columns follow the order of the database's tables and of the fields within each table,
    // not the layout of the report. A field that isn't used or doesn't fit gets no column at all,
    // so positions shift: if the second of three fields is unused, the third becomes column two.
    std::vector<RDFieldDefinition*> fields;
    for (const std::unique_ptr<DBDatabaseTable>& table : getDatabase()->getTableList()) {
        for (const DBDatabaseField& column : table->getAllFields()) {
            RDFieldDefinition* field = getDefinition().getFieldManager().findDatabaseField(column);
            if (field && field->isUsed() && fitsIntoRow(field->getValueType()))
                fields.push_back(field);
        }
    }
    Variant rows;
    TRY(getExportSettings().getNextRows(startRow, rowCount, rows, fields));
    return rows;
}
