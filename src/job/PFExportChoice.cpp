/*
 * Connects the export types in a host's record with plug-ins, by two constant tables of library
 * name, entry index and option copiers. Before an export, buildExportChoice looks up both types,
 * notes the library names, finds the plug-ins and gives them copies of their options. Afterwards
 * takeFormatOptions and takeDestinationOptions bring changed options back, guided by the types
 * still in the record. Options that several plug-ins share go through one link function for both
 * directions, so the two can't drift apart.
 */
#include "job/PFExportChoice.h"

#include "export/interface/QPOptions.h"
#include "ktlib/base/KTError.h"
#include "messages/output.h"

namespace {

using Record = RDExportOptionsRecord;

// Copies an option that plug-ins share, or that hosts see in another form: from the record into a plug-in's options
// before an export, and back when the user has changed them.
struct Link {
    enum { toPlugin, toRecord } direction;

    // Both sides must have the same type, or the template can't be deduced. A pair of different
    // types needs an overload of its own, like the one below.
    template <typename Value>
    void operator()(Value& option, Value& kept) const
    {
        if (direction == toPlugin)
            option = kept;
        else
            kept = option;
    }
    // The plug-in has a single character where the record has a text. Only the first character
    // goes out, and a zero character comes back as an empty text rather than a text holding a
    // zero.
    void operator()(char16_t& option, KTString& kept) const
    {
        if (direction == toPlugin)
            option = kept.c_str()[0];
        else
            kept = option ? KTString(option) : KTString();
    }
};

// Number format, date format and string delimiter have a place in the record outside
// separatedValues. That place wins before an export, and is updated afterwards.
void delimited(QPFSeparatedValuesOptions& options, Record& record, Link link)
{
    link(options.useReportNumberFormat, record.numbersAndDates.useReportNumberFormat);
    link(options.useReportDateFormat, record.numbersAndDates.useReportDateFormat);
    link(options.stringDelimiter, record.charStringDelimiter);
}

void withFixedDelimiters(QPFSeparatedValuesOptions& options, Record& record, Link link)
{
    // This must come before the clearing. Before an export it copies in a delimiter that these two
    // formats don't use, and the lines below remove it again. On the way back it reads the
    // plug-in's values before the record's copy of them is cleared.
    delimited(options, record, link);
    options.stringDelimiter = 0;
    options.fieldDelimiter = {};
}

// The page range is shared with the other rich text formats and the page breaks with the worksheet
// formats, so a change made for one of them shows up in the others.
void editableRtf(QPFEditableRtfOptions& options, Record& record, Link link)
{
    link(options.usesRange, record.rtf.usesRange);
    link(options.firstPage, record.rtf.firstPage);
    link(options.lastPage, record.rtf.lastPage);
    link(options.pageBreaks, record.worksheet.pageBreaks);
}

// The record keeps one set of mail fields, in the VIM options, and the MAPI plug-in borrows it.
void mapi(QPDMapiOptions& options, Record& record, Link link)
{
    link(options.to, record.vim.to);
    link(options.cc, record.vim.cc);
    link(options.subject, record.vim.subject);
    link(options.message, record.vim.message);
    link(options.user, record.vim.user);
    link(options.password, record.vim.password);
}

// --- The plug-ins

struct OptionsMapping {
    // build makes a new options object from the record, and take copies one back into it. Both are
    // null for a plug-in whose options the record doesn't hold.
    std::shared_ptr<const QPOptions> (*build)(Record&) = nullptr;
    void (*take)(Record&, const QPOptions*) = nullptr;
};

// Declared for decltype alone: it yields the type of the member that a pointer to member names. It
// needs no body, since it is never called.
template <typename Options>
Options optionsOf(Options Record::*);

template <typename Options>
void nothingShared(Options&, Record&, Link)
{
}

// The member of the record that holds the plug-in's options, and what links the shared ones among them.
template <auto member, auto linkShared = nothingShared<decltype(optionsOf(member))>>
constexpr OptionsMapping with {
    [](Record& record) -> std::shared_ptr<const QPOptions> {
        // A copy, so later changes to the record don't reach a selection that has been built
        // already.
        auto options = std::make_shared<decltype(optionsOf(member))>(record.*member);
        // Runs after the copy, so that the shared values replace those that the member held.
        linkShared(*options, record, Link {Link::toPlugin});
        return options;
    },
    [](Record& record, const QPOptions* given) {
        // When this gives null the record stays untouched.
        if (const auto* options = qpOptionsAs<decltype(optionsOf(member))>(given)) {
            record.*member = *options;
            // Works on the record's own member, as the given options are const. The member was
            // assigned just before, so it holds the new values that now go to the shared places.
            linkShared(record.*member, record, Link {Link::toRecord});
        }
    },
};

// A row of the tables below. Library and index together name an entry, and a row without options
// leaves the mapping empty, which both build and takeOptions allow for.
struct Plugin {
    std::int32_t type;
    std::u16string_view library;
    std::uint32_t index; // within the library
    OptionsMapping options = {};
};

// Where two types name the same entry of a library, the first one is what a user's choice reads as.
constexpr Plugin formats[] = {
    {vxEFTVortaneReport, u"QPFVX.DLL", 0},
    {vxEFTVortaneReport70, u"QPFVX.DLL", 0},
    {vxEFTDataInterchange, u"QPFDIF.DLL", 0, with<&Record::numbersAndDates>},
    {vxEFTRecordStyle, u"QPFREC.DLL", 0, with<&Record::numbersAndDates>},
    {vxEFTExactRichText, u"QPFRTF.DLL", 0, with<&Record::rtf>},
    {vxEFTRichText, u"QPFRTF.DLL", 0, with<&Record::rtf>},
    {vxEFTEditableRichText, u"QPFRTF.DLL", 1, with<&Record::editableRtf, editableRtf>},
    {vxEFTCommaSeparatedValues, u"QPFSEPV.DLL", 0, with<&Record::separatedValues, withFixedDelimiters>},
    {vxEFTTabSeparatedValues, u"QPFSEPV.DLL", 1, with<&Record::separatedValues, withFixedDelimiters>},
    {vxEFTCharSeparatedValues, u"QPFSEPV.DLL", 2, with<&Record::separatedValues, delimited>},
    {vxEFTSeparatedValues, u"QPFSEPV.DLL", 3, with<&Record::separatedValues, delimited>},
    {vxEFTText, u"QPFTEXT.DLL", 0},
    {vxEFTTabSeparatedText, u"QPFTEXT.DLL", 1},
    {vxEFTPaginatedText, u"QPFTEXT.DLL", 2, with<&Record::paginatedText>},
    {vxEFTLotus123WKS, u"QPFWKS.DLL", 0},
    {vxEFTLotus123WK1, u"QPFWKS.DLL", 1},
    {vxEFTLotus123WK3, u"QPFWKS.DLL", 2},
    {vxEFTWordForWindows, u"QPFWORDW.DLL", 0, with<&Record::word>},
    {vxEFTExcel21, u"QPFXLS.DLL", 0},
    {vxEFTExcel30, u"QPFXLS.DLL", 1},
    {vxEFTExcel40, u"QPFXLS.DLL", 2},
    {vxEFTExcel50, u"QPFXLS.DLL", 3, with<&Record::worksheet>},
    {vxEFTExcel50Tabular, u"QPFXLS.DLL", 4, with<&Record::worksheet>},
    {vxEFTExcel70, u"QPFXLS.DLL", 5, with<&Record::worksheet>},
    {vxEFTExcel70Tabular, u"QPFXLS.DLL", 6, with<&Record::worksheet>},
    {vxEFTExcel80, u"QPFXLS.DLL", 7, with<&Record::worksheet>},
    {vxEFTExcel80Tabular, u"QPFXLS.DLL", 8, with<&Record::worksheet>},
    {vxEFTExcel97, u"QPFXLS.DLL", 9, with<&Record::worksheet>},
    {vxEFTExcelDataOnly, u"QPFXLS.DLL", 10, with<&Record::worksheet>},
    {vxEFTODBC, u"QPFODBC.DLL", 101, with<&Record::odbc>},
    {vxEFTHTML32Standard, u"QPFHTML.DLL", 2, with<&Record::html>},
    {vxEFTExplorer32Extend, u"QPFHTML.DLL", 1, with<&Record::html>},
    {vxEFTNetScape20, u"QPFHTML.DLL", 2, with<&Record::html>},
    {vxEFTHTML40, u"QPFHTML.DLL", 3, with<&Record::html>},
    {vxEFTPortableDocFormat, u"QPFPDF.DLL", 0, with<&Record::pdf>},
    {vxEFTReportDefinition, u"QPFRDEF.DLL", 0},
    {vxEFTXML, u"QPFXML.DLL", 0, with<&Record::xml>},
};

// Searched apart from the formats, so a type number has to be unique only within its own table.
constexpr Plugin destinations[] = {
    {vxEDTDiskFile, u"QPDDISK.DLL", 0, with<&Record::disk>},
    {vxEDTEMailMAPI, u"QPDMAPI.DLL", 0, with<&Record::mapi, mapi>},
    {vxEDTEMailVIM, u"QPDVIM.DLL", 0, with<&Record::vim>},
    {vxEDTMicrosoftExchange, u"QPDPOST.DLL", 0, with<&Record::exchange>},
    {vxEDTApplication, u"QPDAPP.DLL", 0, with<&Record::application>},
    {vxEDTLotusDomino, u"QPDNOTES.DLL", 3, with<&Record::domino>},
};

// Returns a pointer into the constant table, which stays valid, or null for a type that has no
// row.
const Plugin* findPlugin(std::span<const Plugin> plugins, std::int32_t type)
{
    auto found = std::ranges::find(plugins, type, &Plugin::type);
    return found != plugins.end() ? &*found : nullptr;
}

// The way back from a plug-in to its type. The first match wins: entry 0 of QPFRTF.DLL reads as
// vxEFTExactRichText, though vxEFTRichText names it too. Without a match the result is 0.
std::int32_t findType(std::span<const Plugin> plugins, const ExportPluginLibrary& library, std::uint32_t index)
{
    // Both names go through getPluginKey, so they are compared in the same form.
    std::u16string key = getPluginKey(library.getModuleName());
    auto found = std::ranges::find_if(
        plugins, [&](const Plugin& plugin) { return plugin.index == index && getPluginKey(plugin.library) == key; });
    return found != plugins.end() ? found->type : 0;
}

// Does nothing for an unknown type or a plug-in without options, so callers needn't check.
void takeOptions(const Plugin* plugin, Record& record, const QPOptions* options)
{
    if (plugin && plugin->options.take)
        plugin->options.take(record, options);
}

} // namespace

std::u16string_view getFormatLibraryName(VXExportFormatType type)
{
    const Plugin* plugin = findPlugin(formats, type);
    // The view refers to a literal in the table, so it doesn't dangle.
    return plugin ? plugin->library : u"";
}

std::u16string_view getDestinationLibraryName(VXExportDestinationType type)
{
    const Plugin* plugin = findPlugin(destinations, type);
    return plugin ? plugin->library : u"";
}

KTResult<ExportSelection> buildExportChoice(Record& record)
{
    const Plugin* format = findPlugin(formats, record.formatType);
    const Plugin* destination = findPlugin(destinations, record.destinationType);
    // An unknown format is an error in the record itself, and its library names stay as they were.
    // vxEFTNoFormat passes here but ends below as a missing plug-in.
    if (!format && record.formatType != vxEFTNoFormat)
        return KTRStoreError(codes::invalidExportOptions);
    // Written before the search, so the record names the libraries even when one of them can't be
    // found. A type without a plug-in gets an empty name.
    record.formatDllName = getFormatLibraryName(record.formatType);
    record.destinationDllName = getDestinationLibraryName(record.destinationType);
    if (!format || !destination)
        return KTRStoreError(codes::exportPluginMissing);

    KTResult<ExportFormat> foundFormat = findExportFormat(format->library, format->index);
    // The code of the failed search goes along as the cause.
    if (foundFormat.failed())
        return KTRStoreError(codes::exportPluginMissing, foundFormat.code());
    KTResult<ExportDestination> foundDestination = findExportDestination(destination->library, destination->index);
    if (foundDestination.failed())
        return KTRStoreError(codes::exportPluginMissing, foundDestination.code());

    // Gives a null pointer for a plug-in without options, such as the plain text format.
    auto build = [&](const Plugin& plugin) { return plugin.options.build ? plugin.options.build(record) : nullptr; };
    // The disk path goes along whatever the destination is.
    return ExportSelection {
        *foundFormat, build(*format), *foundDestination, build(*destination), KTString(record.disk.path)};
}

// The format must have its library and entry set, as both are read without a check.
VXExportFormatType getFormatType(const ExportFormat& format)
{
    return static_cast<VXExportFormatType>(findType(formats, *format.library, format.entry->index));
}

VXExportDestinationType getDestinationType(const ExportDestination& destination)
{
    return static_cast<VXExportDestinationType>(findType(destinations, *destination.library, destination.entry->index));
}

// The record's formatType picks the member that is written, so it has to be set before this call.
void takeFormatOptions(Record& record, const QPOptions* options)
{
    takeOptions(findPlugin(formats, record.formatType), record, options);
}

// Likewise, destinationType must already name the plug-in that the options come from.
void takeDestinationOptions(Record& record, const QPOptions* options)
{
    takeOptions(findPlugin(destinations, record.destinationType), record, options);
}
