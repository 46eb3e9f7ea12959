#pragma once

#include "print/totaller/DSSummaryInfo.h"

class DSCountedValueList;

// The values from which a running total picks its result, such as a median, up to one record. Each page keeps a copy.
// That costs nothing, since all copies refer to one list, of which they are a part.
class DSCollectedValues {
public:
    void add(RDValueType, const void* value);
    void clear() { m_first = m_end; }
    // Returns null without values. The list is shared, too: for another record, only the values between are counted.
    DSCountedValueList* count(const DSSummaryInfo&) const;

private:
    struct List;

    std::shared_ptr<List> m_list;
    std::size_t m_first = 0;
    std::size_t m_end = 0;
};
