#include "query/QETableLink.h"

QETableLink::QETableLink(
    QERef<QETableField> from, QERef<QETableField> to, QELinkOperator linkOperator, QEJoin join, std::uint32_t flags)
    : m_from(std::move(from))
    , m_to(std::move(to))
    , m_operator(linkOperator)
    , m_join(join)
    , m_flags(flags)
{
}
