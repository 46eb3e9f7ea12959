#pragma once

#include "automation/database/DBComHelpers.h"

class CMDatabaseTable;

// The host's view of a report's tables.
class CMDatabaseTables : public DBComPart<VCOMCollection> {
public:
    using DBComPart::DBComPart;
    static Ref<CMDatabaseTables> create(DBDatabaseDefinition&);

    std::size_t getCount() const { return getDatabase().getNTables(); }
    KTResult<Ref<CMDatabaseTable>> getItem(std::int32_t position) const;

    KTCode add(std::u16string_view location, const Variant& subLocation, const Variant& connectInfo,
        const Variant& tableType, const Variant& driver, const Variant& server, const Variant& serverType,
        const Variant& database, const Variant& user, const Variant& password);
    KTCode addStoredProcedure(std::u16string_view location, const Variant& subLocation, const Variant& connectInfo,
        const Variant& tableType, const Variant& driver, const Variant& server, const Variant& serverType,
        const Variant& database, const Variant& user, const Variant& password, const Variant& parameters);
    KTCode remove(std::int32_t position);

private:
    // With an empty list, and nobody there to ask, a procedure runs without values.
    KTCode addTable(
        const KTString& driver, const DBTableRequest&, std::optional<std::span<const DBParameterInfo>> = {});
};
