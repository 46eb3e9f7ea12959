// The questions before an export: the format and the destination, then the options of each.

#include "job/PFExportChoice.h"
#include "job/PFOptionForm.h"
#include "job/RDExportSettings.h"
#include "messages/ktlib.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/document/RDReportDocument.h"

namespace {

// Both fields start at the "none" types, so the first dialog has no earlier choice to preselect.
struct LastExportChoice {
    VXExportFormatType format = vxEFTNoFormat;
    VXExportDestinationType destination = vxEDTNoDestination;
};

// Hands out a reference, so that what chooseExport assigns to it is still there at the next
// export. In thread-safe mode each thread remembers its own choice; otherwise the process shares
// one.
LastExportChoice& getLastExportChoice()
{
    static LastExportChoice ofProcess;
    static thread_local LastExportChoice ofThread;
    return getUpperLayers().isThreadSafe() ? ofThread : ofProcess;
}

template <typename Plugin>
const QPOptionForm* getForm(const Plugin& plugin)
{
    return plugin.library->call(qpGetOptionForm, plugin.entry->index);
}

plat::ExportChoice::Entry describeEntry(const ExportFormat& format)
{
    // A format may have no form. It then gets a null description, while its name is still listed.
    const QPOptionForm* form = getForm(format);
    return {
        format.entry->name, KTString(form ? form->description : nullptr).string(), getFormatType(format) == vxEFTODBC};
}

plat::ExportChoice::Entry describeEntry(const ExportDestination& destination)
{
    // The entry states its own size. A plug-in with a shorter entry has no description field, and
    // reading it would run past the end of the entry.
    const bool hasDescription = destination.entry->size >= sizeof *destination.entry;
    return {destination.entry->name, KTString(hasDescription ? destination.entry->description : nullptr).string()};
}

// Offers the plug-ins whose type a host can name.
template <typename Plugin, typename Type>
void registerItems(
    const std::vector<Plugin>& plugins, Type (*getType)(const Plugin&), bool (*add)(const char16_t*, const Plugin&))
{
    for (const Plugin& plugin : plugins) {
        if (getType(plugin) != 0 && plugin.entry->name && *plugin.entry->name)
            add(plugin.entry->name, plugin);
    }
}

// Fills one of the dialog's lists and returns the type of each row.
template <typename Plugin, typename Type>
std::vector<Type> fillList(const std::map<std::u16string, Plugin>& items, Type (*getType)(const Plugin&), Type leftOut,
    std::vector<plat::ExportChoice::Entry>& rows)
{
    // types and rows grow in step and skip the same items, so a row number from the dialog is also
    // an index into types. The map yields the rows in the order of their names.
    std::vector<Type> types;
    for (const auto& [name, plugin] : items) {
        if (getType(plugin) == leftOut)
            continue;
        types.push_back(getType(plugin));
        rows.push_back(describeEntry(plugin));
    }
    return types;
}

// Returns the row of the first wish that has one, or else the first row.
template <typename Type>
std::size_t findRow(const std::vector<Type>& rows, std::initializer_list<Type> wishes)
{
    // The order of the wishes counts, not that of the rows: with rows {A, B, C}, the wishes {X, C}
    // give 2. No rows also give 0, so callers must check the result against the size.
    for (const Type wish : wishes) {
        if (const auto row = std::ranges::find(rows, wish); row != rows.end())
            return row - rows.begin();
    }
    return 0;
}

// Needs both types set in options, because the plug-ins and their forms are looked up from them.
// Format answers are already stored when the destination form is cancelled, so callers pass a copy
// they can drop.
KTCode askForOptions(plat::WindowNumber parent, RDExportOptionsRecord& options)
{
    const ExportSelection chosen = TRY(buildExportChoice(options));
    const QPOptionForm* formatForm = getForm(chosen.format);
    const std::u16string extension = formatForm && formatForm->extension ? formatForm->extension : u"";
    PFOptionForm format(chosen.format.entry->name, formatForm, chosen.formatOptions.get(), extension);
    if (!format.edit(parent))
        return codes::userCancelled;
    takeFormatOptions(options, format.getOptions());

    // A format that writes to a place of its own needs no file name from the destination.
    if (options.destinationType == vxEDTDiskFile && (options.formatType == vxEFTODBC || format.namesFile()))
        return success;
    PFOptionForm destination(
        chosen.destination.entry->name, getForm(chosen.destination), chosen.destinationOptions.get(), extension);
    if (!destination.edit(parent))
        return codes::userCancelled;
    takeDestinationOptions(options, destination.getOptions());
    return success;
}

} // namespace

// Without a user the options stay as they are and count as chosen, so an unattended export goes on
// with the host's settings.
KTCode RDExportSettings::chooseExport(RDExportOptionsRecord& options)
{
    if (!plat::userInterface().isAttended())
        return success;
    registerItems(TRY(getExportFormats()), getFormatType, registerFormatItem);
    registerItems(TRY(getExportDestinations()), getDestinationType, registerDestinationItem);

    // A subreport is told from the main report by its address. It isn't offered the report format.
    const bool isSubreport = &m_document != &m_document.getMainReport();
    plat::ExportChoice choice;
    const std::vector formats =
        fillList(getFormatItems(), getFormatType, isSubreport ? vxEFTVortaneReport : vxEFTNoFormat, choice.formats);
    const std::vector destinations =
        fillList(getDestinationItems(), getDestinationType, vxEDTNoDestination, choice.destinations);
    LastExportChoice& last = getLastExportChoice();
    choice.format = findRow(formats, {last.format});
    choice.destination = findRow(destinations, {last.destination, vxEDTDiskFile});
    // Without a disk destination this is the number of rows, one past the last: 3 for three
    // others.
    choice.diskDestination = std::ranges::find(destinations, vxEDTDiskFile) - destinations.begin();
    // The range checks also catch empty lists, where findRow gave 0 and there is no row 0 to read
    // below.
    if (!plat::userInterface().chooseExport(m_dialogParent, choice) || choice.format >= formats.size()
        || choice.destination >= destinations.size())
        return codes::userCancelled;

    // Remembered before the options are asked, so the choice is preselected next time even if the
    // user cancels one of the forms.
    last = {formats[choice.format], destinations[choice.destination]};
    options.formatType = last.format;
    options.destinationType = last.destination;
    return askForOptions(m_dialogParent, options);
}
