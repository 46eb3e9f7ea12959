#include "job/PFExportChoice.h"

#include "export/interface/QPOptions.h"
#include "ktlib/base/KTError.h"
#include "messages/output.h"

namespace {

using Record = RDExportOptionsRecord;

// Copies members between the record and a plug-in's options: into the options when it has an arena, else out of them.
class Link {
public:
    explicit Link(ExportArena* arena)
        : m_arena(arena)
    {
    }

    template <typename Option, typename Value>
    void operator()(Option& option, Value& value) const
    {
        if (m_arena)
            option = static_cast<Option>(value);
        else
            value = static_cast<Value>(option);
    }
    void operator()(const char16_t*& option, KTString& text) const
    {
        if (m_arena)
            option = m_arena->copyText(text);
        else
            text = option;
    }
    void operator()(char16_t& option, KTString& text) const
    {
        if (m_arena)
            option = text.c_str()[0];
        else
            text = option ? KTString(option) : KTString();
    }
    template <typename Options>
    void range(Options& options, RDExportPages& pages) const
    {
        bool usesRange = !pages.all;
        (*this)(options.usesRange, usesRange);
        pages.all = !usesRange;
        (*this)(options.firstPage, pages.first);
        (*this)(options.lastPage, pages.last);
    }

private:
    ExportArena* m_arena;
};

// --- Which member of the record each option is

template <typename Options>
void numberAndDate(Options& options, Record& record, Link link)
{
    link(options.useReportNumberFormat, record.useReportNumberFormat);
    link(options.useReportDateFormat, record.useReportDateFormat);
}

void delimited(QPFSeparatedValuesOptions& options, Record& record, Link link)
{
    numberAndDate(options, record, link);
    link(options.stringDelimiter, record.charStringDelimiter);
    link(options.fieldDelimiter, record.charFieldDelimiter);
}

void paginated(QPFPaginatedTextOptions& options, Record& record, Link link)
{
    link(options.linesPerPage, record.numberOfLinesPerPage);
    link(options.useDefaultCharactersPerInch, record.useDefaultCharactersPerInch);
    link(options.charactersPerInch, record.userDefinedCharactersPerInch);
}

template <RDExportPages Record::*pages>
void pageRange(QPFPageRangeOptions& options, Record& record, Link link)
{
    link.range(options, record.*pages);
}

void editableRtf(QPFEditableRtfOptions& options, Record& record, Link link)
{
    link.range(options, record.rtfPages);
    link(options.pageBreaks, record.worksheet.pageBreaks);
}

void worksheet(RDWorksheetOptions& options, Record& record, Link link) { link(options, record.worksheet); }

void odbc(QPFOdbcOptions& options, Record& record, Link link)
{
    link(options.dataSource, record.odbcDataSourceName);
    link(options.user, record.odbcDataSourceUserID);
    link(options.password, record.odbcDataSourcePassword);
    link(options.table, record.odbcExportTableName);
}

void html(QPFHtmlOptions& options, Record& record, Link link)
{
    link(options.fileName, record.htmlFileName);
    link(options.hasPageNavigator, record.htmlHasPageNavigator);
    link(options.separatesPages, record.htmlEnableSeparatedPages);
}

void xml(QPFXmlOptions& options, Record& record, Link link)
{
    link(options.fileName, record.xmlFileName);
    link(options.allowsMultipleFiles, record.xmlAllowMultipleFiles);
}

template <KTString Record::*name>
void file(QPDDiskOptions& options, Record& record, Link link)
{
    link(options.path, record.*name);
}

template <typename Options>
void mail(Options& options, Record& record, Link link)
{
    link(options.to, record.mailToList);
    link(options.cc, record.mailCcList);
    if constexpr (requires { options.bcc; })
        link(options.bcc, record.mailBccList);
    link(options.subject, record.mailSubject);
    link(options.message, record.mailMessage);
    link(options.user, record.mailUserName);
    link(options.password, record.mailPassword);
}

void exchangeFolder(QPDExchangeOptions& options, Record& record, Link link)
{
    link(options.profile, record.exchangeProfile);
    link(options.password, record.exchangePassword);
    link(options.destinationType, record.exchangeDestinationType);
    link(options.folderPath, record.exchangeFolderPath);
}

void domino(QPDDominoOptions& options, Record& record, Link link)
{
    link(options.database, record.lotusDominoDatabaseName);
    link(options.form, record.lotusDominoFormName);
    link(options.comments, record.lotusDominoComments);
}

// --- The plug-ins

struct OptionsMapping {
    const QPOptions* (*build)(Record&, ExportArena&) = nullptr;
    void (*take)(Record&, const QPOptions*) = nullptr;
};

template <typename Options>
Options optionsOf(void (*)(Options&, Record&, Link));

template <auto linkMembers, typename Options = decltype(optionsOf(linkMembers))>
constexpr OptionsMapping with {
    [](Record& record, ExportArena& arena) -> const QPOptions* {
        auto& options = arena.make<Options>();
        linkMembers(options, record, Link(&arena));
        return &options;
    },
    [](Record& record, const QPOptions* given) {
        if (const Options* found = qpOptionsAs<Options>(given)) {
            Options options = *found;
            linkMembers(options, record, Link(nullptr));
        }
    },
};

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
    {vxEFTDataInterchange, u"QPFDIF.DLL", 0, with<numberAndDate<QPFNumberAndDateOptions>>},
    {vxEFTRecordStyle, u"QPFREC.DLL", 0, with<numberAndDate<QPFNumberAndDateOptions>>},
    {vxEFTExactRichText, u"QPFRTF.DLL", 0, with<pageRange<&Record::rtfPages>>},
    {vxEFTRichText, u"QPFRTF.DLL", 0, with<pageRange<&Record::rtfPages>>},
    {vxEFTEditableRichText, u"QPFRTF.DLL", 1, with<editableRtf>},
    {vxEFTCommaSeparatedValues, u"QPFSEPV.DLL", 0, with<numberAndDate<QPFSeparatedValuesOptions>>},
    {vxEFTTabSeparatedValues, u"QPFSEPV.DLL", 1, with<numberAndDate<QPFSeparatedValuesOptions>>},
    {vxEFTCharSeparatedValues, u"QPFSEPV.DLL", 2, with<delimited>},
    {vxEFTSeparatedValues, u"QPFSEPV.DLL", 3, with<delimited>},
    {vxEFTText, u"QPFTEXT.DLL", 0},
    {vxEFTTabSeparatedText, u"QPFTEXT.DLL", 1},
    {vxEFTPaginatedText, u"QPFTEXT.DLL", 2, with<paginated>},
    {vxEFTLotus123WKS, u"QPFWKS.DLL", 0},
    {vxEFTLotus123WK1, u"QPFWKS.DLL", 1},
    {vxEFTLotus123WK3, u"QPFWKS.DLL", 2},
    {vxEFTWordForWindows, u"QPFWORDW.DLL", 0, with<pageRange<&Record::wordPages>>},
    {vxEFTExcel21, u"QPFXLS.DLL", 0},
    {vxEFTExcel30, u"QPFXLS.DLL", 1},
    {vxEFTExcel40, u"QPFXLS.DLL", 2},
    {vxEFTExcel50, u"QPFXLS.DLL", 3, with<worksheet>},
    {vxEFTExcel50Tabular, u"QPFXLS.DLL", 4, with<worksheet>},
    {vxEFTExcel70, u"QPFXLS.DLL", 5, with<worksheet>},
    {vxEFTExcel70Tabular, u"QPFXLS.DLL", 6, with<worksheet>},
    {vxEFTExcel80, u"QPFXLS.DLL", 7, with<worksheet>},
    {vxEFTExcel80Tabular, u"QPFXLS.DLL", 8, with<worksheet>},
    {vxEFTExcel97, u"QPFXLS.DLL", 9, with<worksheet>},
    {vxEFTExcelDataOnly, u"QPFXLS.DLL", 10, with<worksheet>},
    {vxEFTODBC, u"QPFODBC.DLL", 101, with<odbc>},
    {vxEFTHTML32Standard, u"QPFHTML.DLL", 2, with<html>},
    {vxEFTExplorer32Extend, u"QPFHTML.DLL", 1, with<html>},
    {vxEFTNetScape20, u"QPFHTML.DLL", 2, with<html>},
    {vxEFTHTML40, u"QPFHTML.DLL", 3, with<html>},
    {vxEFTPortableDocFormat, u"QPFPDF.DLL", 0, with<pageRange<&Record::pdfPages>>},
    {vxEFTReportDefinition, u"QPFRDEF.DLL", 0},
    {vxEFTXML, u"QPFXML.DLL", 0, with<xml>},
};

constexpr Plugin destinations[] = {
    {vxEDTDiskFile, u"QPDDISK.DLL", 0, with<file<&Record::diskFileName>>},
    {vxEDTEMailMAPI, u"QPDMAPI.DLL", 0, with<mail<QPDMapiOptions>>},
    {vxEDTEMailVIM, u"QPDVIM.DLL", 0, with<mail<QPDVimOptions>>},
    {vxEDTMicrosoftExchange, u"QPDPOST.DLL", 0, with<exchangeFolder>},
    {vxEDTApplication, u"QPDAPP.DLL", 0, with<file<&Record::applicationFileName>>},
    {vxEDTLotusDomino, u"QPDNOTES.DLL", 3, with<domino>},
};

const Plugin* findPlugin(std::span<const Plugin> plugins, std::int32_t type)
{
    auto found = std::ranges::find(plugins, type, &Plugin::type);
    return found != plugins.end() ? &*found : nullptr;
}

std::int32_t findType(std::span<const Plugin> plugins, const ExportPluginLibrary& library, std::uint32_t index)
{
    std::u16string key = getPluginKey(library.getModuleName());
    auto found = std::ranges::find_if(
        plugins, [&](const Plugin& plugin) { return plugin.index == index && getPluginKey(plugin.library) == key; });
    return found != plugins.end() ? found->type : 0;
}

void takeOptions(const Plugin* plugin, Record& record, const QPOptions* options)
{
    if (plugin && plugin->options.take)
        plugin->options.take(record, options);
}

} // namespace

std::u16string_view getFormatLibraryName(VXExportFormatType type)
{
    const Plugin* plugin = findPlugin(formats, type);
    return plugin ? plugin->library : u"";
}

std::u16string_view getDestinationLibraryName(VXExportDestinationType type)
{
    const Plugin* plugin = findPlugin(destinations, type);
    return plugin ? plugin->library : u"";
}

KTResult<ExportSelection> buildExportChoice(Record& record, ExportArena& arena)
{
    const Plugin* format = findPlugin(formats, record.formatType);
    const Plugin* destination = findPlugin(destinations, record.destinationType);
    if (!format && record.formatType != vxEFTNoFormat)
        return KTRStoreError(codes::invalidExportOptions);
    record.formatDllName = getFormatLibraryName(record.formatType);
    record.destinationDllName = getDestinationLibraryName(record.destinationType);
    if (!format || !destination)
        return KTRStoreError(codes::exportPluginMissing);

    KTResult<ExportFormat> foundFormat = findExportFormat(format->library, format->index);
    if (foundFormat.failed())
        return KTRStoreError(codes::exportPluginMissing, foundFormat.code());
    KTResult<ExportDestination> foundDestination = findExportDestination(destination->library, destination->index);
    if (foundDestination.failed())
        return KTRStoreError(codes::exportPluginMissing, foundDestination.code());

    auto build = [&](const Plugin& plugin) {
        return plugin.options.build ? plugin.options.build(record, arena) : nullptr;
    };
    return ExportSelection {*foundFormat, build(*format), *foundDestination, build(*destination)};
}

VXExportFormatType getFormatType(const ExportFormat& format)
{
    return static_cast<VXExportFormatType>(findType(formats, *format.library, format.entry->index));
}

VXExportDestinationType getDestinationType(const ExportDestination& destination)
{
    return static_cast<VXExportDestinationType>(findType(destinations, *destination.library, destination.entry->index));
}

void takeFormatOptions(Record& record, const QPOptions* options)
{
    takeOptions(findPlugin(formats, record.formatType), record, options);
}

void takeDestinationOptions(Record& record, const QPOptions* options)
{
    takeOptions(findPlugin(destinations, record.destinationType), record, options);
}
