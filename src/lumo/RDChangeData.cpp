/*
 * Implements the data object that goes with a change to a host's sink. The change code picks,
 * through the changeInterfaces table, which interfaces the object admits to, and the getters then
 * read the stored RDChange. Getters of objects go through giveObject or giveReport, which give
 * E_POINTER when there is nothing to hand out. Getters of values copy from the stored change and
 * need no document, so they can still answer once the document is gone.
 */
#include "lumo/RDChangeData.h"

#include "automation/base/VCOMBases.h"
#include "interfaces/All.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/sections/RDSection.h"

static const ChangeInterface* findMainInterface(RDChange::Code code)
{
    // Takes the first row with this code. findInterface accepts any row of the code, so where
    // there are several, their order in the table decides which is the main interface.
    const ChangeInterface* row = std::ranges::find(changeInterfaces, std::int32_t {code}, &ChangeInterface::code);
    return row == std::end(changeInterfaces) ? nullptr : row;
}

RDChangeData::RDChangeData(RDReportDocument& document, RDChange::Code code, RDChange change)
    : Implements(&document)
    , m_code(code)
    , m_change(std::move(change))
{
}

bool RDChangeData::hasSubject() const
{
    const RDChange& c = m_change;
    // The subject is an object that the change names. Discarded saved data names none and still
    // counts, but a code without a row in the table never does.
    const bool namesObject = c.field || c.areaPair || c.area || c.section || c.object || c.named || c.subreport;
    return findMainInterface(m_code) && (namesObject || m_code == RDChange::savedDataDiscarded);
}

const plat::Guid& RDChangeData::getDualIID() const
{
    const ChangeInterface* row = findMainInterface(m_code);
    return row ? row->id : IUnknown::iid;
}

void* RDChangeData::findInterface(const plat::Guid& id)
{
    // An interface that belongs to another code is left to KTChangeData, past Implements, so a
    // host isn't given getters whose members mean nothing for this change.
    auto isWanted = [&](const ChangeInterface& row) { return row.code == m_code && row.id == id; };
    return std::ranges::any_of(changeInterfaces, isWanted) ? Implements::findInterface(id)
                                                           : KTChangeData::findInterface(id);
}

// --- Objects

template <typename Interface>
HResult RDChangeData::giveObject(KTObjectWithProxy* object, Ref<Interface>& out) const
{
    // Cleared first, so the host finds null after a failure.
    out = nullptr;
    return answer(
        [&] { return object ? object->externalQueryInterface(Interface::iid, out.outUntyped()) : E_POINTER; });
}

HResult RDChangeData::giveArea(RDAreaSide side, Ref<IArea>& out) const
{
    // The area is fetched here, before giveObject takes over, so the document and the pair must be
    // tested first. If either is missing, null is passed on and ends as E_POINTER.
    return giveObject(getDocument() && m_change.areaPair ? &m_change.areaPair->getArea(side) : nullptr, out);
}

HResult RDChangeData::giveReport(KTDoc* document, Ref<IReport>& out) const
{
    out = nullptr;
    return answer([&] {
        const Ref<KTDualObject> report = document ? getReportObject(RDReportDocument::of(*document)) : nullptr;
        return report ? report->queryInterface(IReport::iid, out.outUntyped()) : E_POINTER;
    });
}

HResult RDChangeData::getSection(Ref<ISection>& out) { return giveObject(m_change.section, out); }
// This and the next two offer the same object under different interfaces; its
// externalQueryInterface decides whether it has the one asked for.
HResult RDChangeData::getObject(Ref<IReportObject>& out) { return giveObject(m_change.object, out); }
HResult RDChangeData::getFieldObject(Ref<IFieldObject>& out) { return giveObject(m_change.object, out); }
HResult RDChangeData::getTextObject(Ref<ITextObject>& out) { return giveObject(m_change.object, out); }
HResult RDChangeData::getNamedObject(Ref<IUnknown>& out) { return giveObject(m_change.named, out); }
HResult RDChangeData::getField(Ref<IFieldDefinition>& out) { return giveObject(m_change.field, out); }
HResult RDChangeData::getFormula(Ref<IFormulaFieldDefinition>& out) { return giveObject(m_change.field, out); }
HResult RDChangeData::getParameter(Ref<IParameterFieldDefinition>& out) { return giveObject(m_change.field, out); }
HResult RDChangeData::getSQLExpression(Ref<ISQLExpressionFieldDefinition>& out)
{
    return giveObject(m_change.field, out);
}
HResult RDChangeData::getArea(Ref<IArea>& out) { return giveObject(m_change.area, out); }
HResult RDChangeData::getHeaderArea(Ref<IArea>& out) { return giveArea(RDAreaSide::header, out); }
HResult RDChangeData::getFooterArea(Ref<IArea>& out) { return giveArea(RDAreaSide::footer, out); }
HResult RDChangeData::getReport(Ref<IReport>& out) { return giveReport(getDocument(), out); }
HResult RDChangeData::getSubreport(Ref<IReport>& out) { return giveReport(m_change.subreport, out); }

// --- Values

template <typename Out, typename Value>
static HResult giveValue(const Value& value, Out& out)
try {
    out = value;
    return S_OK;
} catch (...) { // no memory for a text
    return plat::resultOfException();
}

HResult RDChangeData::getOldHeight(std::int32_t& out) { return giveValue(m_change.oldHeight, out); }
HResult RDChangeData::getWasSizeVariable(bool& out) { return giveValue(m_change.wasSizeVariable, out); }
HResult RDChangeData::getUndoing(bool& out) { return giveValue(false, out); }
HResult RDChangeData::getSecondOldText(Bstr& out) { return giveValue(m_change.secondOldText, out); }

HResult RDChangeData::getFlag(bool& out)
{
    // What the flag says depends on the code. For objectBounds it is the reverse of
    // followsPicture, so false means that the bounds follow the picture.
    switch (m_code) {
    case RDChange::objectInserted:
        return giveValue(m_change.isMove, out);
    case RDChange::objectBounds:
        return giveValue(!m_change.followsPicture, out);
    case RDChange::objectAttribute:
        return giveValue(m_change.canGrow, out);
    case RDChange::sections:
        return giveValue(m_change.isSuppression, out);
    default: // a section or a group was deleted, or a section suppressed
        return giveValue(true, out);
    }
}

HResult RDChangeData::getOldText(Bstr& out)
{
    RDReportDocument* document = RDReportDocument::of(getDocument());
    // For a formula, the document is told the syntax of the formula whose old text is handed out.
    // The field is looked at only while there is a document.
    if (const auto* formula = document ? castTo<RDFormulaFieldDefinition>(m_change.field) : nullptr)
        document->lastGetFormulaSyntax = formula->getSyntax();
    return giveValue(m_change.oldText, out);
}

HResult RDChangeData::getBounds(std::int32_t& left, std::int32_t& top, std::int32_t& right, std::int32_t& bottom)
{
    // An insertion gives the bounds of the new place; the other codes give the old ones.
    const TwipRect& bounds = m_code == RDChange::objectInserted ? m_change.newBounds : m_change.oldBounds;
    std::tie(left, top, right, bottom) = std::tie(bounds.left, bounds.top, bounds.right, bounds.bottom);
    return S_OK;
}
