/*
 * Turns a place in the report into a key that can be compared, hashed, stored and found again.
 * Creating a key walks the groups around the object and writes each group's current value as text,
 * or takes the member names from the OLAP grid that the object shows. For storage, the pointers to
 * the object and its data source become a location and an index, which loading resolves against
 * the report and the sources of the archive's document. Both directions therefore need the same
 * order of data sources.
 */
#include "print/analysis/DSObjectInstanceKey.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTNumber.h"
#include "messages/ktlib.h"
#include "print/analysis/DSAnalysisRecordType.h"
#include "print/datasource/DSDataSourceBase.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/olap/DSOlapPlace.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"
#include "reportdef/report/RDObjectPath.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"
#include "values/PFFormattedValue.h"

#include <charconv>

// --- Values as texts

static std::string dateToKeyText(KTDate date)
{
    std::int32_t year = 0, month = 0, day = 0;
    DateToYearMonthDay(date, year, month, day);
    return "y = " + std::to_string(year) + " m = " + std::to_string(month) + " d = " + std::to_string(day);
}

static std::string timeToKeyText(std::int32_t seconds)
{
    // Seconds appear only if there are any: 3723 gives "h = 1 m = 2 s = 3", but 3720 gives "h = 1
    // m = 2".
    const std::string text = "h = " + std::to_string(seconds / 3600) + " m = " + std::to_string(seconds / 60 % 60);
    return seconds % 60 == 0 ? text : text + " s = " + std::to_string(seconds % 60);
}

// It has two decimals, and more if the number has them.
static std::string numberToKeyText(double hundredths)
{
    // The longest fixed text of a double has 309 digits before the point, so with sign, point and
    // two decimals it fits. 1250 hundredths give "12.50", while 1234.5 give "12.345" from the
    // shortest exact form. Unlike printf, to_chars ignores the locale.
    char digits[400];
    const double number = HundredthsToNumber(hundredths);
    const auto end = hundredths == std::trunc(hundredths)
        ? std::to_chars(digits, std::end(digits), number, std::chars_format::fixed, 2)
        : std::to_chars(digits, std::end(digits), number);
    return {digits, end.ptr};
}

static KTString toKeyText(RDValueType type, const void* value)
{
    constexpr std::u16string_view nullText = u"NULL", escape = u"\\";
    if (!value)
        return nullText;
    if (type == RDValueType::string) {
        const KTString text = textOfValue(value);
        // The escape keeps a real text "NULL" apart from a null value: it becomes "\NULL". Texts
        // that begin with a backslash get another one, so "\NULL" becomes "\\NULL" and no two
        // texts share a result.
        return text.view() == nullText || text.view().starts_with(escape) ? KTString(escape) + text : text;
    }
    switch (type) {
    case RDValueType::number:
    case RDValueType::currency:
        return KTString::fromUtf8(numberToKeyText(valueToDouble(type, value)));
    case RDValueType::boolean:
        return readValue<std::int16_t>(value) ? u"TRUE" : u"FALSE";
    case RDValueType::date:
        return KTString::fromUtf8(dateToKeyText(readValue<KTDate>(value)));
    case RDValueType::time:
        return KTString::fromUtf8(timeToKeyText(readValue<std::int32_t>(value)));
    case RDValueType::dateTime: {
        const auto [date, time] = readValue<std::array<std::int32_t, 2>>(value);
        return KTString::fromUtf8(dateToKeyText(date) + timeToKeyText(time));
    }
    default:
        if (!isNumericType(type))
            return u"unknown type"; // memos and pictures form no groups
        // The value arrives in hundredths, so 700 becomes "7", without decimals.
        return KTString::fromUtf8(std::to_string(std::llround(valueToDouble(type, value) / 100)));
    }
}

// --- Keys

static KTCode addGroupToKey(DSObjectInstanceKey& key, const RDGroupOptions& group, DSDataContext& context)
{
    constexpr std::uint32_t ownValueCode = RDGroupOptions::groupOfOwnValue * 100;
    RDFieldDefinition* order = group.hasSyntheticGroups() ? group.getSpecifiedOrderFormula() : nullptr;
    if (!order) {
        // A group without a specified order formula is identified by its value alone, and this
        // fixed code fills its position in the path.
        key.groupPath.push_back(ownValueCode);
    } else if (const void* code = TRY(context.getValueBytes(*order))) {
        // A null result of the formula adds no code, so groupPath can be shorter than memberNames.
        key.groupPath.push_back(static_cast<std::uint32_t>(std::llround(valueToDouble(order->getValueType(), code))));
    }
    RDFieldDefinition* field = group.getConditionField();
    // A name is added even without a condition field. It is then empty, which differs from the
    // "NULL" of a field whose value is null.
    key.memberNames.push_back(
        field ? toKeyText(field->getValueType(), TRY(context.getValueBytes(*field))) : KTString());
    return success;
}

KTResult<DSObjectInstanceKey> DSObjectInstanceKey::create(DSDataContext& context, RDAnalysisObject& object)
{
    const RDValueGridDefinitionBase* values = object.getValueGridDefinition();
    const RDReportDefinition* report = object.getReport();
    if (!values || !report || !context.getDataSource())
        return KTRStoreError(codes::notSupported);

    DSObjectInstanceKey key {.reportObject = &object, .dataSource = context.getDataSource()};
    // An object on an OLAP grid is placed by the grid's member names alone. Its groupPath stays
    // empty, and it keeps the context's own data source.
    if (const auto* olap = castTo<RDOlapValueGridDefinition>(values)) {
        if (const auto* grid = olap->getGridObject())
            key.memberNames = TRY(DSOlapPlace::find(*grid, context)).getMemberNames();
        return key;
    }
    // At group level 0 nothing is added, so the object has a single key for each data source.
    for (std::size_t index = 0; index < values->getGroupLevel(); ++index) {
        if (const RDGroupOptions* group = report->getGroupOptions(index))
            TRY(addGroupToKey(key, *group, context));
    }
    if (key.dataSource->isDrillDown() && DSGridKey {.reportObject = &object}.isComputableWhileReadingRecords()) {
        // Drill-downs can be nested, so this climbs until it reaches a source that is not a
        // drill-down or has no parent. The instance made for the outer source is then found again
        // from the inner one.
        while (key.dataSource->isDrillDown() && key.dataSource->getParent())
            key.dataSource = key.dataSource->getParent();
    }
    return key;
}

std::size_t DSObjectInstanceKey::Hash::operator()(const DSObjectInstanceKey& key) const
{
    // The group path and the data source are left out, which is allowed because equal keys still
    // get equal hashes. Keys that differ only there collide, and operator== separates them.
    std::size_t hash = std::hash<const void*>()(key.reportObject);
    for (const KTString& name : key.memberNames)
        hash = hash * 31 + std::hash<KTString>()(name);
    return hash;
}

// --- Storage

KTRecordLayout DSStoredInstanceKey::layout()
{
    constexpr auto notNested = reserved<RDObjectPath::none>(); // only grids hold other objects, but never charts
    static constexpr KTRecordField fields[] = {
        stored<&DSStoredInstanceKey::section>("section"),
        stored<&DSStoredInstanceKey::object>("object"),
        stored<&DSStoredInstanceKey::groupPath>("groupPath"),
        stored<&DSStoredInstanceKey::memberNames>("memberNames"),
        stored<&DSStoredInstanceKey::dataSource>("dataSource"),
        notNested,
        notNested,
        notNested,
        notNested,
    };
    return {DSAnalysisRecordType::instanceKey, analysisRecordVersion, 4, fields};
}

static std::vector<DSDataSourceBase*> getStoredSourcesOf(const KTRecordArchive& archive)
{
    return DataSourceManager::of(RDReportDocument::of(*archive.getDocument())).getDataSourcesInStoredOrder();
}

KTCode DSObjectInstanceKey::store(KTRecordArchive& archive) const
{
    RDReportDefinition* report = RDReportDefinition::of(archive);
    // A location has a meaning only within its own report, so an object of another report can't be
    // stored.
    if (!report || !reportObject || reportObject->getReport() != report)
        return KTRStoreError(codes::notSupported);
    const RDObjectPath path = getObjectLocation(*report, *reportObject);
    DSStoredInstanceKey record {path.section, path.object, groupPath, memberNames};
    const std::vector<DSDataSourceBase*> sources = getStoredSourcesOf(archive);
    // A source that is not in the list leaves the index at -1, and the key is stored all the same.
    if (const auto found = std::ranges::find(sources, dataSource); found != sources.end())
        record.dataSource = static_cast<std::int16_t>(found - sources.begin());
    return storeRecord(archive, record);
}

KTResult<DSObjectInstanceKey> DSObjectInstanceKey::loadNew(KTRecordArchive& archive)
{
    DSStoredInstanceKey record;
    TRY(loadRecord(archive, record));
    RDReportDefinition* report = RDReportDefinition::of(archive);
    const RDObjectPath path {.section = record.section, .object = record.object};
    auto* object = report ? castTo<RDAnalysisObject>(getObjectAtLocation(*report, path)) : nullptr;
    if (!object || !object->getDefinition())
        return KTRStoreError(codes::notSupported);
    const std::vector<DSDataSourceBase*> sources = getStoredSourcesOf(archive);
    // An index of -1 turns into a huge unsigned number, fails the range check below and yields a
    // null data source. The key itself still loads.
    const auto index = static_cast<std::size_t>(record.dataSource);
    return DSObjectInstanceKey {object, std::move(record.groupPath), std::move(record.memberNames),
        index < sources.size() ? sources[index] : nullptr};
}
