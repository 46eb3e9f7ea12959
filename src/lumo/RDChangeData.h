#pragma once

#include "ktlib/automation/KTChangeData.h"
#include "lumo/ChangeEvents.h"
#include "reportdef/containers/Forward.h"
#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/report/RDChange.h"

class KTObjectWithProxy;

// Shows one change to the host's change sinks. The class implements the interfaces of all changes, but an object
// exposes only those of its own code.
class RDChangeData final : public ImplementsChanges<KTChangeData> {
public:
    RDChangeData(RDReportDocument&, RDChange::Code, RDChange);

    bool hasSubject() const; // false when the code has no data, or was sent without it
    const plat::Guid& getDualIID() const override;

    HResult getSection(Ref<ISection>& out) override;
    HResult getOldHeight(std::int32_t& out) override;
    HResult getUndoing(bool& out) override;
    HResult getObject(Ref<IReportObject>& out) override;
    HResult getBounds(std::int32_t& left, std::int32_t& top, std::int32_t& right, std::int32_t& bottom) override;
    HResult getFlag(bool& out) override;
    HResult getWasSizeVariable(bool& out) override;
    HResult getOldText(Bstr& out) override;
    HResult getFormula(Ref<IFormulaFieldDefinition>& out) override;
    HResult getParameter(Ref<IParameterFieldDefinition>& out) override;
    HResult getSecondOldText(Bstr& out) override;
    HResult getFieldObject(Ref<IFieldObject>& out) override;
    HResult getTextObject(Ref<ITextObject>& out) override;
    HResult getHeaderArea(Ref<IArea>& out) override;
    HResult getFooterArea(Ref<IArea>& out) override;
    HResult getArea(Ref<IArea>& out) override;
    HResult getReport(Ref<IReport>& out) override;
    HResult getSubreport(Ref<IReport>& out) override;
    HResult getSQLExpression(Ref<ISQLExpressionFieldDefinition>& out) override;
    HResult getField(Ref<IFieldDefinition>& out) override;
    HResult getNamedObject(Ref<IUnknown>& out) override;

private:
    void* findInterface(const plat::Guid&) override;
    template <typename Interface>
    HResult giveObject(KTObjectWithProxy*, Ref<Interface>& out) const;
    HResult giveArea(RDAreaSide, Ref<IArea>& out) const;
    HResult giveReport(KTDoc*, Ref<IReport>& out) const;

    const RDChange::Code m_code;
    const RDChange m_change; // its pointers are valid only during the notification
};
