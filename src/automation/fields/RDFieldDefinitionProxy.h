#pragma once

#include "automation/base/VCOMBases.h"
#include "automation/base/VCOMValues.h"
#include "formulas/base/FLFormulaInterface.h"
#include "interfaces/IFieldDefinitionFront.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"

// Returns the field's value in the record that is being formatted, or an empty Variant when there is none.
KTResult<Variant> getRecordValue(RDFieldDefinition&, FLRecord);

// The members that the fields of all kinds have.
class RDFieldDefinitionProxy : public VCOMProxyOf<RDFieldDefinition> {
public:
    using VCOMProxyOf::VCOMProxyOf;

    VXFieldKind getKind() const;
    VXFieldValueType getValueType() const { return toAutomationValueType(getTypedObject().getValueType()); }
    std::uint32_t getNumberOfBytes() const { return getTypedObject().getValueSize(); }
    KTString getName() const { return getObject().getFormulaForm(); }
    KTResult<Variant> getValue() const { return getRecordValue(getObject(), FLRecord::current); }
    KTResult<Variant> getPreviousValue() const { return getRecordValue(getObject(), FLRecord::previous); }
    KTResult<Variant> getNextValue() const { return getRecordValue(getObject(), FLRecord::next); }
    std::uint32_t getUseCount() const { return getObject().getUseCount(); }

private:
    RDFieldDefinition& getTypedObject() const
    {
        updateFormulaType(getObject());
        return getObject();
    }
};

template <typename Field>
using RDFieldProxyOf = VCOMProxyOf<Field, RDFieldDefinitionProxy>;

// A field's proxy has the interface of its kind, and IFieldDefinition.
template <typename Bodies, template <typename> class Front>
void registerFieldProxy()
{
    registerProxy<Bodies, Front, IFieldDefinitionFront<RDFieldDefinitionProxy>>();
}

// registerFieldProxies calls these.
void registerTotalProxies();
void registerParameterProxy();
void registerSortFieldProxy();
