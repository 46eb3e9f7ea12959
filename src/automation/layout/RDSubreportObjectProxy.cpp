/*
 * Lets an automation host read and change a subreport object and the document embedded in it.
 * Members that concern the embedded document look it up with findSubreport in each call and return
 * its failure to the host. Condition formulas pass through getFormula and setFormula of the base
 * class, which receive isOfSubreport as the test for the permitted kinds; getGuardOf and
 * storeFormula supply the rest. The registration at the end ties the proxy class to its interface.
 */
#include "automation/layout/CMSubreportLinks.h"
#include "automation/layout/RDReportObjectProxy.h"
#include "interfaces/ISubreportObjectFront.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

namespace {

class RDSubreportObjectProxy : public RDObjectProxyOf<RDSubreportObject> {
public:
    using VCOMProxyOf::VCOMProxyOf;

    KTResult<KTString> getSubreportName() const { return TRY(findSubreport(getObject()))->getSubreportName(); }
    KTCode setSubreportName(std::u16string_view);
    KTResult<Ref<KTDualObject>> openSubreport() const { return getReportObject(*TRY(findSubreport(getObject()))); }
    bool getEnableOnDemand() const { return getObject().isOnDemand; }
    Ref<KTDualObject> getLinks() const { return createSubreportLinks(getObject()); }
    KTResult<bool> reimportSubreport();
    KTResult<KTString> getConditionFormula(const Variant& type) { return getFormula(type, &isOfSubreport); }
    KTCode setConditionFormula(const Variant& type, std::u16string_view text)
    {
        return setFormula(type, text, &isOfSubreport);
    }

private:
    static bool isOfSubreport(const RDConditionFormulaRow&);
    void storeFormula(const RDConditionFormulaRow&, const KTString& text) override;
    VCOMGuard getGuardOf(const RDConditionFormulaRow& row) const override
    {
        // Formulas that every kind of object has need the weaker guard; those peculiar to
        // subreports need design access.
        return isOfAnyObject(row) ? VCOMGuard::changeable : VCOMGuard::design;
    }
};

KTCode RDSubreportObjectProxy::setSubreportName(std::u16string_view name)
{
    RDReportDocument& subreport = *TRY(findSubreport(getObject()));
    // The subreport itself is left out of the comparison, so setting its present name again is no
    // conflict.
    if (name.empty() || getReportDocument().isSubreportNameTaken(name, &subreport))
        return KTRStoreErrorAt(name, codes::invalidSubreportName);
    // Copied before the renaming, because the notification has to carry the name that is about to
    // be lost.
    KTString oldName = subreport.getSubreportName();
    subreport.setSubreportName(name);
    reportChanged(
        getReportDocument(), RDChange::subreportRenamed, {.named = &getObject(), .oldText = std::move(oldName)});
    return success;
}

KTResult<bool> RDSubreportObjectProxy::reimportSubreport()
{
    const RDSubreportSourceRef& source = TRY(findSubreport(getObject()))->subreportSource;
    if (!source.hasPath())
        return KTRStoreError(codes::subreportNotReimportable);
    TRY(checkDocument(&getReportDocument(), VCOMGuard::idle)); // a running job may be inside the subreport
    // False means that there was nothing to import, which is no error.
    if (!source.needsReimport(RDSubreportSourceRef::Forced::yes))
        return false;
    return getReportDocument().reimportSubreport(getObject(), RDSubreportSourceRef::Forced::yes);
}

bool RDSubreportObjectProxy::isOfSubreport(const RDConditionFormulaRow& row)
{
    using enum RDFormattingKind;
    // These three kinds are offered in addition to the common ones, of which hyperlink text and
    // CSS class are left out below.
    if (row.kind == fontColour || row.kind == onDemandCaption || row.kind == subreportTabText)
        return true;
    return isOfAnyObject(row) && row.kind != hyperlinkText && row.kind != RDFormattingKind::cssClass;
}

// A formula goes one of three ways: common kinds to the base class, the font colour through the
// code below, and the remaining kinds to the object itself in the formula syntax of the document.
void RDSubreportObjectProxy::storeFormula(const RDConditionFormulaRow& row, const KTString& text)
{
    if (isOfAnyObject(row)) {
        RDReportObjectProxy::storeFormula(row, text);
    } else if (row.kind == RDFormattingKind::fontColour) {
        // This is a copy, so the new formula takes effect only when assignFontColour hands it back
        // to the object.
        RDFontColour fontColour = *getObject().getFontColour();
        setFormulaText(getDefinition(), fontColour, row, text);
        getObject().assignFontColour(fontColour);
    } else {
        (void)getObject().setConditionFormulaText(row.type, text, getReportDocument().formulaSyntax);
    }
}

} // namespace

void registerSubreportObjectProxy() { registerObjectProxy<RDSubreportObjectProxy, ISubreportObjectFront>(); }
