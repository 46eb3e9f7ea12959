/*
 * Answers as a repository from memory, with the object held in `function`. A caller gets the
 * identifier "folder" from createFolder and finds the object by passing that to query as the
 * scope. Tests change `function` between calls to give the repository new content.
 */
#pragma once

#include "reportdef/designers/repository/RDRepository.h"

// A repository with one object, at first a custom function. Its folder doesn't exist yet.
class TestRepository final : public RDRepository {
public:
    plat::HResult getName(KTString& name) override
    {
        name = u"Shared";
        return plat::S_OK;
    }
    plat::HResult query(const KTString& scope, const KTString&, std::vector<RDRepositoryObject>& found) override
    {
        // In another scope the search still succeeds, but leaves `found` as it came.
        if (scope == u"folder")
            found = {function};
        return plat::S_OK;
    }
    plat::HResult createFolder(const KTString&, const KTString&, KTString& identifier) override
    {
        identifier = u"folder";
        return plat::S_OK;
    }
    plat::HResult fetchObject(const KTString&, RDRepositoryObject& object) override
    {
        object = function;
        return plat::S_OK;
    }
    plat::HResult resolve(const KTString&, KTString&) override { return plat::E_ABORT; }

    RDRepositoryObject function {
        .name = u"Twice",
        .identifier = u"42",
        .exposedInExperts = u"TRUE",
        .arguments = {{u"a number", {u"1"}}},
        .syntaxCode = 1,
        .formulaText = u"Function (numberVar x) x * 2",
    };
};
