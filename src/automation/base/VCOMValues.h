#pragma once

#include "automation/base/VCOMFront.h"
#include "interfaces/Enumerations.h"
#include "ktlib/automation/KTVariant.h"
#include "reportdef/containers/Forward.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/values/RDFieldVariant.h"
#include "values/RDValueType.h"

// Conversions between the arguments and results of members, and the engine's values and objects.

VXFieldValueType toAutomationValueType(RDValueType);
RDValueType fromAutomationValueType(VXFieldValueType); // `none` for a number that names no type

// Translates a host's colour, which may name a colour of the system.
KTResult<std::uint32_t> toColour(std::uint32_t given);

// Returns the engine's object of that class behind an interface, or behind a Variant that holds one; otherwise null.
template <typename T>
T* objectFromVariant(const Variant& value)
{
    IUnknown* object = variantToDispatch(value);
    return KTProxy::RealObjectFromInterface<T>(object ? object : variantToUnknown(value));
}

// A field that a host has passed. Looking up a name may create a summary; that one lives as long as this object, unless
// something else has begun to use it. Looking up an existing field never destroys it.
class VCOMFieldArgument {
public:
    enum class Origin : bool { existing, created };

    VCOMFieldArgument() = default;
    VCOMFieldArgument(RDFieldDefinition&, Origin);

    RDFieldDefinition* get() const { return m_field; }
    RDFieldDefinition* operator->() const { return m_field; }
    RDFieldDefinition& operator*() const { return *m_field; }
    bool wasCreated() const { return static_cast<bool>(m_hold); }

private:
    RDFieldDefinition* m_field = nullptr;
    RDFieldHold<> m_hold;
};

// These take a field's automation object or, in a Variant, also its name as formulas write it. Anything else is an
// invalid argument, and so is a field of another report.
KTResult<VCOMFieldArgument> fieldDefinitionFromVariant(RDReportDocument&, const Variant&);
// A formula has the type of its present text only once that was compiled.
void updateFormulaType(RDFieldDefinition&);
KTResult<VCOMFieldArgument> fieldDefinitionFromInterface(RDReportDocument&, IUnknown*);
bool isGroupable(const RDFieldDefinition&); // records can be grouped by its values
KTCode requireGroupable(RDFieldDefinition&); // refuses others, and says why
KTCode refuseFaultyFormula(RDFieldDefinition&); // with its own error, which explains best why it has no type
KTCode refusePrintTimeField(const RDFieldDefinition&); // where values are needed before pages are printed

// Returns a formula's text, or an empty one for null. The report remembers its syntax for LastGetFormulaSyntax.
KTString handOutFormulaText(RDReportDocument&, const RDFormulaFieldDefinitionBase*);
