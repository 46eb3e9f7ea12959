#include "query/QEFieldSet.h"

#include "platform/com/SafeArray.h"
#include "query/QEQuery.h"
#include "query/QETable.h"

bool QEIsSameField(const QEField& a, const QEField& b)
{
    if (&a == &b)
        return true;
    if (&typeid(a) != &typeid(b) || !a.getName().equalsNoCase(b.getName()))
        return false;
    if (const auto* column = QEFieldAs<QETableField>(&a))
        return column->getTable().getName().equalsNoCase(static_cast<const QETableField&>(b).getTable().getName());
    if (const auto* summary = QEFieldAs<QESummary>(&a)) {
        const auto& other = static_cast<const QESummary&>(b);
        return summary->getAggregate() == other.getAggregate()
            && QEIsSameField(summary->getSummarized(), other.getSummarized());
    }
    const auto* expression = QEFieldAs<QESQLExpression>(&a);
    return expression && expression->getText() == static_cast<const QESQLExpression&>(b).getText();
}

void QEFieldSet::add(QEField* field)
{
    if (const auto* summary = QEFieldAs<QESummary>(field))
        return add(&summary->getSummarized());
    if (!QEFieldAs<QETableField>(field) && !QEFieldAs<QESQLExpression>(field))
        return;
    if (std::ranges::none_of(m_fields, [field](const auto& other) { return QEIsSameField(*other, *field); }))
        m_fields.emplace_back(field);
}

void QEFieldSet::add(const plat::Variant& value)
{
    add(QEObjectIn<QEField>(value));
    const plat::SafeArray* array = value.getArray();
    if (const auto* values = array ? array->getIf<plat::Variant>() : nullptr) {
        for (const plat::Variant& each : *values)
            add(each);
    } else if (const auto* range = QEObjectIn<QERange>(value)) {
        add(range->getLow());
        add(range->getHigh());
    }
}

void QEFieldSet::add(const QESelection* selection)
{
    if (!selection)
        return;
    add(selection->getField());
    add(selection->getValue());
    for (const auto& child : selection->getChildren())
        add(child.get());
}

void QEFieldSet::add(const QEQuery& query)
{
    for (const auto& field : query.getResultFields())
        add(field.get());
    for (const auto& field : query.getGroupFields())
        add(field.get());
    for (const QESort& sort : query.getSorts())
        add(sort.field.get());
    add(query.getSelection());
}
