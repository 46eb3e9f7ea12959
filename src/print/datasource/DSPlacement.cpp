/*
 * Derives from an object's area the group level and the group boundary, start or end, at which a
 * walk over the records meets it.
 */
#include "print/datasource/DSPlacement.h"

#include "print/datasource/context/DSDataContext.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/sections/RDArea.h"
#include "reportdef/reportobj/sections/RDSection.h"

DSPlacement::DSPlacement(const RDReportObject& object)
{
    const RDArea& area = object.getSection()->getArea();
    m_level = area.getAreaPair().getGroupLevel();
    m_isInFooter = !area.isHeader();
    m_isInDetails = area.getAreaPair().getKind() == RDAreaPairKind::detail;
}

bool DSPlacement::isDueAt(const DSDataContext& context) const
{
    if (m_isInDetails)
        return true;
    // An outer group's boundary counts too: a header at level 2 is due when level 1 or 2 starts,
    // but not for 3.
    return m_isInFooter ? context.isGroupEnd() && context.getGroupEndLevel() <= m_level
                        : context.isGroupStart() && context.getGroupStartLevel() <= m_level;
}
