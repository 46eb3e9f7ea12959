/*
 * Declares the host's collection of table links and the item it hands out. The collection stores
 * no links of its own: its count comes from the database definition's groups at the time of the
 * call. An item is made from a database and a position, and its getters share private helpers that
 * take a member pointer to choose the source or the destination side.
 */
#pragma once

#include "automation/database/CMDatabaseTable.h"

struct IDatabaseTable;

// The host's TableLink object. It refers to a position, and copies the link that is there when it is first read.
class CMTableLink : public DBComPart<VCOMDualWrapper> {
public:
    CMTableLink(DBDatabaseDefinition&, std::size_t index);

    KTResult<Ref<CMDatabaseTable>> getSourceTable() { return getTable(&Contents::source); }
    KTResult<Ref<CMDatabaseTable>> getDestinationTable() { return getTable(&Contents::destination); }
    KTResult<Ref<CMDatabaseFieldDefinitions>> getSourceFields() { return getFields(&Contents::source); }
    KTResult<Ref<CMDatabaseFieldDefinitions>> getDestinationFields() { return getFields(&Contents::destination); }
    KTResult<VXLinkJoinType> getJoinType() { return TRY(load())->joinType; }
    KTResult<VXLinkLookUpType> getLookupType() { return TRY(load())->lookupType; }
    KTResult<bool> getPartialMatchEnabled();
    KTResult<std::int16_t> getIndexUsed();

private:
    struct Side {
        // With -1 a side that was never filled can't be taken for table 0.
        std::int32_t table = -1;
        std::vector<std::int32_t> columns;
    };
    struct Contents {
        Side source;
        Side destination;
        VXLinkJoinType joinType;
        VXLinkLookUpType lookupType;
    };

    KTResult<const Contents*> load();
    // Called with &Contents::source or &Contents::destination, so both ends of a link share one
    // implementation.
    KTResult<std::size_t> getTableIndex(Side Contents::*);
    KTResult<Ref<CMDatabaseTable>> getTable(Side Contents::*);
    KTResult<Ref<CMDatabaseFieldDefinitions>> getFields(Side Contents::*);

    const std::size_t m_index;
    // Once this is filled, later changes to the definition's links don't show in the object.
    std::optional<Contents> m_contents;
};

// The host's view of a report's links. All field links between two tables form one item.
class CMTableLinks : public DBComPart<VCOMCollection> {
public:
    using DBComPart::DBComPart;
    static Ref<CMTableLinks> create(DBDatabaseDefinition&);

    // Asks the definition each time and keeps no copy, so the number follows links that were added
    // or removed in between.
    std::size_t getCount() const { return getDatabase().groupLinksByTables().size(); }
    KTResult<Ref<CMTableLink>> getItem(std::int32_t position) const;
    KTResult<Ref<CMTableLink>> add(IDatabaseTable* source, IDatabaseTable* destination, const Variant& sourceFields,
        const Variant& destinationFields, VXLinkJoinType, VXLinkLookUpType, bool partialMatch, std::int16_t indexInUse);
    KTCode remove(std::int32_t position);

private:
    KTResult<DBDatabaseTable*> findTable(IDatabaseTable*) const;
    KTResult<std::vector<std::size_t>> readColumns(const DBDatabaseTable&, const Variant& fields) const;
    KTResult<std::size_t> readColumn(const DBDatabaseTable&, const Variant& field, KTCode ifUnknown) const;
};
