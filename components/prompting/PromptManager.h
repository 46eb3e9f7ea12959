#pragma once

#include "prompting/PromptObjects.h"

#include <list>
#include <tuple>

class KTFileBase;

// The prompting objects of one report definition, each under a URI of its own. Parameters name their group, groups the
// source of their values; what nothing names any more goes with the last one that did.
//
// The operations below exist for PromptParameter, PromptGroup and PromptValueSource. Objects stay where they are until
// they are removed. URIs and names are compared without regard to case.
class PromptManager {
public:
    explicit PromptManager(std::function<void()> setModified = {}); // tells the report of new objects
    PromptManager(const PromptManager&) = delete;
    PromptManager& operator=(const PromptManager&) = delete;

    template <typename T>
    const std::list<T>& getObjects() const
    {
        return std::get<std::list<T>>(m_objects);
    }
    template <typename T>
    T* find(std::u16string_view uri); // null when there is none
    template <typename T>
    bool isNameUnique(std::u16string_view name, std::u16string_view exceptUri = {}) const;
    template <typename T>
    KTString makeUniqueName(const KTString& name) const; // the name itself while it is free

    // An error when another object of the kind has the name.
    template <typename T>
    KTResult<T*> addObject(T);
    template <typename T>
    KTCode updateObject(T); // gives the object with that URI this content. An unknown URI changes nothing
    template <typename T>
    void removeEntry(std::u16string_view uri);

    // --- What belongs together
    // The prompt that asks for the parameter; null when one of them is missing.
    Prompt* findPrompt(const PromptParameter&);
    KTCode removeParameter(std::u16string_view uri); // and its group, when no other parameter names it
    KTCode cleanupPromptGroup(std::u16string_view uri);
    void cleanupLOVDataSource(std::u16string_view uri);
    // Looks for the parameter in the managers of the report and its subreports, in that order.
    static KTCode updatePromptGroup(
        std::span<PromptManager* const>, std::u16string_view parameterUri, const KTString& groupUri);
    KTCode setParameterBinding(std::u16string_view parameterUri, const PromptBinding&);

    // --- Storage: a record of the report definition, and a stream in the storage of its document
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&); // recordNotFound for a report without any of these, and then there are none
    // The objects of one kind by themselves.
    template <typename T>
    KTCode saveObjects(KTFileBase&) const;
    template <typename T>
    KTCode loadObjects(KTFileBase&); // in place of those that are there
    KTString dump() const;

private:
    struct Place { // of a compressed block in the stream; 0 and 0 for no objects
        std::uint32_t offset = 0;
        std::uint32_t length = 0;

        KTCode store(KTRecordArchive&) const;
        KTCode load(KTRecordArchive&);
    };
    struct Places;
    template <typename T>
    KTCode storeBlock(KTFileBase& stream, const KTRecordArchive&, Place&) const;
    template <typename T>
    KTCode loadBlock(KTFileBase& stream, const KTRecordArchive&, const Place&);
    template <typename T>
    std::list<T>& objects()
    {
        return std::get<std::list<T>>(m_objects);
    }

    std::function<void()> m_setModified;
    std::tuple<std::list<PromptParameter>, std::list<PromptGroup>, std::list<PromptValueSource>> m_objects;
};
