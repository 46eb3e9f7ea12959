#pragma once

#include "automation/base/VCOMBases.h"
#include "data/DBDatabaseDefinition.h"
#include "data/connections/DBLogOn.h"
#include "reportdef/report/RDChange.h"

// What the objects of this folder share.

RDReportDocument& getDocumentOf(const DBDatabaseDefinition&);

// The base of an object that belongs to a report's database.
template <typename Base>
class DBComPart : public VCOMPartOf<DBDatabaseDefinition, Base> {
public:
    explicit DBComPart(DBDatabaseDefinition& database)
        : VCOMPartOf<DBDatabaseDefinition, Base>(getDocumentOf(database), database)
    {
    }

protected:
    DBDatabaseDefinition& getDatabase() const { return this->getOwner(); }
};

// Refuses a null string, which differs from an empty one.
KTCode requireTexts(std::initializer_list<std::u16string_view>);
// These read optional arguments, and refuse other types with typeMismatch.
KTResult<KTString> readOptionalText(const Variant&);
KTResult<std::int32_t> readOptionalInteger(const Variant&, std::int32_t fallback);
KTResult<DBServerLogon> readLogon(const Variant& driver, const Variant& server, const Variant& serverType,
    const Variant& database, const Variant& user, const Variant& password);

// Notifies the host and marks the report modified.
void reportChanged(DBDatabaseDefinition&, RDChange::Code);
// The same after tables were moved, which also makes the saved data worthless.
void announceNewLocation(DBDatabaseDefinition&);

KTResult<bool> isParameterPromptingEnabled(DBDatabaseDefinition&); // asks the Report object

inline constexpr std::int32_t dataObjectTag = 3;
KTCode setDatabaseDataSource(DBDatabaseDefinition&, std::size_t tableIndex, std::int32_t dataTag, const Variant& data);
