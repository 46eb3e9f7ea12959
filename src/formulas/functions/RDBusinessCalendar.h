#pragma once

#include "ktlib/calendar/KTCalendar.h"
#include "ktlib/objects/KTObject.h"

// The days on which a business works, over a span of dates without gaps.
class RDBusinessCalendar : public KTObject {
public:
    RDBusinessCalendar() = default; // of no days at all
    RDBusinessCalendar(KTDate firstDate, std::vector<bool> isBusinessDay)
        : m_firstDate(firstDate)
        , m_days(std::move(isBusinessDay))
    {
    }

    std::optional<bool> isBusinessDay(KTDate) const; // none outside the span
    // Returns that many business days from the date on, or from it backwards when the count is negative; the date
    // itself counts. Fewer where the span ends, none from a date outside.
    std::vector<KTDate> getBusinessDays(KTDate, std::int32_t count) const;

    // --- For designers
    virtual KTCode serializeToArchive(KTArchive&);

private:
    std::uint32_t m_reserved = 0; // stored and copied, without a meaning
    KTDate m_firstDate = noDate;
    std::vector<bool> m_days;
};
