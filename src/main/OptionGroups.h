#pragma once

#include "ktlib/base/KTString.h"

// An option group holds the settings of one subject, and is named after its section. Each value comes from the user's
// settings, else from the machine's, else it keeps the default given here. A group is read on first use and is then
// constant, so any thread may read it without a lock. The getters at the end are cheap enough to call for each record.
// What stands below "For designers" is read, too, but the engine makes no use of it.

struct FormatOptionGroup {
    bool textualObjectsCanShrink = false;
    bool useOldLineBoxFormatter = false;
    bool disableScriptsInHyperlinks = true;
    bool thinningOutPageStartInfo = false;
    bool ignoreSharedVarStateInLinkedSubRpt = false;
    bool enableDDCParameterOption = false;
    std::int32_t maxPictureMegabytes = 64; // of a picture that is fetched by path or URL

    void load();
};

struct SavedDataOptionGroup {
    bool discardDataSavedWithReport = false;
    bool use70TextCompatability = false;
    std::int32_t multiplyFontSize = 90; // percent
    bool keepImageColourDepth = false;
    bool generateDataForAllSubreportInstances = false;
    bool complexScriptSupport = true;
    bool truncateClippedFieldStrings = false;

    void load();

    // --- For designers
    bool savingDataInPresortedOrder = false;
    bool useSavedDataForParameterChanges = false;
};

struct ExportOptionGroup {
    KTString exportDirectory; // the user's documents folder by default; see getLastExportFolder()
    std::int32_t bitMapMagnifNumerator = 1; // the magnification is from 1 to 12.5
    std::int32_t bitMapMagnifDenominator = 1;
    std::int32_t disableCompanionFormats = 0;

    void load();

    // --- For designers
    KTString mailDestDLL;
    std::int32_t mailDestType = 0;
};

// The formats, borders and fonts of new objects are in the same section. See RDNewObjectDefaults.h, RDNewObjectFont.h
// and RDDefaultFieldFormats.h.
struct NewObjectOptionGroup {
    bool reimportSubrptsOnFileOpen = false;

    void load();

    // --- For designers
    bool insertHeadings = true;
    bool insertGroupName = true;
};

struct DatabaseOptionGroup {
    enum class FieldDisplay : std::uint16_t { name, description, nameAndDescription };

    bool caseSensitiveSQLData = false;
    bool convertDatabaseNullToDefault = false;
    bool sortFieldNames = false;
    bool suppressPrintingIfNoRecordsSelected = false;
    bool doAsyncQuery = false;
    bool browseDistinct = true;
    bool showAllHeadersOnDrillDown = false;
    bool alwaysSortLocally = false;
    bool verifyOnFirstRefresh = true;
    bool verifyWhenDBDriverUpgraded = true;
    bool convertOtherNullsToDefault = false;
    bool verifyStoredProceduresOnFirstRefresh = false;
    bool dontChangeJoinType = false;
    bool closeConnectionAfterFirstPass = false;
    bool verifyStoredProceduresOnSetLocation = false;
    bool dontVerifyAttachedRecordset = false;
    bool mapFieldsByOrdinalForAttachedRecordset = false;
    bool preventDrillDownToSuppressedDetailArea = false;
    bool indexSpeed = true;
    bool groupingOnServer = false; // only with indexSpeed
    bool saveDataWithReport = true;
    bool saveSummariesWithReport = true; // only with saveDataWithReport
    FieldDisplay displayDBFieldBy = FieldDisplay::name;
    std::int32_t maxRecordsToRead = 0;
    std::int32_t overrideConvertDatabaseNullsToDefault = 0;
    std::int32_t overrideConvertOtherNullsToDefault = 0;
    bool trimTrailingSpace = true;
    std::int16_t convertDateTimeOption = 2; // in the section "DatabaseServer"

    void load();

    // --- For designers
    enum class LinkMethod : std::uint16_t { byName, byKey, byKeyThenName };
    KTString databaseSelector = u"*.mdb;*.xls;*.xlw;*.xml;*.xsd;*.ttx;*.db;*.dbf;*.ddf;*.udl";
    KTString dataDirectory;
    KTString defaultDictionary;
    bool skipServerTypeDialog = false;
    bool sortTableNames = true;
    KTString databaseDLLPath;
    KTString commandDLLPath;
    bool viewOutOfPlaceSubreports = true;
    bool allowMultipleLinkPaths = false;
    bool autoExpandCurrentConnection = false;
    bool dontAutoConvertODBC = false;
    bool doAutoSmartLinking = true;
    bool neverShowLexifoldWarningAgain = false;
    KTString dataExplorerDatabaseOrder;
    LinkMethod linkMethod = LinkMethod::byKeyThenName;
    bool viewTimeDynamicLexifoldPrompt = false;

    // These are in the section "DatabaseServer".
    KTString serverType;
    KTString serverName;
    KTString databaseName;
    KTString userID;
    KTString dictFile;
    KTString dataFile;
    std::int16_t nRecordsThreshold = 500;
    std::int32_t maxNBrowseValues = 500;
    std::int32_t browseTimeout = 5000; // milliseconds; the setting is in seconds

    // These are in the section "FetchOptions".
    bool includeBaseTable = true;
    bool includeView = true;
    bool includeSystemTable = false;
    bool includeSynonym = false;
    bool includeStoredProcedure = true;
    bool includeAlias = false;
    KTString tableNameLike;
    KTString ownerNameLike;
    bool countNTablesToReturn = false;
    std::int32_t nTablesMax = 8000;
};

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

private:
    std::vector<std::u16string> getTexts(std::u16string_view key) const; // in the order in which they apply
    std::int32_t readChoice(std::u16string_view key, std::span<const std::u16string_view>, std::int32_t) const;

    std::u16string m_section;
    std::u16string m_keyPrefix;
};

// Keeps the group that `load` returns in `cache` until freeAllOptionGroups(). Use getOptionGroup() instead.
const void* loadOptionGroup(std::atomic<const void*>& cache, std::shared_ptr<const void> (*load)());

// Returns the one instance of any struct with a member load().
template <typename Group>
const Group& getOptionGroup()
{
    static std::atomic<const void*> cache;
    const void* group = cache.load(std::memory_order_acquire);
    if (!group) [[unlikely]] {
        group = loadOptionGroup(cache, []() -> std::shared_ptr<const void> {
            auto loaded = std::make_shared<Group>();
            loaded->load();
            return loaded;
        });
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
