#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "platform/com/Result.h"

// A repository is an outside component that stores objects which many reports share. None is shipped with the engine.

// A folder, a custom function or a stored query. A listing leaves out the members that only a fetch needs.
struct RDRepositoryObject {
    struct Argument {
        KTString description;
        std::vector<KTString> defaultValues;
    };

    KTString name;
    KTString identifier;
    KTString kind;
    KTString description; // of a folder
    KTString category;
    KTString exposedInExperts; // "true" or "false"
    KTString author;
    KTString synopsis;
    KTString helpText;
    std::vector<Argument> arguments;
    std::int32_t syntaxCode = 0; // 1 or 2, one above the engine's numbers
    KTString formulaText;
    KTString queryText; // of a stored query, in the text form of QEQueryDefinition
};

// A failing operation may describe its error in the thread's error information.
class RDRepository {
public:
    virtual ~RDRepository() = default;

    virtual plat::HResult getName(KTString&) = 0;
    // Lists the objects below the repository's name or a folder's identifier. An empty kind matches all.
    virtual plat::HResult query(const KTString& scope, const KTString& kind, std::vector<RDRepositoryObject>&) = 0;
    virtual plat::HResult createFolder(const KTString& scope, const KTString& description, KTString& identifier) = 0;
    virtual plat::HResult fetchObject(const KTString& identifier, RDRepositoryObject&) = 0;
    virtual plat::HResult resolve(const KTString& identifier, KTString& resolved) = 0;
};

// The process has at most one repository. Any thread may call these.
void setRepository(std::shared_ptr<RDRepository>);
KTResult<std::shared_ptr<RDRepository>> getRepositoryInterface(); // fails with repositoryMissing

KTCode mapRepositoryResult(plat::HResult);
// Records a failure in the error chain, with the component's description. It returns success for other results.
KTCode storeRepositoryError(plat::HResult);
