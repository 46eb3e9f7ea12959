// What waits for a designer of reports: nothing else calls these functions.

#include "print/datasource/context/DSDataContext.h"
#include "print/format/PFFormattedPage.h"

const PFFormattedSection* PFFormattedPage::findSectionForRecord(std::uint32_t recordNumber, std::uint16_t level) const
{
    const PFFormattedSection* first = nullptr;
    for (const auto& section : m_sections) {
        if (section->getRecordNumber() != recordNumber)
            continue;
        if (section->isDetailSection() || (section->isGroupSection() && section->getInfo().level >= level))
            return section.get();
        if (!first)
            first = section.get();
    }
    return first;
}

KTResult<KTString> PFFormattedSection::getGroupNameText() const
{
    if (!isGroupSection())
        return KTString();
    return TRY(getDataContext())->getGroupName(m_info->level);
}
