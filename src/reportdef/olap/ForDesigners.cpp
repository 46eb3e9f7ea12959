// What waits for a designer of reports: nothing else calls these functions.

#include "cube/OlapSession.h"
#include "ktlib/base/KTText.h"
#include "reportdef/olap/OlapTexts.h"
#include "reportdef/olap/OlapViews.h"
#include "reportdef/olap/RDOlapCubeInfo.h"

void copySubtotalSettings(const OlapView& source, OlapView& target)
{
    std::vector<OlapAxisNumber> axes;
    auto placement = OlapSubtotal::Placement::last;
    for (const OlapAxisNumber axis : {OlapAxisNumber::rows, OlapAxisNumber::columns}) {
        if (const auto& subtotals = source.getAxis(axis).subtotals; !subtotals.empty()) {
            axes.push_back(axis);
            if (subtotals.front().placement == OlapSubtotal::Placement::first)
                placement = OlapSubtotal::Placement::first;
        }
        target.getAxis(axis).subtotals.clear();
    }
    for (const OlapAxisNumber axis : axes)
        addSubtotalsToAxis(target, axis, placement);
}

bool RDOlapCubeInfo::isSap() const { return extractColonField(m_connectionText) == u"sap"; }

bool RDOlapCubeInfo::isMsOlap2() const
{
    return isOleDbForOlap() && createConnectionProperties(m_connectionText).get(u"PROVIDER") == u"MSOLAP.2";
}

void RDOlapCubeInfo::appendLogonText(KTString& text) const
{
    for (auto [key, value] : {std::pair(u"USR=", &userName), std::pair(u"PWD=", &password)}) {
        if (!value->isEmpty())
            text += KTString(text.isEmpty() ? u"" : u";") + key + KTQuoteStringConverter::addQuotes(*value);
    }
}

bool RDOlapCubeInfo::supportsExcludedDimensions() const
{
    constexpr char16_t name[] = u"SUPPORTS_EXCLUDED_DIMENSIONS";
    return m_session && m_session->properties.contains(name) && m_session->properties.at(name) == u"true";
}
