#include "query/QESelection.h"

QESelection::QESelection(QERef<QEField> field, QEComparison comparison, plat::Variant value)
    : m_kind(Kind::condition)
    , m_field(std::move(field))
    , m_comparison(comparison)
    , m_value(std::move(value))
{
}

void QESelection::leaveOut()
{
    m_isTaken = false;
    for (const auto& child : m_children)
        child->leaveOut();
}
