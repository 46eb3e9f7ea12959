#pragma once

#include "ktlib/base/KTString.h"

// Reads values from one section, first from the machine's settings and then from the user's. A setting that is missing
// or can't be parsed leaves the value unchanged.
class OptionReader {
public:
    explicit OptionReader(std::u16string_view section, std::u16string_view keyPrefix = {});

    void read(std::u16string_view key, bool&) const; // exactly "Yes" or "No"
    void read(std::u16string_view key, std::int32_t&) const;
    void read(std::u16string_view key, std::int16_t&) const;
    void read(std::u16string_view key, KTString&) const;
    void readColour(std::u16string_view key, std::uint32_t&) const; // decimal, or hexadecimal after "0x"

    // The setting is one of the names, which are in the order of the enumeration's values from 0.
    template <typename Enum>
    void read(std::u16string_view key, std::initializer_list<std::u16string_view> names, Enum& value) const
    {
        value = static_cast<Enum>(readChoice(key, names, static_cast<std::int32_t>(value)));
    }

    // The setting, or else the value that is given.
    KTString get(std::u16string_view key) const { return get(key, KTString()); }
    template <typename Value>
    Value get(std::u16string_view key, Value value) const
    {
        read(key, value);
        return value;
    }
    template <typename Enum>
    Enum get(std::u16string_view key, std::initializer_list<std::u16string_view> names, Enum value) const
    {
        read(key, names, value);
        return value;
    }

private:
    std::vector<std::u16string> getTexts(std::u16string_view key) const; // in the order in which they apply
    std::int32_t readChoice(std::u16string_view key, std::span<const std::u16string_view>, std::int32_t) const;

    std::u16string m_section;
    std::u16string m_keyPrefix;
};

// An option group holds the settings of one subject, and is named after its section. Each value comes from the user's
// settings, else from the machine's, else it is the default given here. A group is read on first use and is then
// constant, so any thread may read it without a lock. The getters at the end are cheap enough to call for each record.
// What stands below "For designers" is read, too, but the engine makes no use of it.

struct FormatOptionGroup {
    const OptionReader options {u"FormatOptions"};
    bool textualObjectsCanShrink = options.get(u"TextualObjectsCanShrink", false);
    bool useOldLineBoxFormatter = options.get(u"UseOldLineBoxFormatter", false);
    bool disableScriptsInHyperlinks = options.get(u"DisableScriptsInHyperlinks", true);
    bool thinningOutPageStartInfo = options.get(u"ThinningOutPageStartInfo", false);
    bool ignoreSharedVarStateInLinkedSubRpt = options.get(u"IgnoreSharedVarStateInLinkedSubRpt", false);
    bool enableDDCParameterOption = options.get(u"EnableDDCParameterOption", false);
    // Of a picture that is fetched by path or URL.
    std::int32_t maxPictureMegabytes = options.get(u"MaxPictureMegabytes", 64);
};

struct SavedDataOptionGroup {
    const OptionReader options {u"SavedData"};
    bool discardDataSavedWithReport = options.get(u"DiscardDataSavedWithReport", false);
    bool use70TextCompatability = options.get(u"Use70TextCompatability", false);
    std::int32_t multiplyFontSize = options.get(u"MultiplyFontSize", 90); // percent
    bool keepImageColourDepth = options.get(u"KeepImageColourDepth", false);
    bool generateDataForAllSubreportInstances = options.get(u"GenerateDataForAllSubreportInstances", false);
    bool complexScriptSupport = options.get(u"ComplexScriptSupport", true);
    bool truncateClippedFieldStrings = options.get(u"TruncateClippedFieldStrings", false);

    // --- For designers
    bool savingDataInPresortedOrder = options.get(u"SavingDataInPresortedOrder", false);
    bool useSavedDataForParameterChanges = options.get(u"UseSavedDataForParameterChanges", false);
};

struct ExportOptionGroup {
    const OptionReader options {u"Export"};

    ExportOptionGroup();

    KTString exportDirectory; // the user's documents folder by default; see getLastExportFolder()
    // The magnification is from 1 to 12.5.
    std::int32_t bitMapMagnifNumerator = options.get(u"BitMapMagnifNumerator", 1);
    std::int32_t bitMapMagnifDenominator = options.get(u"BitMapMagnifDenominator", 1);
    std::int32_t disableCompanionFormats = options.get(u"DisableCompanionFormats", 0);

    // --- For designers
    KTString mailDestDLL = options.get(u"MailDestDLL");
    std::int32_t mailDestType = options.get(u"MailDestType", 0);
};

// The formats, borders and fonts of new objects are in the same section. See RDNewObjectDefaults.h, RDNewObjectFont.h
// and RDDefaultFieldFormats.h.
struct NewObjectOptionGroup {
    const OptionReader options {u"NewObject"};
    bool reimportSubrptsOnFileOpen = options.get(u"ReimportSubrptsOnFileOpen", false);

    // --- For designers
    bool insertHeadings = options.get(u"InsertHeadings", true);
    bool insertGroupName = options.get(u"InsertGroupName", true);
};

struct DatabaseOptionGroup {
    enum class FieldDisplay : std::uint16_t { name, description, nameAndDescription };

    const OptionReader options {u"DatabaseOptions"};
    const OptionReader server {u"DatabaseServer"};
    const OptionReader fetch {u"FetchOptions"};

    DatabaseOptionGroup();

    bool caseSensitiveSQLData = options.get(u"CaseSensitiveSQLData", false);
    bool convertDatabaseNullToDefault = options.get(u"ConvertDatabaseNullToDefault", false);
    bool sortFieldNames = options.get(u"SortFieldNames", false);
    bool suppressPrintingIfNoRecordsSelected = options.get(u"SuppressPrintingIfNoRecordsSelected", false);
    bool doAsyncQuery = options.get(u"DoAsyncQuery", false);
    bool browseDistinct = options.get(u"BrowseDistinct", true);
    bool showAllHeadersOnDrillDown = options.get(u"ShowAllHeadersOnDrillDown", false);
    bool alwaysSortLocally = options.get(u"AlwaysSortLocally", false);
    bool verifyOnFirstRefresh = options.get(u"VerifyOnFirstRefresh", true);
    bool verifyWhenDBDriverUpgraded = options.get(u"VerifyWhenDBDriverUpgraded", true);
    bool convertOtherNullsToDefault = options.get(u"ConvertOtherNullsToDefault", false);
    bool verifyStoredProceduresOnFirstRefresh = options.get(u"VerifyStoredProceduresOnFirstRefresh", false);
    bool dontChangeJoinType = options.get(u"DontChangeJoinType", false);
    bool closeConnectionAfterFirstPass = options.get(u"CloseConnectionAfterFirstPass", false);
    bool verifyStoredProceduresOnSetLocation = options.get(u"VerifyStoredProceduresOnSetLocation", false);
    bool dontVerifyAttachedRecordset = options.get(u"DontVerifyAttachedRecordset", false);
    bool mapFieldsByOrdinalForAttachedRecordset = options.get(u"MapFieldsByOrdinalForAttachedRecordset", false);
    bool preventDrillDownToSuppressedDetailArea = options.get(u"PreventDrillDownToSuppressedDetailArea", false);
    bool indexSpeed = options.get(u"IndexSpeed", true);
    bool groupingOnServer = options.get(u"GroupingOnServer", false); // only with indexSpeed
    bool saveDataWithReport = options.get(u"SaveDataWithReport", true);
    bool saveSummariesWithReport = options.get(u"SaveSummariesWithReport", true); // only with saveDataWithReport
    FieldDisplay displayDBFieldBy =
        options.get(u"DisplayDBFieldBy", {u"Name", u"Description", u"NameAndDescription"}, FieldDisplay::name);
    std::int32_t maxRecordsToRead = options.get(u"MaxRecordsToRead", 0);
    std::int32_t overrideConvertDatabaseNullsToDefault = options.get(u"OverrideConvertDatabaseNullsToDefault", 0);
    std::int32_t overrideConvertOtherNullsToDefault = options.get(u"OverrideConvertOtherNullsToDefault", 0);
    bool trimTrailingSpace = options.get(u"TrimTrailingSpace", true);
    std::int16_t convertDateTimeOption = server.get(u"ConvertDateTimeOption", std::int16_t {2});

    // --- For designers
    enum class LinkMethod : std::uint16_t { byName, byKey, byKeyThenName };
    KTString databaseSelector =
        options.get(u"DatabaseSelector", KTString(u"*.mdb;*.xls;*.xlw;*.xml;*.xsd;*.ttx;*.db;*.dbf;*.ddf;*.udl"));
    KTString dataDirectory = options.get(u"DataDirectory");
    KTString defaultDictionary = options.get(u"DefaultDictionary");
    bool skipServerTypeDialog = options.get(u"SkipServerTypeDialog", false);
    bool sortTableNames = options.get(u"SortTableNames", true);
    KTString databaseDLLPath = options.get(u"DatabaseDLLPath");
    KTString commandDLLPath = options.get(u"CommandDLLPath");
    bool viewOutOfPlaceSubreports = options.get(u"ViewOutOfPlaceSubreports", true);
    bool allowMultipleLinkPaths = options.get(u"AllowMultipleLinkPaths", false);
    bool autoExpandCurrentConnection = options.get(u"AutoExpandCurrentConnection", false);
    bool dontAutoConvertODBC = options.get(u"DontAutoConvertODBC", false);
    bool doAutoSmartLinking = options.get(u"DoAutoSmartLinking", true);
    bool neverShowLexifoldWarningAgain = options.get(u"NeverShowLexifoldWarningAgain", false);
    KTString dataExplorerDatabaseOrder = options.get(u"DataExplorerDatabaseOrder");
    LinkMethod linkMethod =
        options.get(u"LinkMethod", {u"LinkByName", u"LinkByKey", u"LinkByKeyThenName"}, LinkMethod::byKeyThenName);
    bool viewTimeDynamicLexifoldPrompt = options.get(u"ViewTimeDynamicLexifoldPrompt", false);

    KTString serverType = server.get(u"ServerType");
    KTString serverName = server.get(u"ServerName");
    KTString databaseName = server.get(u"DatabaseName");
    KTString userID = server.get(u"UserID");
    KTString dictFile = server.get(u"DictFile");
    KTString dataFile = server.get(u"DataFile");
    std::int16_t nRecordsThreshold = server.get(u"NRecordsThreshold", std::int16_t {500});
    std::int32_t maxNBrowseValues = server.get(u"MaxNBrowseValues", 500);
    std::int32_t browseTimeout = server.get(u"BrowseTimeout", 5); // in milliseconds here, in seconds there

    bool includeBaseTable = fetch.get(u"IncludeBaseTable", true);
    bool includeView = fetch.get(u"IncludeView", true);
    bool includeSystemTable = fetch.get(u"IncludeSystemTable", false);
    bool includeSynonym = fetch.get(u"IncludeSynonym", false);
    bool includeStoredProcedure = fetch.get(u"IncludeStoredProcedure", true);
    bool includeAlias = fetch.get(u"IncludeAlias", false);
    KTString tableNameLike = fetch.get(u"TableNameLike");
    KTString ownerNameLike = fetch.get(u"OwnerNameLike");
    bool countNTablesToReturn = fetch.get(u"CountNTablesToReturn", false);
    std::int32_t nTablesMax = fetch.get(u"NTablesMax", 8000);
};

// Keeps the group that `load` returns in `cache` until freeAllOptionGroups(). Use getOptionGroup() instead.
const void* loadOptionGroup(std::atomic<const void*>& cache, std::shared_ptr<const void> (*load)());

// Returns the one instance of any struct that reads its settings when it is made.
template <typename Group>
const Group& getOptionGroup()
{
    static std::atomic<const void*> cache;
    const void* group = cache.load(std::memory_order_acquire);
    if (!group) [[unlikely]] {
        group = loadOptionGroup(cache, []() -> std::shared_ptr<const void> { return std::make_shared<Group>(); });
    }
    return *static_cast<const Group*>(group);
}

inline const FormatOptionGroup& getFormatOptionGroup() { return getOptionGroup<FormatOptionGroup>(); }
inline const SavedDataOptionGroup& getSavedDataOptionGroup() { return getOptionGroup<SavedDataOptionGroup>(); }
inline const ExportOptionGroup& getExportOptionGroup() { return getOptionGroup<ExportOptionGroup>(); }
inline const NewObjectOptionGroup& getNewObjectOptionGroup() { return getOptionGroup<NewObjectOptionGroup>(); }
inline const DatabaseOptionGroup& getDatabaseOptionGroup() { return getOptionGroup<DatabaseOptionGroup>(); }

// The folder of the last export in this process. Before the first one it is the setting ExportDirectory.
KTString getLastExportFolder();
void setLastExportFolder(std::u16string_view filePath); // an empty path is ignored

// Makes the next use of each group read the settings again. References to groups become invalid, so this is called only
// when the last Application is released.
void freeAllOptionGroups();
