#pragma once

#include "reportdef/containers/Forward.h"
#include "reportdef/designers/repository/RDRepository.h"

// One batch of work with the repository's custom functions. It looks up their folder and lists it at most once.
class FLRepositoryContext {
public:
    // Gives the report's function of that name the repository's definition, and links it. A missing one is created.
    KTResult<RDCustomFunctionFieldDefinition*> loadForField(RDReportDefinition&, const KTString& functionName);
    // Fails with repositoryMissing when there is no repository.
    KTCode connect();

private:
    KTResult<KTString> findDefaultFolder(); // creates a missing one
    KTCode listFunctions();
    KTResult<RDRepositoryObject> fetchFunction(const KTString& name);

    std::shared_ptr<RDRepository> m_repository;
    KTString m_repositoryName;
    std::optional<std::vector<RDRepositoryObject>> m_functions;
};

// Brings the report's linked custom functions up to date, and returns whether any of them changed. The first failure
// ends the refresh.
KTResult<bool> refreshRepositoryFunctions(RDReportDefinition&);
KTString resolveRepositoryIdentifier(const KTString&); // empty after any failure
