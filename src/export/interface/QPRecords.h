#pragma once

// The records that the engine and the export plug-ins exchange. QPF names belong to formats, which write a document;
// QPD names belong to destinations, which deliver it. Every record starts with its own size, so that either side can
// tell which members the other one knows. Texts end with a zero and may be null. Lengths are twips.

namespace plat {
class FontDirectory;
class Surface;
struct SurfaceInfo;
} // namespace plat

enum class QPStatus : std::int32_t {
    failed = -1, // the plug-in's error text says why
    ok = 0,
    notImplemented = 1,
    outOfMemory = 2,
    fileError = 3,
    noHyperlink = 4,
    badArgument = 5,
    cancelled = 6,
    unavailable = 7,
};

inline constexpr std::uint32_t qpEngineVersion = 11 << 16; // major and minor version in the two halves

// The versions of this interface that mark a change in what the engine does.
namespace qpVersion {
inline constexpr std::uint16_t areaLayouts = 0x452;
inline constexpr std::uint16_t areaRecords = 0x500; // earlier formats get the older area layout
inline constexpr std::uint16_t formatTypes = 0x800; // QPFFormatEntry::type counts
inline constexpr std::uint16_t current = 0x806;
} // namespace qpVersion

// Each plug-in defines its jobs, and the engine defines its driver.
struct QPFJob;
struct QPDJob;
struct QPContext;

// The base of all option records; see QPOptions.h.
struct QPOptions {
    std::uint16_t size = 0;
};

template <typename Element, typename Count = std::uint16_t>
struct QPList {
    Count count = 0;
    const Element* const* elements = nullptr;

    const Element* const* begin() const { return elements; }
    const Element* const* end() const { return elements + count; }
};

// --- What a format tells the engine

enum class QPFFormatType : std::uint16_t {
    definition = 0, // reads no data
    records = 1,
    pages = 2,
    reportCopy = 3, // the engine saves the report
    recordsWithPositions = 9,
    pagesInMemory = 10,
};

// What a page format wants in its pages.
namespace qpfPageOption {
inline constexpr std::uint8_t fieldValues = 0x01;
inline constexpr std::uint8_t fieldFormats = 0x02; // of numbers, dates and times; it includes the values
inline constexpr std::uint8_t laidOutStrings = 0x08; // string fields come in lines, with their fonts
inline constexpr std::uint8_t plainRecords = 0x20; // all records are plain, so this changes nothing
inline constexpr std::uint8_t horizontalPages = 0x40; // a wide page comes in parts
inline constexpr std::uint8_t hiddenFields = 0x80;
} // namespace qpfPageOption

enum class QPFClippedText : std::uint16_t { unspecified = 0, whole = 1, cut = 2, clippedByFormat = 3 };

struct QPFFormatEntry {
    std::uint16_t size = sizeof(QPFFormatEntry);
    const char16_t* name = nullptr;
    std::uint32_t index = 0; // by which the engine names this format to the plug-in
    std::uint16_t sortsObjects = 0; // the objects of a line come from left to right
    QPFFormatType type = QPFFormatType::records;

    // For formats that read pages
    std::uint8_t pageOptions = 0; // bits of qpfPageOption
    std::uint8_t reserved[9] = {};
    std::uint8_t wantsBitmaps = 0; // of charts and maps; without either wish they come in both forms
    std::uint8_t wantsMetafiles = 0;
    QPFClippedText clippedText = QPFClippedText::unspecified;
    std::uint8_t wantsPictureFiles = 0; // as they are, where the format can hold them: PNG and JPEG
};

struct QPFFormatList {
    std::uint16_t size = sizeof(QPFFormatList);
    QPList<QPFFormatEntry> formats;
    char identifier[8] = {}; // under which a report keeps the plug-in's options
};

struct QPFOutputFile {
    std::uint16_t size = sizeof(QPFOutputFile);
    std::uint32_t isNamed = 0; // the format names and writes the file itself
    const char16_t* name = nullptr;
    const char16_t* descriptions[3] = {}; // for the destination
    const char16_t* extension = nullptr; // without a point
};

struct QPFOutputFileList {
    std::uint16_t size = sizeof(QPFOutputFileList);
    QPList<QPFOutputFile> files;
};

// --- What the engine tells a format

// See QPLayoutRecords.h and QPFormatRecords.h.
struct QPFAreaLayoutRecord;
struct QPFAreaRecord;
struct QPFBorderRecord;
struct QPFDetailLayoutRecord;
struct QPFFieldFormatRecord;
struct QPFFieldObjectRecord;
struct QPFFieldRecord;
struct QPFFieldReferenceRecord;
struct QPFFontRecord;
struct QPFFormattedValueRecord;
struct QPFGridRecord;
struct QPFGridTableRecord;
struct QPFGroupInfoRecord;
struct QPFGroupPathRecord;
struct QPFLayoutObjectRecord;
struct QPFObjectFormatRecord;
struct QPFObjectRecord;
struct QPFParameterListRecord;
struct QPFPictureRecord;
struct QPFSectionFormatRecord;
struct QPFSectionRecord;
struct QPFSortFieldRecord;
struct QPFSubreportRecord;
struct QPFTextRecord;
struct QPFXmlTagRecord;

enum class QPFReportMode : std::uint16_t { columnar = 0, label = 1, multiColumn = 2, withGrid = 3 };

struct QPFReportRecord {
    std::uint16_t size = sizeof(QPFReportRecord);
    const char16_t* documentName = nullptr;
    const char16_t* title = nullptr;
    const char16_t* comments = nullptr;
    QPFReportMode mode = QPFReportMode::columnar;
    const char16_t* printerDriver = nullptr; // the printer's members are null in a subreport
    const char16_t* printerName = nullptr;
    const char16_t* printerPort = nullptr;
    const void* deviceMode = nullptr; // in its stored form
    std::uint16_t topMargin = 0;
    std::uint16_t leftMargin = 0;
    std::uint16_t bottomMargin = 0;
    std::uint16_t rightMargin = 0;
    std::uint16_t groupLevelCount = 0; // the groups and the report itself
    QPList<QPFAreaLayoutRecord> areaLayouts; // instead of `areas`, for formats before qpVersion::areaRecords
    const QPFFieldRecord* recordSelection = nullptr;
    const QPFFieldRecord* groupSelection = nullptr;
    QPList<QPFFieldRecord> recordSortFields;
    QPList<QPFFieldRecord> groupSortFields;
    QPList<QPFAreaRecord> areas; // header and footer of the page, the report and each group; then the details
    const QPFDetailLayoutRecord* detailLayout = nullptr;
    std::uint32_t fileVersion = 0; // major and minor version in the two halves
    QPList<QPFSortFieldRecord> recordSorting;
    QPList<QPFSortFieldRecord> groupSorting;
    std::int32_t usesUniqueTagNames = 0;
    std::int32_t xmlSetting = 0;
    const QPFXmlTagRecord* xmlTag = nullptr;
    std::uint16_t xmlRootKind = 0;
    const char16_t* xmlRootName = nullptr;
    const char16_t* tempFolder = nullptr;
    const char* storedOptions = nullptr; // what the report keeps for this format
    std::int32_t usesComplexScripts = 0;
    std::uint32_t allowsCompanionFormats = 0;
    std::uint32_t drillDownLevelCount = 0;
    const std::uint32_t* drillDownPath = nullptr;
    const QPFParameterListRecord* parameters = nullptr;

    // From the summary information of a main report.
    const char16_t* author = nullptr;
    const char16_t* subject = nullptr;
    const char16_t* keywords = nullptr;

    std::uint32_t locale = 0; // in whose language the report writes the names of months and days
};

enum class QPSeekOrigin : std::uint16_t { start = 0, current = 1, end = 2 };

// Where the current record lies among the groups. The counts go outwards from the innermost group that is shown.
struct QPFPositionRecord {
    static constexpr std::uint16_t none = 0xFFFF;

    std::uint16_t size = sizeof(QPFPositionRecord);
    std::uint32_t recordNumber = 0; // from 0
    std::uint16_t groupsStarting = 0; // `none` for a page
    std::uint16_t groupsEnding = 0;
    std::uint32_t isLast = 0;
    std::uint16_t collapsedLevel = none; // the group of this number, and all inside it, isn't shown
    std::uint16_t isEmpty = 0; // the report has no records, and this one only stands for its end
};

struct QPFJobConfiguration {
    std::uint32_t usesComplexScripts = 1;
};

// What a service returns stays valid until its next call; a value only until the next call of any service. A job that
// exports pages has only those for files, texts, hyperlinks, the position and single groups.
struct QPFEngineCallbacks {
    template <typename... Arguments>
    using Service = QPStatus (*)(QPContext*, Arguments...);
    template <typename Record>
    using FormatService = Service<const Record*, const Record**>;
    template <typename Record>
    using FormatForValueService = Service<const Record*, const Record**, const void*>;
    static constexpr std::uint16_t isDuplicate = 1; // a flag of values: it repeats the last one and is to be suppressed

    std::uint16_t size = sizeof(QPFEngineCallbacks);
    QPContext* context = nullptr; // the first argument of each function

    // Plug-ins rely on the order of the members, so related ones don't always stand together.
    //
    // Entering a section fires its format event, and with the flag first runs its formulas. It must be left before the
    // next one is entered.
    Service<const QPFAreaLayoutRecord*, std::uint16_t> enterSections = nullptr;
    Service<> leaveSections = nullptr;
    Service<> reevaluateSections = nullptr;

    // "Text" returns a value's bytes (see QPFValueType) and its flags, "ValueFromText" formats such bytes, and "Value"
    // does both. With its flag, "ValueFromText" applies the format in the record, which the plug-in may have changed.
    Service<const QPFFieldObjectRecord*, const QPFFormattedValueRecord**, std::uint16_t*> getObjectValue = nullptr;
    Service<const QPFFieldObjectRecord*, const void**, std::uint16_t*> getObjectText = nullptr;
    Service<const QPFFieldObjectRecord*, std::uint16_t, const void*, const QPFFormattedValueRecord**>
        getObjectValueFromText = nullptr;
    Service<const void**> getLegacyGridRecord = nullptr; // always returns null

    QPStatus (*writeOutputFile)(
        QPContext*, std::uint16_t file, std::uint16_t length, std::uint16_t* written, const void* bytes) = nullptr;
    QPStatus (*seekOutputFile)(
        QPContext*, std::uint16_t file, QPSeekOrigin, std::int32_t offset, std::uint32_t* position) = nullptr;
    Service<const QPFLayoutObjectRecord*, const QPFPictureRecord**> getFieldObjectPicture = nullptr;

    // The counterparts of the services above for the records of sections and of their objects.
    Service<const QPFSectionRecord*, std::uint16_t> enterSection = nullptr;
    Service<const QPFFieldReferenceRecord*, const QPFFormattedValueRecord**, std::uint16_t*> getElementValue = nullptr;
    Service<const QPFFieldReferenceRecord*, const void**, std::uint16_t*> getElementText = nullptr;
    Service<const QPFFieldReferenceRecord*, std::uint16_t, const void*, const QPFFormattedValueRecord**>
        getElementValueFromText = nullptr;
    // The table of a grid for the current record, or null if it has no values. It is valid until the next such call.
    Service<const QPFGridRecord*, const QPFGridTableRecord**> getGridRecord = nullptr;
    Service<const QPFObjectRecord*, const QPFPictureRecord**> getObjectPicture = nullptr;

    // The formats after their formulas and the host's events, for the current record.
    FormatService<QPFFontRecord> getFont = nullptr;
    FormatService<QPFBorderRecord> getBorder = nullptr;
    FormatService<QPFFieldFormatRecord> getFieldFormat = nullptr;
    FormatService<QPFObjectFormatRecord> getObjectFormat = nullptr;
    FormatService<QPFSectionFormatRecord> getSectionFormat = nullptr;

    // Runs the given job from QPFStartJob to QPFEndJob over the subreport's records, with callbacks of its own.
    Service<const QPFSubreportRecord*, QPFJob*> exportSubreport = nullptr;

    // For all services of groups, level 0 is the outermost.
    Service<const QPFPositionRecord**> getRecordPosition = nullptr;
    Service<std::uint16_t, const QPFGroupPathRecord**> getGroupPath = nullptr;

    // The formats for a given value.
    FormatForValueService<QPFFontRecord> getFontForValue = nullptr;
    FormatForValueService<QPFBorderRecord> getBorderForValue = nullptr;
    FormatForValueService<QPFFieldFormatRecord> getFieldFormatForValue = nullptr;
    FormatForValueService<QPFObjectFormatRecord> getObjectFormatForValue = nullptr;

    // These two return runs only: of a string that may hold RTF or HTML, and of a text with the values of its fields.
    Service<const QPFFieldReferenceRecord*, const QPFTextRecord**, std::uint16_t*> getFieldObjectText = nullptr;
    Service<const QPFTextRecord*, const QPFTextRecord**> getTextObjectText = nullptr;
    Service<const QPFObjectRecord*, const char16_t**> getHyperlink = nullptr;
    Service<const QPFGridRecord*, const QPFGridTableRecord**> getGridRecordWithLabels = nullptr; // of the summaries

    Service<std::uint16_t, const QPFGroupInfoRecord**> getGroupInfo = nullptr;
    // Until the next record, values are those of the group at that depth of the hierarchy. It returns
    // `unavailable` for a group that isn't shown.
    Service<std::uint16_t, std::int32_t> setGroupCursor = nullptr;
    Service<std::uint16_t, std::uint32_t*> getGroupValue = nullptr; // the last number of the group's path

    // For page formats: the path of a file with the group tree, which plugins/pagereader reads.
    Service<const char16_t**> getTotallerFile = [](QPContext*, const char16_t**) { return QPStatus::notImplemented; };

    // Leaves the section as if it hadn't been entered: a format that counts its pages begins a new one before it.
    Service<> takeBackSections = nullptr;
    // The page that such a format writes shows the current record. The page footer sees the last one of these.
    Service<> keepRecordForFooter = nullptr;
    // Leaves sections that the format has left out as blank: the next ones don't repeat their values.
    Service<> leaveBlankSections = nullptr;
};

// A formatted page for a format that has it drawn on a surface of its own.
struct QPFPagePainter {
    std::uint16_t size = sizeof(QPFPagePainter);
    QPContext* context = nullptr;
    const plat::SurfaceInfo* sheet = nullptr; // the size and resolution that the surface must have
    QPStatus (*paint)(QPContext*, plat::Surface*) = nullptr;
};

// --- Destinations. Older ones have narrow texts in the ANSI code page, so their records come in two forms.

template <typename Char>
struct QPDDestinationEntryOf {
    std::uint16_t size = sizeof(QPDDestinationEntryOf);
    const Char* name = nullptr;
    std::uint32_t index = 0;
    const Char* description = nullptr;
};

template <typename Char>
struct QPDDestinationListOf {
    std::uint16_t size = sizeof(QPDDestinationListOf);
    QPList<QPDDestinationEntryOf<Char>> destinations;
};

template <typename Char>
struct QPDOutputFileRecordOf {
    std::uint16_t size = sizeof(QPDOutputFileRecordOf);
    std::uint32_t isNamed = 0;
    const Char* name = nullptr;
    const Char* descriptions[3] = {};
    const Char* exportFolder = nullptr; // of the last export
    const Char* suggestedName = nullptr;
    const Char* extension = nullptr;
};

template <typename Char>
struct QPDJobRecordOf {
    std::uint16_t size = sizeof(QPDJobRecordOf);
    std::uint32_t formatIndex = 0;
    QPFJob* formatJob = nullptr;
    QPList<QPDOutputFileRecordOf<Char>> files;
    const Char* documentName = nullptr;
    const Char* title = nullptr;
    const Char* comments = nullptr;
};

// A destination that has these functions receives the bytes itself; otherwise the engine writes files.
struct QPDStreamFunctions {
    QPStatus (*open)(QPDJob*, std::uint16_t file) = nullptr; // the first three always get file 0
    QPStatus (*close)(QPDJob*, std::uint16_t file) = nullptr;
    QPStatus (*abort)(QPDJob*, std::uint16_t file) = nullptr;
    QPStatus (*write)(QPDJob*, std::uint16_t file, std::uint16_t length, std::uint16_t* written, const void*) = nullptr;
    QPStatus (*seek)(QPDJob*, std::uint16_t file, QPSeekOrigin, std::int32_t offset, std::uint32_t* position) = nullptr;
};

template <typename Char>
struct QPDDestinationJobInfoOf {
    std::uint16_t size = sizeof(QPDDestinationJobInfoOf);
    QPList<Char> fileNames; // where the engine puts the files; a missing or null name means a temporary file
    QPDStreamFunctions streams;
};

template <typename Char>
struct QPDExportRecordOf {
    std::uint16_t size = sizeof(QPDExportRecordOf);
    QPList<Char> paths; // of the finished files; null for a stream
};

using QPDDestinationEntry = QPDDestinationEntryOf<char16_t>;
using QPDDestinationList = QPDDestinationListOf<char16_t>;
using QPDOutputFileRecord = QPDOutputFileRecordOf<char16_t>;
using QPDJobRecord = QPDJobRecordOf<char16_t>;
using QPDDestinationJobInfo = QPDDestinationJobInfoOf<char16_t>;
using QPDExportRecord = QPDExportRecordOf<char16_t>;
