#include "automation/layout/RDSectionProxy.h"

#include "automation/layout/RDReportObjectProxy.h"
#include "interfaces/IFormattingInfoFront.h"
#include "interfaces/ISectionEvent.h"
#include "interfaces/ISectionFront.h"
#include "print/datasource/context/DSDataContext.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"

void registerSectionProxy() { registerProxy<RDSectionProxy, ISectionFront>(); }

RDSectionProxy::RDSectionProxy(RDSection& section)
    : VCOMProxyOf(section)
    , m_events(*this, ISectionEvent::iid, KTConnectionPoint::Sinks::dispatch)
{
    section.formatListener = this;
}

RDSectionProxy::~RDSectionProxy()
{
    if (getRealObject() && getObject().formatListener == this)
        getObject().formatListener = nullptr;
}

KTCode RDSectionProxy::check(VCOMGuard guard) const
{
    TRY(VCOMProxy::check(VCOMGuard::alive));
    return checkSection(&getObject(), guard);
}

KTCode RDSectionProxy::setName(std::u16string_view name)
{
    return renameElement(getObject(), name, [&] { return getObject().setName(name); });
}

std::int64_t RDSectionProxy::getNumber() const
{
    return static_cast<std::int64_t>(getDefinition().getSectionIndex(getObject()).value_or(-1));
}

void RDSectionProxy::setHeight(Twips height)
{
    if (getObject().isFormatting())
        reportChanged(getReportDocument());
    getObject().setHeight(height);
}

// --- Options

RDSectionOptions RDSectionProxy::copyOptions() const
{
    RDSectionOptions options = getObject().getSectionOptions();
    options.change().areaNumber = getObject().getSectionOptions()->areaNumber; // which a copy loses
    return options;
}

KTCode RDSectionProxy::setRow(const FormatRow& row, const VCOMValue& value)
{
    RDSection& section = getObject();
    std::optional<VCOMValue> prepared = TRY(row.prepare(section.getSectionOptions(), value));
    if (!prepared)
        return success;
    RDSectionOptions options = copyOptions();
    row.write(options, *prepared);
    section.setSectionOptions(options);
    reportChanged(getReportDocument(), section.isFormatting() ? RDChange::untold : RDChange::sections,
        {.section = &section, .isSuppression = &row == &suppress});
    return success;
}

static KTResult<const SectionCondition*> findCondition(const Variant& which)
{
    const SectionCondition* condition = TRY(SectionCondition::find(which));
    if (condition->isOfAreasAlone)
        return KTRStoreError(codes::invalidFormulaName);
    return condition;
}

KTResult<KTString> RDSectionProxy::getConditionFormula(const Variant& which) const
{
    return TRY(findCondition(which))->getText(getObject().getSectionOptions());
}

KTCode RDSectionProxy::setConditionFormula(const Variant& which, std::u16string_view text)
{
    const SectionCondition& condition = *TRY(findCondition(which));
    if (const KTCode code = check(VCOMGuard::changeable); code.failed())
        return text == TRY(getConditionFormula(which)).view() ? success : code;
    RDSectionOptions options = copyOptions();
    TRY(condition.setText(getDefinition(), options, text));
    getObject().setSectionOptions(options);
    reportChanged(getReportDocument(), RDChange::unmarked);
    return success;
}

// --- The format event

namespace {

// Every value is read from the running job at the time of the call.
class CMFormattingInfo : public VCOMDualWrapper {
public:
    using VCOMDualWrapper::VCOMDualWrapper;

    KTCode check(VCOMGuard guard) const
    {
        TRY(VCOMDualWrapper::check(guard));
        return getReportDocument().isRunning() ? success : refusals::accessDenied;
    }

    bool getIsRepeatedGroupHeader() const { return getContext() && getContext()->isRepeatedHeader; }
    bool getIsStartOfGroup() const { return getContext() && getContext()->isGroupStart(); }
    bool getIsEndOfGroup() const { return getContext() && getContext()->isGroupEnd(); }

private:
    const DSDataContext* getContext() const { return getReportDocument().getCurrentDataContext(); }
};

} // namespace

void RDSectionProxy::fireFormat(DSDataContext& context)
{
    const Ref<KTDualObject> self(this); // a handler may release the last reference
    RDReportDocument& document = getReportDocument();
    const Variant arguments[] = {
        makeAutomationObject<CMFormattingInfo, IFormattingInfoFront>(document)->getInterface<IDispatch>()};
    const RDReportDocument::DataContextScope scope(document, &context);
    m_events.fire(ISectionEvent::format, arguments);
}
