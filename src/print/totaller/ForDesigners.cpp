// What waits for a designer of reports: nothing else calls these functions.

#include "ktlib/base/KTError.h"
#include "messages/totals.h"
#include "print/totaller/DSSpilledTotaller.h"
#include "print/totaller/DSTotaller.h"

bool DSGroupNodeRef::isMarkedByOrderFormula() const
{
    return (getSpillLevel().getNodes()[m_index].flags & DSSpillLevel::markedByOrderFormula) != 0;
}

KTResult<std::optional<DSGroupNodeRef>> DSGroupNodeRef::getChildForRecord(std::uint32_t recordNumber) const
{
    if (recordNumber < getFirstRecordNumber() || recordNumber >= getEndRecord())
        return KTRStoreError(codes::findingGroup, KTRStoreError(codes::recordOutsideGroups));
    return hasChildren() ? std::optional(findGroup(m_level + 1, recordNumber)) : std::nullopt;
}

std::optional<DSGroupNodeRef> DSGroupNodeRef::keepIfSibling(std::optional<DSGroupNodeRef> other) const
{
    return other && other->getParent() == getParent() ? other : std::nullopt;
}

std::optional<DSGroupNodeRef> DSGroupNodeRef::getNextSibling() const { return keepIfSibling(getNextInLevel()); }

std::optional<DSGroupNodeRef> DSGroupNodeRef::getPreviousSibling() const { return keepIfSibling(getPreviousInLevel()); }

std::optional<DSGroupNodeRef> DSGroupNodeRef::getPreviousInLevel() const
{
    return m_index == 0 ? std::nullopt : std::optional(DSGroupNodeRef(*m_totaller, m_level, m_index - 1));
}
