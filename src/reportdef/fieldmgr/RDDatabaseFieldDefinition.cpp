/*
 * Ties a field to a column and keeps copies of the column's name, table, type and size, so that
 * the field can still answer when it has no column. Setting a column goes through
 * recomputeValueType, which refreshes the copies and tells the manager of a changed name. Loading
 * takes the column from the manager's column source instead and refreshes only the table name and
 * the constant flag. Changes between used and unused are passed on to the manager.
 */
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"
#include "reportdef/report/RDRecordFields.h"

RDDatabaseFieldDefinition::RDDatabaseFieldDefinition(RDFieldManager* manager, RDColumnPtr column)
    : RDFieldDefinition(manager)
{
    if (column)
        setColumn(std::move(column));
}

// --- Column

void RDDatabaseFieldDefinition::setColumn(RDColumnPtr column)
{
    m_column = std::move(column);
    recomputeValueType();
}

void RDDatabaseFieldDefinition::recomputeValueType()
{
    if (!m_column)
        return;
    // The old name must be put together before the copies are overwritten. In a new field both
    // parts are empty, which gives ".", so the first column that it gets isn't reported as a
    // renaming. A change from "Orders.Id" to "Invoices.Id" is, although the column name stays the
    // same.
    const KTString formerName = m_tableName + u"." + getName();
    m_tableName = m_column->getTableName();
    m_isConstant = m_column->isConstant();
    storeName(m_column->getName());
    if (getFieldManager() && formerName != u"." && formerName != m_tableName + u"." + getName())
        getFieldManager()->nameChanged(*this);
    RDValueType type = m_column->getValueType();
    if (type == RDValueType::sameAsInput) // the driver doesn't report it
        type = RDValueType::string;
    storeValueType(type, correctValueSize(type, m_column->getValueSize()));
}

// Changes only the copy. While there is a column, getFormulaName asks that one, and the next
// recomputeValueType replaces the copy by the column's table name.
void RDDatabaseFieldDefinition::setTableName(const KTString& name)
{
    m_tableName = name;
    forgetFormulaName();
    if (getFieldManager())
        getFieldManager()->nameChanged(*this);
}

KTString RDDatabaseFieldDefinition::getFormulaName() const
{
    return m_column ? m_column->getFormulaName() : m_tableName + u"." + getName();
}

KTString RDDatabaseFieldDefinition::getDisplayName() const { return m_column ? m_column->getDisplayName() : getName(); }

KTString RDDatabaseFieldDefinition::getDefaultHeading() const { return getQualifiedDisplayName({}); }

KTString RDDatabaseFieldDefinition::getQualifiedDisplayName(RDColumnNameForm form) const
{
    return m_column ? m_column->getQualifiedName(form) : getName();
}

// The base class calls this only when the count goes from 0 to 1 or back to 0, and not for a field
// that is being removed.
void RDDatabaseFieldDefinition::onUse(bool isUsed)
{
    if (getFieldManager())
        getFieldManager()->databaseFieldUseChanged(*this, isUsed);
}

// --- Storage

static RDColumnSource* getColumnSource(const RDFieldDefinition& field)
{
    return field.getFieldManager() ? field.getFieldManager()->getColumnSource() : nullptr;
}

KTCode RDDatabaseFieldDefinition::storeColumn(KTRecordArchive& archive) const
{
    RDColumnSource* source = getColumnSource(*this);
    if (!source || !m_column)
        return KTRStoreError(codes::notSupported);
    return archive.store(TRY(source->getColumnIndex(*m_column)));
}

// Name, type and size stay those of the file until somebody asks the column again.
KTCode RDDatabaseFieldDefinition::loadColumn(KTRecordArchive& archive)
{
    RDColumnSource* source = getColumnSource(*this);
    if (!source)
        return KTRStoreError(codes::notSupported);
    // A source that doesn't refer by index reads the column from the archive in its own way. It is
    // given the type and size of the field, which the inner record has loaded just before.
    if (source->refersByIndex()) {
        std::uint32_t index = 0;
        TRY(archive.load(index));
        m_column = TRY(source->getColumn(index));
    } else {
        m_column = TRY(source->loadColumn(archive, getValueType(), getValueSize()));
    }
    m_tableName = m_column->getTableName();
    m_isConstant = m_column->isConstant();
    return success;
}

KTCode RDDatabaseFieldDefinition::finishLoading()
{
    // Nothing in this class takes this use away again. It counts in getUseCount, so with one
    // further use isSingleUseField is already false.
    if (m_keepsOwnUse)
        addUse();
    return success;
}

static KTRecordLayout kindLayout()
{
    static constexpr KTRecordField fields[] = {baseRecord<RDDatabaseFieldDefinition, RDFieldDefinition>("field")};
    return {.type = RecordType::databaseFieldKind, .level = 2, .fields = fields};
}

KTRecordLayout RDDatabaseFieldDefinition::layout()
{
    using Field = RDDatabaseFieldDefinition;
    // The order is that of the file. The inner record has to come before the place, because
    // loadColumn needs the type and size in it.
    static constexpr KTRecordField fields[] = {
        innerRecord<&kindLayout>("column"),
        byHand<&Field::storeColumn, &Field::loadColumn>("place"),
        stored<&Field::m_keepsOwnUse>("keepsOwnUse"),
        reserved<std::int16_t {0}>(),
        stored<&Field::m_extraFlag>("extraFlag"),
    };
    return {.type = RecordType::databaseField, .level = 4, .fields = fields};
}

// This record can only be written: the load function behind pageValues returns notSupported.
std::optional<KTRecordLayout> RDDatabaseFieldDefinition::getPageLayout() const
{
    using Field = RDDatabaseFieldDefinition;
    static constexpr KTRecordField fields[] = {
        pageValues(),
        written<&Field::getTableName>("table"),
        flagBits<Field, &Field::isUsed, &Field::isConstant>("flags"),
    };
    return KTRecordLayout {.type = PageRecordType::databaseField, .version = 0x0550, .level = 2, .fields = fields};
}
