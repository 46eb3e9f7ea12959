// The questions before an export: the format and the destination, then the options of each.

#include "job/PFExportChoice.h"
#include "job/PFOptionForm.h"
#include "job/RDExportSettings.h"
#include "messages/ktlib.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/document/RDReportDocument.h"

namespace {

struct LastExportChoice {
    VXExportFormatType format = vxEFTNoFormat;
    VXExportDestinationType destination = vxEDTNoDestination;
};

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
    const QPOptionForm* form = getForm(format);
    return {
        format.entry->name, KTString(form ? form->description : nullptr).string(), getFormatType(format) == vxEFTODBC};
}

plat::ExportChoice::Entry describeEntry(const ExportDestination& destination)
{
    const bool hasDescription = destination.entry->size >= sizeof *destination.entry;
    return {destination.entry->name, KTString(hasDescription ? destination.entry->description : nullptr).string()};
}

// Fills one of the dialog's lists and returns the type of each row. Of entries with one name the first is offered.
template <typename Plugin, typename Type>
std::vector<Type> fillList(
    const std::vector<Plugin>& plugins, Type (*getType)(const Plugin&), std::vector<plat::ExportChoice::Entry>& rows)
{
    std::map<std::u16string_view, const Plugin*> byName;
    for (const Plugin& plugin : plugins) {
        if (getType(plugin) != 0 && plugin.entry->name && *plugin.entry->name)
            byName.emplace(plugin.entry->name, &plugin);
    }
    std::vector<Type> types;
    for (const auto& [name, plugin] : byName) {
        types.push_back(getType(*plugin));
        rows.push_back(describeEntry(*plugin));
    }
    return types;
}

// Returns the row of the first wish that has one, or else the first row.
template <typename Type>
std::size_t findRow(const std::vector<Type>& rows, std::initializer_list<Type> wishes)
{
    for (const Type wish : wishes) {
        if (const auto row = std::ranges::find(rows, wish); row != rows.end())
            return row - rows.begin();
    }
    return 0;
}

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

KTCode RDExportSettings::chooseExport(RDExportOptionsRecord& options)
{
    if (!plat::userInterface().isAttended())
        return success;
    std::vector<ExportFormat> offered = TRY(getExportFormats());
    if (&m_document != &m_document.getMainReport())
        std::erase_if(offered, [](const ExportFormat& format) { return getFormatType(format) == vxEFTVortaneReport; });

    plat::ExportChoice choice;
    const std::vector formats = fillList(offered, getFormatType, choice.formats);
    const std::vector destinations = fillList(TRY(getExportDestinations()), getDestinationType, choice.destinations);
    LastExportChoice& last = getLastExportChoice();
    choice.format = findRow(formats, {last.format});
    choice.destination = findRow(destinations, {last.destination, vxEDTDiskFile});
    choice.diskDestination = std::ranges::find(destinations, vxEDTDiskFile) - destinations.begin();
    if (!plat::userInterface().chooseExport(m_dialogParent, choice) || choice.format >= formats.size()
        || choice.destination >= destinations.size())
        return codes::userCancelled;

    last = {formats[choice.format], destinations[choice.destination]};
    options.formatType = last.format;
    options.destinationType = last.destination;
    return askForOptions(m_dialogParent, options);
}
