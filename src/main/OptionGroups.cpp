#include "main/OptionGroups.h"

#include "platform/files/Path.h"
#include "platform/files/Settings.h"
#include "platform/files/Text.h"

#include <cstdlib>

OptionReader::OptionReader(std::u16string_view section, std::u16string_view keyPrefix)
    : m_section(section)
    , m_keyPrefix(keyPrefix)
{
}

std::vector<std::u16string> OptionReader::getTexts(std::u16string_view key) const
{
    std::vector<std::u16string> texts;
    for (const plat::SettingsRoot root : {plat::SettingsRoot::machine, plat::SettingsRoot::user}) {
        if (auto text = plat::readSetting(root, m_section, m_keyPrefix + std::u16string(key)))
            texts.push_back(std::move(*text));
    }
    return texts;
}

std::int32_t OptionReader::readChoice(
    std::u16string_view key, std::span<const std::u16string_view> names, std::int32_t value) const
{
    for (const std::u16string& text : getTexts(key)) {
        if (auto found = std::ranges::find(names, text); found != names.end())
            value = static_cast<std::int32_t>(found - names.begin());
    }
    return value;
}

void OptionReader::read(std::u16string_view key, bool& value) const { read(key, {u"No", u"Yes"}, value); }

void OptionReader::read(std::u16string_view key, std::int32_t& value) const
{
    for (const std::u16string& text : getTexts(key))
        value = plat::settingToInt(text).value_or(value);
}

void OptionReader::read(std::u16string_view key, std::int16_t& value) const
{
    std::int32_t wide = value;
    read(key, wide);
    value = static_cast<std::int16_t>(wide);
}

void OptionReader::read(std::u16string_view key, KTString& value) const
{
    for (const std::u16string& text : getTexts(key))
        value = text;
}

void OptionReader::readColour(std::u16string_view key, std::uint32_t& value) const
{
    for (const std::u16string& text : getTexts(key)) {
        const std::string digits = plat::toUtf8(text);
        char* end = nullptr;
        auto number = static_cast<std::uint32_t>(std::strtoul(digits.c_str(), &end, 0));
        if (end != digits.c_str())
            value = number;
    }
}

void FormatOptionGroup::load()
{
    const OptionReader options(u"FormatOptions");
    options.read(u"TextualObjectsCanShrink", textualObjectsCanShrink);
    options.read(u"UseOldLineBoxFormatter", useOldLineBoxFormatter);
    options.read(u"DisableScriptsInHyperlinks", disableScriptsInHyperlinks);
    options.read(u"ThinningOutPageStartInfo", thinningOutPageStartInfo);
    options.read(u"IgnoreSharedVarStateInLinkedSubRpt", ignoreSharedVarStateInLinkedSubRpt);
    options.read(u"EnableDDCParameterOption", enableDDCParameterOption);
    options.read(u"MaxPictureMegabytes", maxPictureMegabytes);
}

void SavedDataOptionGroup::load()
{
    const OptionReader options(u"SavedData");
    options.read(u"SavingDataInPresortedOrder", savingDataInPresortedOrder);
    options.read(u"DiscardDataSavedWithReport", discardDataSavedWithReport);
    options.read(u"Use70TextCompatability", use70TextCompatability);
    options.read(u"MultiplyFontSize", multiplyFontSize);
    options.read(u"KeepImageColourDepth", keepImageColourDepth);
    options.read(u"UseSavedDataForParameterChanges", useSavedDataForParameterChanges);
    options.read(u"GenerateDataForAllSubreportInstances", generateDataForAllSubreportInstances);
    options.read(u"ComplexScriptSupport", complexScriptSupport);
    options.read(u"TruncateClippedFieldStrings", truncateClippedFieldStrings);
}

void ExportOptionGroup::load()
{
    exportDirectory = plat::documentsFolder();
    const OptionReader options(u"Export");
    options.read(u"MailDestDLL", mailDestDLL);
    options.read(u"MailDestType", mailDestType);
    options.read(u"ExportDirectory", exportDirectory);
    options.read(u"BitMapMagnifNumerator", bitMapMagnifNumerator);
    options.read(u"BitMapMagnifDenominator", bitMapMagnifDenominator);
    options.read(u"DisableCompanionFormats", disableCompanionFormats);

    constexpr std::int64_t largestTenths = 125;
    const std::int64_t numerator = bitMapMagnifNumerator, denominator = bitMapMagnifDenominator;
    if (denominator <= 0 || numerator < denominator || numerator * 10 / denominator > largestTenths)
        bitMapMagnifNumerator = bitMapMagnifDenominator = 1;
}

void NewObjectOptionGroup::load()
{
    const OptionReader options(u"NewObject");
    options.read(u"InsertHeadings", insertHeadings);
    options.read(u"InsertGroupName", insertGroupName);
    options.read(u"ReimportSubrptsOnFileOpen", reimportSubrptsOnFileOpen);
}

void DatabaseOptionGroup::load()
{
    const OptionReader options(u"DatabaseOptions");
    options.read(u"CaseSensitiveSQLData", caseSensitiveSQLData);
    options.read(u"ConvertDatabaseNullToDefault", convertDatabaseNullToDefault);
    options.read(u"DatabaseSelector", databaseSelector);
    options.read(u"DataDirectory", dataDirectory);
    options.read(u"DefaultDictionary", defaultDictionary);
    options.read(u"SkipServerTypeDialog", skipServerTypeDialog);
    options.read(u"SortFieldNames", sortFieldNames);
    options.read(u"SortTableNames", sortTableNames);
    options.read(u"DatabaseDLLPath", databaseDLLPath);
    options.read(u"CommandDLLPath", commandDLLPath);
    options.read(u"SuppressPrintingIfNoRecordsSelected", suppressPrintingIfNoRecordsSelected);
    options.read(u"ViewOutOfPlaceSubreports", viewOutOfPlaceSubreports);
    options.read(u"DoAsyncQuery", doAsyncQuery);
    options.read(u"BrowseDistinct", browseDistinct);
    options.read(u"ShowAllHeadersOnDrillDown", showAllHeadersOnDrillDown);
    options.read(u"AlwaysSortLocally", alwaysSortLocally);
    options.read(u"VerifyOnFirstRefresh", verifyOnFirstRefresh);
    options.read(u"VerifyWhenDBDriverUpgraded", verifyWhenDBDriverUpgraded);
    options.read(u"ConvertOtherNullsToDefault", convertOtherNullsToDefault);
    options.read(u"VerifyStoredProceduresOnFirstRefresh", verifyStoredProceduresOnFirstRefresh);
    options.read(u"AllowMultipleLinkPaths", allowMultipleLinkPaths);
    options.read(u"AutoExpandCurrentConnection", autoExpandCurrentConnection);
    options.read(u"DontAutoConvertODBC", dontAutoConvertODBC);
    options.read(u"DontChangeJoinType", dontChangeJoinType);
    options.read(u"CloseConnectionAfterFirstPass", closeConnectionAfterFirstPass);
    options.read(u"DoAutoSmartLinking", doAutoSmartLinking);
    options.read(u"VerifyStoredProceduresOnSetLocation", verifyStoredProceduresOnSetLocation);
    options.read(u"DontVerifyAttachedRecordset", dontVerifyAttachedRecordset);
    options.read(u"MapFieldsByOrdinalForAttachedRecordset", mapFieldsByOrdinalForAttachedRecordset);
    options.read(u"NeverShowLexifoldWarningAgain", neverShowLexifoldWarningAgain);
    options.read(u"PreventDrillDownToSuppressedDetailArea", preventDrillDownToSuppressedDetailArea);
    options.read(u"DataExplorerDatabaseOrder", dataExplorerDatabaseOrder);
    options.read(u"IndexSpeed", indexSpeed);
    options.read(u"GroupingOnServer", groupingOnServer);
    options.read(u"SaveDataWithReport", saveDataWithReport);
    options.read(u"SaveSummariesWithReport", saveSummariesWithReport);
    options.read(u"MaxRecordsToRead", maxRecordsToRead);
    options.read(u"OverrideConvertDatabaseNullsToDefault", overrideConvertDatabaseNullsToDefault);
    options.read(u"OverrideConvertOtherNullsToDefault", overrideConvertOtherNullsToDefault);
    options.read(u"ViewTimeDynamicLexifoldPrompt", viewTimeDynamicLexifoldPrompt);
    options.read(u"TrimTrailingSpace", trimTrailingSpace);
    options.read(u"DisplayDBFieldBy", {u"Name", u"Description", u"NameAndDescription"}, displayDBFieldBy);
    options.read(u"LinkMethod", {u"LinkByName", u"LinkByKey", u"LinkByKeyThenName"}, linkMethod);
    groupingOnServer = groupingOnServer && indexSpeed;
    saveSummariesWithReport = saveSummariesWithReport && saveDataWithReport;

    const OptionReader server(u"DatabaseServer");
    server.read(u"ServerType", serverType);
    server.read(u"ServerName", serverName);
    server.read(u"DatabaseName", databaseName);
    server.read(u"UserID", userID);
    server.read(u"DictFile", dictFile);
    server.read(u"DataFile", dataFile);
    server.read(u"ConvertDateTimeOption", convertDateTimeOption);
    server.read(u"NRecordsThreshold", nRecordsThreshold);
    server.read(u"MaxNBrowseValues", maxNBrowseValues);
    constexpr std::int32_t millisecondsInSecond = 1000;
    std::int32_t seconds = browseTimeout / millisecondsInSecond;
    server.read(u"BrowseTimeout", seconds);
    browseTimeout = std::clamp(seconds, 0, INT32_MAX / millisecondsInSecond) * millisecondsInSecond;

    const OptionReader fetch(u"FetchOptions");
    fetch.read(u"IncludeBaseTable", includeBaseTable);
    fetch.read(u"IncludeView", includeView);
    fetch.read(u"IncludeSystemTable", includeSystemTable);
    fetch.read(u"IncludeSynonym", includeSynonym);
    fetch.read(u"IncludeStoredProcedure", includeStoredProcedure);
    fetch.read(u"IncludeAlias", includeAlias);
    fetch.read(u"TableNameLike", tableNameLike);
    fetch.read(u"OwnerNameLike", ownerNameLike);
    fetch.read(u"CountNTablesToReturn", countNTablesToReturn);
    fetch.read(u"NTablesMax", nTablesMax);
    constexpr std::int32_t longestPattern = 128;
    tableNameLike = tableNameLike.left(longestPattern);
    ownerNameLike = ownerNameLike.left(longestPattern);
}

namespace {

struct GroupTable {
    struct Entry {
        std::atomic<const void*>* cache;
        std::shared_ptr<const void> group;
    };

    std::recursive_mutex lock; // Loading one group may use another.
    std::vector<Entry> groups;
    KTString lastExportFolder;
};

} // namespace

static GroupTable& getGroupTable()
{
    static GroupTable table;
    return table;
}

const void* loadOptionGroup(std::atomic<const void*>& cache, std::shared_ptr<const void> (*load)())
{
    GroupTable& table = getGroupTable();
    const std::scoped_lock lock(table.lock);
    if (!cache) {
        table.groups.push_back({&cache, load()});
        cache = table.groups.back().group.get();
    }
    return cache;
}

KTString getLastExportFolder()
{
    GroupTable& table = getGroupTable();
    const std::scoped_lock lock(table.lock);
    return table.lastExportFolder.isEmpty() ? getExportOptionGroup().exportDirectory : table.lastExportFolder;
}

void setLastExportFolder(std::u16string_view filePath)
{
    if (filePath.empty())
        return;
    const plat::PathParts parts = plat::splitPath(filePath);
    GroupTable& table = getGroupTable();
    const std::scoped_lock lock(table.lock);
    table.lastExportFolder = parts.drive + parts.folder;
}

void freeAllOptionGroups()
{
    GroupTable& table = getGroupTable();
    const std::scoped_lock lock(table.lock);
    for (const GroupTable::Entry& entry : table.groups)
        *entry.cache = nullptr;
    table.groups.clear();
}
