#include "ktlib/documents/KTSummInfo.h"

#include "ktlib/documents/KTOleStreamFile.h"

#include <ctime>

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
    std::time_t seconds = std::chrono::floor<std::chrono::seconds>(time->time_since_epoch()).count();
    std::tm local {};
    localtime_r(&seconds, &local);
    return YearMonthDayToDate(local.tm_year + 1900, local.tm_mon + 1, local.tm_mday);
}

void KTSummInfo::load(plat::IStorage& storage)
{
    (void)m_properties.load(storage, plat::PropertySet::summaryInformation);
}

KTCode KTSummInfo::store(plat::IStorage& storage) const
{
    return codeOfStorage(m_properties.store(storage, plat::PropertySet::summaryInformation));
}
