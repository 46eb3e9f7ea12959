/*
 * Keeps an SQL expression's text together with the type and database fields that the column source
 * reports for it. A new text or a changed column makes the result invalid, and check() renews it
 * through findFieldsAndType(). The fields are held only while the expression is itself in use, so
 * onUse() fetches them when use begins and lets them go when it ends.
 */
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/report/RDColumnSource.h"

RDSQLExpressionFieldDefinition::RDSQLExpressionFieldDefinition(RDFieldManager* manager, const KTString& name)
    : RDFieldDefinition(manager)
{
    storeName(name);
}

KTString RDSQLExpressionFieldDefinition::getDisplayName() const { return u"%" + getName(); }

void RDSQLExpressionFieldDefinition::setText(const KTString& text)
{
    if (text == m_text)
        return;
    // The flags fall before changed() runs, so a dependent that reacts at once sees the new text
    // as unchecked. The fields of the old text stay until the next check.
    const KTString oldText = std::exchange(m_text, KTString(text));
    m_isValidated = false;
    m_hasType = false;
    changed(TextChanged {oldText});
}

// --- Checking

KTCode RDSQLExpressionFieldDefinition::check()
{
    if (!getFieldManager() || getFieldManager()->isCheckDeferred())
        return success;
    m_isValidated = false;
    const KTCode code = findFieldsAndType();
    if (code.failed())
        return KTRStoreError(codes::sqlExpressionInvalid, code, getName());
    // An unused expression holds no fields, so it stays unvalidated even after success. Otherwise
    // onUse() would skip the check that fetches them.
    m_isValidated = isUsed();
    return success;
}

KTCode RDSQLExpressionFieldDefinition::findFieldsAndType()
{
    RDColumnSource* source = getFieldManager()->getColumnSource();
    if (!source)
        return KTRStoreError(codes::notSupported);
    const RDColumnSource::Expression expression = TRY(source->checkSQLExpression(m_text));
    std::vector<RDDatabaseFieldDefinition*> fields;
    for (const RDColumnPtr& column : expression.columns) {
        auto* field = TRY(getFieldManager()->getOrCreateDatabaseField(column->getTableName(), column->getName()));
        if (std::ranges::find(fields, field) == fields.end())
            fields.push_back(field);
    }
    if (isUsed()) {
        std::vector<RDFieldUse<RDDatabaseFieldDefinition>> uses;
        uses.reserve(fields.size());
        for (RDDatabaseFieldDefinition* field : fields)
            uses.emplace_back(*this, field);
        // The new uses exist before the old ones are destroyed at the end of this block, so a
        // field in both lists is not without a use in between.
        m_fields.swap(uses);
    }
    m_hasType = true;
    setValueType(expression.valueType, expression.valueSize);
    return success;
}

void RDSQLExpressionFieldDefinition::clearReferences()
{
    m_isValidated = false;
    // m_fields is already empty when the old uses are destroyed. The type stays known, as
    // m_hasType is untouched.
    auto released = std::exchange(m_fields, {});
}

// A damaged file may refer to what is no column.
KTCode RDSQLExpressionFieldDefinition::finishLoading()
{
    if (std::erase_if(m_fields, [](const auto& field) { return !field; }) > 0)
        m_isValidated = false;
    return success;
}

void RDSQLExpressionFieldDefinition::onUse(bool isUsed)
{
    if (!isUsed)
        clearReferences();
    else if (!m_isValidated)
        (void)check(); // an error stays with the expression
}

void RDSQLExpressionFieldDefinition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    RDFieldDefinition::dependeeChanged(sender, change);
    auto found = std::ranges::find_if(m_fields, [&](auto& field) { return field.getField() == &sender; });
    if (found == m_fields.end())
        return;
    if (change.code == KTChange::goingAway) {
        m_isValidated = false;
        // Moved out first, so that the use is destroyed after the list has lost its entry.
        auto released = std::move(*found);
        m_fields.erase(found);
    } else if (getFieldManager()->isCheckDeferred()) {
        // check() would do nothing now, so the expression is only marked as unchecked and its
        // dependents are told.
        m_isValidated = false;
        changed(KTChange::invalidated);
    } else {
        (void)check();
    }
}

// --- Storage

KTRecordLayout RDSQLExpressionFieldDefinition::layout()
{
    using Expression = RDSQLExpressionFieldDefinition;
    // m_hasType isn't stored, so an expression saved as unvalidated counts as a text after loading
    // until it is checked.
    static constexpr KTRecordField fields[] = {
        baseRecord<Expression, RDFieldDefinition>("field"),
        stored<&Expression::m_text>("text"),
        stored<&Expression::m_isValidated>("isValidated"),
        fieldReferences<&Expression::m_fields>("fields"),
    };
    return {.type = RecordType::sqlExpressionField, .level = 4, .fields = fields};
}
