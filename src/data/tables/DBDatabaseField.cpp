/*
 * Gives a database column the type, size and names under which a report uses it. The type and the
 * size both come from describeValue, which is asked at each call, so a change of the report's
 * date-time conversion takes effect without an update here. Names are built from the engine's
 * field and, unless the stored form is wanted, follow the user's display setting.
 */
#include "data/tables/DBDatabaseField.h"

#include "data/DBDatabaseDefinition.h"
#include "main/OptionGroups.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

// Settles the exceptions first and leaves the size of the rest to correctValueSize. The type and
// the size must come from the same call rules, since a converted date-time changes both.
RDColumnSource::Expression describeValue(
    const QEField& field, const QEConnectionInfo& connection, const DBDatabaseDefinition& definition)
{
    RDValueType type = engineTypeToValueType(field.getType());
    // Whatever size a column of SQLite declares, it holds any whole number and any text.
    const bool hasLimits = !connection.getDriverName().equalsNoCase(db::sqliteDriver);
    // Becomes a number so that large whole numbers fit, and then takes its size from the last line
    // like any other number.
    if (!hasLimits && isIntegerType(type))
        type = RDValueType::number;
    if (!hasLimits && type == RDValueType::string)
        return {type, mostTextBytes};
    // A type that the report has no equivalent for is read as text of the greatest size.
    if (type == RDValueType::none || type == RDValueType::sameAsInput)
        return {RDValueType::string, mostTextBytes};
    if (type == RDValueType::dateTime) {
        if (definition.getDateTimeConversion() == vxConvertDateTimeToString)
            return {RDValueType::string, momentTextSize};
        if (definition.getDateTimeConversion() == vxConvertDateTimeToDate)
            type = RDValueType::date;
    }
    // The length is capped before the size is worked out from it.
    return {type, correctValueSize(type, std::min(field.getLength(), mostTextBytes))};
}

static KTString withDescription(const KTString& name, const KTString& description)
{
    // "Amount" with the description "Net" becomes "Amount [Net]"; without one there are no empty
    // brackets.
    return description.isEmpty() ? name : name + u" [" + description + u"]";
}

KTString chooseDisplayName(const KTString& name, const KTString& description)
{
    using FieldDisplay = DatabaseOptionGroup::FieldDisplay;
    auto display = getDatabaseOptionGroup().displayDBFieldBy;
    if (display == FieldDisplay::nameAndDescription)
        return withDescription(name, description);
    // A column without a description falls back to its name, so this isn't empty unless the name
    // is.
    return display == FieldDisplay::description && !description.isEmpty() ? description : name;
}

const DBDatabaseField* DBDatabaseField::of(const RDDatabaseFieldDefinition& field)
{
    return castTo<DBDatabaseField>(field.getColumn());
}

KTString DBDatabaseField::getDisplayName() const { return getQualifiedName({.withTable = true}); }

KTString DBDatabaseField::getQualifiedName(RDColumnNameForm form) const
{
    const KTString name = form.withTable ? getFormulaName() : getName();
    const KTString& description = m_field->getDescription();
    // The stored form ignores the display setting, so it stays the same when a user changes that.
    return form.asStored ? withDescription(name, description) : chooseDisplayName(name, description);
}

RDValueType DBDatabaseField::getValueType() const
{
    return describeValue(*m_field, getEngineTable().getConnection(), *m_owner).valueType;
}

std::uint32_t DBDatabaseField::getValueSize() const
{
    return describeValue(*m_field, getEngineTable().getConnection(), *m_owner).valueSize;
}

// A table with long values is read row by row anyway.
bool DBDatabaseField::isConstant() const
{
    // Looks at all fields of the table, not just this one: a single field that can't be compared
    // makes none of its columns constant.
    return m_field->isConstant() && std::ranges::all_of(getEngineTable().getFields(), &QEField::isComparable);
}
