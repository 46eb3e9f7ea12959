#include "print/format/objects/PFFormattedAnalysisObject.h"

#include "ktlib/drawing/KTPort.h"
#include "print/datasource/DSDataSourceBase.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/format/PFFormattedSection.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"
#include "reportdef/reportobj/sections/RDSection.h"

const PFFormattedAnalysisObject* PFFormattedAnalysisObject::of(const PFFormattedReportObject& object)
{
    const PFReportObjectInfo::Kind kind = object.getInfo().kind;
    const bool isAnalysis = kind == PFReportObjectInfo::Kind::chart || kind == PFReportObjectInfo::Kind::map;
    return isAnalysis ? static_cast<const PFFormattedAnalysisObject*>(&object) : nullptr;
}

RDAnalysisObject& PFFormattedAnalysisObject::getAnalysisObject() const
{
    return static_cast<RDAnalysisObject&>(m_info.reportObject);
}

bool PFFormattedAnalysisObject::showsSameAs(const PFFormattedAnalysisObject& other) const
{
    return m_place.grid == other.m_place.grid && m_place.instance == other.m_place.instance && width == other.width
        && height == other.height && m_consumedHeight == other.m_consumedHeight;
}

// --- Formatting and drawing

KTCode PFFormattedAnalysisObject::format(PFObjectRequest& request)
{
    return isVisible() && !request.isCountOnly ? takeData(request.context) : success;
}

KTCode PFFormattedAnalysisObject::takeData(DSDataContext& context)
{
    RDAnalysisObject& object = getAnalysisObject();
    const bool isInDetails = object.getSection()->getAreaPair().getKind() == RDAreaPairKind::detail;
    const bool needsRecords = object.getValueGridKind() != RDValueGridKind::olap;
    if (!object.getValueGridDefinition() || isInDetails || (needsRecords && context.isEndOfData()))
        return success;
    m_place = TRY(DSAnalysisData::findPlace(context, object));
    return prepare(context);
}

// Groups in original order may have equal values, and then share an instance but not a grid.
bool PFFormattedAnalysisObject::bindInstance() const
{
    if (hasData())
        m_place.instance->setValueGrid(m_place.grid.get());
    return hasData();
}

TwipRect PFFormattedAnalysisObject::getWholeRect(const TwipRect& content) const
{
    const Twips wholeTop = content.top - m_consumedHeight;
    return {content.left, wholeTop, content.right, wholeTop + m_info.rect.height() - getVerticalInsets()};
}

void PFFormattedAnalysisObject::draw(KTPort& port, const TwipRect& content) const
{
    if (content.isEmpty() || !bindInstance())
        return;
    const TwipRect whole = getWholeRect(content);
    port.save();
    if (whole != content)
        port.intersectClipRect(content);
    drawAnalysis(port, whole);
    port.restore();
}

void PFFormattedAnalysisObject::dumpContent(KTString& out, TwipPoint, std::size_t) const
{
    for (DSGridValueBase::Index column = 0; hasData() && column < getGrid().getNColumns(); ++column) {
        out += KTString(u" ") + getGrid().getColumnLabel(column);
        for (DSGridValueBase::Index row = 0; row < getGrid().getNRows(); ++row) {
            out += row == 0 ? u'=' : u'/';
            if (const std::optional<double> value = getGrid().getValue(row, column))
                dumpValue(out, *value);
        }
    }
    out += hasData() ? u"\n" : u" empty\n";
}

// --- Points

bool PFFormattedAnalysisObject::hasDrillDownGroup(const PFFormattedSection&) const
{
    const RDAnalysisObject& object = getAnalysisObject();
    return !object.hasHyperlinkText() && object.getValueGridKind() == RDValueGridKind::group;
}

PFFormattedAnalysisObject::Group PFFormattedAnalysisObject::getDrillDownGroup(
    const PFFormattedSection& section, TwipPoint point) const
{
    if (!getContentRect().contains(point) || !bindInstance())
        return std::nullopt;
    const std::uint16_t level = getAnalysisObject().getValueGridDefinition()->getGroupLevel();
    const std::optional shown = TRY(section.getDataSource().getGroupIterator(level, section.getRecordNumber()));
    return shown ? findGroup(*shown, point, getWholeRect(getContentRect())) : std::nullopt;
}

PFFormattedAnalysisObject::Region PFFormattedAnalysisObject::hitTestRegion(TwipPoint point) const
{
    Region region;
    if (getContentRect().contains(point) && bindInstance())
        region.name = findRegionName(point, getWholeRect(getContentRect()));
    region.hasChanged = std::exchange(m_lastRegionName, region.name) != region.name && !region.name.isEmpty();
    return region;
}
