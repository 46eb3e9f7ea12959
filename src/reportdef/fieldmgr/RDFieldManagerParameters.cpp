// Parameters that users and hosts add. Those that the database asks for come with its changes.
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

KTResult<RDPromptingVarFieldDefinition*> RDFieldManager::addMadeParameter(
    KTResult<std::unique_ptr<RDPromptingVarFieldDefinition>> made)
{
    if (made.failed())
        return KTRStoreError(codes::parameterCreationFailed, made.code());
    return &add(made.take());
}

KTResult<RDPromptingVarFieldDefinition*> RDFieldManager::addOrUpdatePromptingVarField(
    const KTString& name, const RDParameterSettings& settings)
{
    if (RDPromptingVarFieldDefinition* existing = findPromptingVarFieldByName(name)) {
        if (const KTCode code = existing->applySettings(settings); code.failed())
            return KTRStoreError(codes::parameterCreationFailed, code);
        return existing;
    }
    return addMadeParameter(RDPromptingVarFieldDefinition::create(*this, name, settings));
}
