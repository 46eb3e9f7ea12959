// What waits for a designer of reports: nothing else calls these functions.

#include "ktlib/base/KTError.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/ktlib.h"
#include "prompting/PromptManager.h"

// The first manager that knows the parameter is the one changed; if none does, the result is
// parameterComponentFailed.
KTCode PromptManager::updatePromptGroup(
    std::span<PromptManager* const> managers, std::u16string_view parameterUri, const KTString& groupUri)
{
    for (PromptManager* manager : managers) {
        PromptParameter* parameter = manager->find<PromptParameter>(parameterUri);
        if (!parameter)
            continue;
        DiagnosticLogger log;
        if (log.isLoggingEnabled()) {
            log.InitDiagnosticLogger(u"updatePromptGroup");
            log.addInformation(u"newPromptGroupURI", groupUri);
            log.addInformation(u"oldPromptGroupURI", parameter->groupUri);
        }
        // std::exchange stores the new URI before the cleanup runs. Otherwise cleanupPromptGroup
        // would still count this parameter as a user of the old group and keep it.
        return parameter->groupUri.equalsNoCase(groupUri)
            ? success
            : manager->cleanupPromptGroup(std::exchange(parameter->groupUri, groupUri));
    }
    return KTRStoreError(codes::parameterComponentFailed);
}

KTCode PromptManager::setParameterBinding(std::u16string_view parameterUri, const PromptBinding& binding)
{
    // A binding of -1 and -1 leaves the present one as it is, and succeeds even for an unknown
    // parameter because the lookup comes later.
    if (binding.promptIndex == -1 && binding.valueIndex == -1)
        return success;
    PromptParameter* parameter = find<PromptParameter>(parameterUri);
    if (!parameter)
        return KTRStoreError(codes::parameterComponentFailed);
    parameter->binding = binding;
    return success;
}
