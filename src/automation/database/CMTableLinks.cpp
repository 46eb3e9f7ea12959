#include "automation/database/CMTableLinks.h"

#include "automation/base/VCOMValues.h"
#include "interfaces/ITableLinkFront.h"
#include "interfaces/ITableLinksFront.h"
#include "ktlib/automation/KTVariant.h"
#include "ktlib/base/KTScope.h"
#include "messages/host.h"
#include "platform/com/SafeArray.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"

static constexpr KTCode notFound = toCode(plat::DISP_E_PARAMNOTFOUND);

// The first row is the default.
static constexpr struct Lookup {
    VXLinkLookUpType type;
    QEJoin join;
} lookups[] = {
    {vxLTLookupProduct, QEJoin::lookupProduct},
    {vxLTLookupParallel, QEJoin::lookupParallel},
    {vxLTLookupSeries, QEJoin::lookupSeries},
};

template <typename Key>
static const Lookup& findLookup(Key Lookup::*member, Key key)
{
    const Lookup* found = std::ranges::find(lookups, key, member);
    return found == std::end(lookups) ? lookups[0] : *found;
}

// --- One link

CMTableLink::CMTableLink(DBDatabaseDefinition& database, std::size_t index)
    : DBComPart(database)
    , m_index(index)
{
}

KTResult<const CMTableLink::Contents*> CMTableLink::load()
{
    if (m_contents)
        return &*m_contents;
    const std::vector<DBLinkGroup> groups = getDatabase().groupLinksByTables();
    if (m_index >= groups.size())
        return KTRStoreError(codes::linkError);

    const DBLinkGroup& group = groups[m_index];
    const DBDatabaseTable source = group.getSourceTable(), destination = group.getDestinationTable();
    Contents contents {.source = {getDatabase().findTableIndex(source)},
        .destination = {getDatabase().findTableIndex(destination)},
        .joinType = group.getJoinType(),
        .lookupType = findLookup(&Lookup::join, group.getLinks().front().getJoin().kind).type};
    for (const DBTableLink& link : group.getLinks()) {
        const bool isForward = link.getSourceTable().isSameTable(source);
        const DBDatabaseField from = link.getSourceField(), to = link.getDestinationField();
        contents.source.columns.push_back(source.getFieldIndex(isForward ? from : to));
        contents.destination.columns.push_back(destination.getFieldIndex(isForward ? to : from));
    }
    return &m_contents.emplace(std::move(contents));
}

KTResult<std::size_t> CMTableLink::getTableIndex(Side Contents::*side)
{
    return indexOfPosition((TRY(load())->*side).table + 1, getDatabase().getNTables());
}

KTResult<Ref<CMDatabaseTable>> CMTableLink::getTable(Side Contents::*side)
{
    return CMDatabaseTable::create(getDatabase(), TRY(getTableIndex(side)));
}

KTResult<Ref<CMDatabaseFieldDefinitions>> CMTableLink::getFields(Side Contents::*side)
{
    const std::size_t table = TRY(getTableIndex(side));
    return CMDatabaseFieldDefinitions::create(getDatabase(), table, ((*m_contents).*side).columns);
}

KTResult<bool> CMTableLink::getPartialMatchEnabled()
{
    TRY(load());
    return false;
}

KTResult<std::int16_t> CMTableLink::getIndexUsed()
{
    constexpr std::int16_t noIndex = -1;
    TRY(load());
    return noIndex;
}

// --- The list

Ref<CMTableLinks> CMTableLinks::create(DBDatabaseDefinition& database)
{
    return makeAutomationObject<CMTableLinks, ITableLinksFront>(database);
}

KTResult<Ref<CMTableLink>> CMTableLinks::getItem(std::int32_t position) const
{
    const std::size_t index = TRY(indexOfPosition(position, getCount()));
    return makeAutomationObject<CMTableLink, ITableLinkFront>(getDatabase(), index);
}

// Only the name counts, so the object may belong to another report.
KTResult<DBDatabaseTable*> CMTableLinks::findTable(IDatabaseTable* object) const
{
    if (!object)
        return refusals::invalidArgument;
    Bstr name;
    TRY(toCode(object->get_Name(name)));
    DBDatabaseTable* table = getDatabase().findTable(name.view());
    if (!table)
        return notFound;
    return table;
}

// A field stands for the column of that name in the given table, whichever table it belongs to.
KTResult<std::size_t> CMTableLinks::readColumn(
    const DBDatabaseTable& table, const Variant& given, KTCode ifUnknown) const
{
    if (isIntegerVariant(given)) {
        if (variantToLong(given) < 1)
            return refusals::invalidArgument;
        return static_cast<std::size_t>(variantToLong(given) - 1);
    }
    if (!isDispatchVariant(given) && !isUnknownVariant(given) && variantToString(given).isEmpty())
        return refusals::invalidArgument;

    const KTResult<VCOMFieldArgument> found = fieldDefinitionFromVariant(getReportDocument(), given);
    if (found.failed())
        return ifUnknown;
    const auto* field = castTo<RDDatabaseFieldDefinition>(found->get());
    if (!field)
        return refusals::invalidArgument;
    const DBDatabaseField* own = DBDatabaseField::of(*field);
    const std::optional<DBDatabaseField> column = own ? table.findField(own->getName()) : std::nullopt;
    if (!column)
        return ifUnknown;
    return static_cast<std::size_t>(table.getFieldIndex(*column));
}

KTResult<std::vector<std::size_t>> CMTableLinks::readColumns(const DBDatabaseTable& table, const Variant& fields) const
{
    const plat::SafeArray* array = fields.getArray();
    if (!array)
        return std::vector {TRY(readColumn(table, fields.dereferenced(), refusals::invalidArgument))};

    std::vector<std::size_t> columns;
    const plat::SafeArray::Dimension dimension = array->getDimensions().front();
    for (std::int32_t index = dimension.lower; index <= dimension.upper(); ++index) {
        Variant element;
        TRY(toCode(array->getElement({index}, element)));
        columns.push_back(TRY(readColumn(table, element.dereferenced(), notFound)));
    }
    return columns;
}

KTResult<Ref<CMTableLink>> CMTableLinks::add(IDatabaseTable* sourceObject, IDatabaseTable* destinationObject,
    const Variant& sourceFields, const Variant& destinationFields, VXLinkJoinType joinType, VXLinkLookUpType lookupType,
    bool, std::int16_t)
{
    const DBDatabaseTable& source = *TRY(findTable(sourceObject));
    const DBDatabaseTable& destination = *TRY(findTable(destinationObject));
    const std::vector<std::size_t> sourceColumns = TRY(readColumns(source, sourceFields));
    const std::vector<std::size_t> destinationColumns = TRY(readColumns(destination, destinationFields));
    const DBJoin join = joinType == vxJTAdvance ? DBJoin {.kind = findLookup(&Lookup::type, lookupType).join}
                                                : linkJoinTypeToEngine(joinType);

    const std::size_t count = std::min(sourceColumns.size(), destinationColumns.size());
    if (count == 0)
        return refusals::invalidArgument;

    DBDatabaseDefinition& database = getDatabase();
    TRY(database.refuseIfFromIsEdited());
    std::vector<DBTableLink> before(database.getLinks().begin(), database.getLinks().end());
    KTAtEnd undo([&] { database.setLinks(std::move(before)); });
    database.removeLinksBetween(source, destination);
    for (std::size_t i = 0; i < count; ++i) {
        const auto from = source.getFieldAt(sourceColumns[i]), to = destination.getFieldAt(destinationColumns[i]);
        if (!from || !to || source.isSameTable(destination))
            return KTRStoreError(codes::linkNotCreated);
        if (const KTCode code = database.addLink(*from, *to, join); code.failed())
            return KTRStoreError(codes::linkNotCreated, code);
    }
    undo.dismiss();
    reportChanged(database, RDChange::tables);
    return getItem(static_cast<std::int32_t>(getCount()));
}

KTCode CMTableLinks::remove(std::int32_t position)
{
    const std::vector<DBLinkGroup> groups = getDatabase().groupLinksByTables();
    const DBLinkGroup& group = groups[TRY(indexOfPosition(position, groups.size()))];
    TRY(getDatabase().refuseIfFromIsEdited());
    getDatabase().removeLinksBetween(group.getSourceTable(), group.getDestinationTable());
    // A second call would delete other links, so a lack of memory is no failure any more.
    KTDoIfPossible([&] { reportChanged(getDatabase(), RDChange::tables); });
    return success;
}
