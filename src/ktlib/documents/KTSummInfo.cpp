/*
 * Keeps a document's texts and creation time in a property set, and moves that set from and to a
 * storage.
 */
#include "ktlib/documents/KTSummInfo.h"

#include "ktlib/documents/KTOleStreamFile.h"
#include "platform/locale/Clock.h"

KTSummInfo::KTSummInfo() { m_properties.setTime(created, std::chrono::system_clock::now()); }

bool KTSummInfo::setText(Property property, const KTString& text)
{
    m_properties.setText(property, text);
    return true;
}

KTDate KTSummInfo::getCreateDate() const
{
    std::optional<plat::FileTime> time = m_properties.getTime(created);
    if (!time)
        return noDate;
    // Rounding down never moves the time into the next day. The day is the local one, which can
    // differ from that in UTC.
    const plat::Date date = plat::toLocalTime(std::chrono::floor<std::chrono::milliseconds>(*time)).date;
    return YearMonthDayToDate(date.year, date.month, date.day);
}

void KTSummInfo::load(plat::IStorage& storage)
{
    // Only a lack of memory is passed on; other failures leave the caller without notice.
    if (m_properties.load(storage, plat::PropertySet::summaryInformation) == plat::E_OUTOFMEMORY)
        throw std::bad_alloc();
}

KTCode KTSummInfo::store(plat::IStorage& storage) const
{
    return codeOfStorage(m_properties.store(storage, plat::PropertySet::summaryInformation));
}
