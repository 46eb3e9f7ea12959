// Parameters that users and hosts add. Those that the database asks for come with its changes.
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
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

KTResult<RDPromptingVarFieldDefinition*> RDFieldManager::addPromptingVarFieldForKey(const KTString& key)
{
    if (key.isEmpty())
        return KTRStoreError(codes::notSupported);
    for (auto* existing : getFields<RDPromptingVarFieldDefinition>()) { // whose name may be another one there
        if (existing->getPromptManagerKey().equalsNoCase(key))
            return existing;
    }
    if (RDPromptingVarFieldDefinition* existing =
            findPromptingVarFieldByName(TRY(RDPromptingVarFieldDefinition::getNameOfKey(*this, key))))
        return existing;
    return addMadeParameter(RDPromptingVarFieldDefinition::createFromPromptingParameter(*this, key));
}
