#pragma once

#include "platform/files/TextKeys.h"
#include "prompting/PromptObjects.h"

#include <list>
#include <tuple>

class KTFileBase;

// The prompting objects of one report definition, each under its own URI. A parameter refers to its group, and a group
// to the source of its values. A group or source is removed with the last object that refers to it.
//
// The templates below exist for PromptParameter, PromptGroup and PromptValueSource. An object keeps its address until
// it is removed. URIs and names are compared without regard to case.
class PromptManager {
public:
    explicit PromptManager(std::function<void()> setModified = {}); // called when an object is added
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
    KTString makeUniqueName(const KTString& name) const; // returns the name itself if it is unused

    // Fails if another object of the same kind has that name.
    template <typename T>
    KTResult<T*> addObject(T);
    template <typename T>
    KTCode updateObject(T); // replaces the object with the same URI; does nothing for an unknown URI
    template <typename T>
    void rename(T&, const KTString& name); // an object of this manager; the name may be in use
    template <typename T>
    void removeEntry(std::u16string_view uri);

    // --- Operations on related objects
    // Returns the prompt that asks for the parameter, or null if its group or prompt is missing.
    Prompt* findPrompt(const PromptParameter&);
    KTCode removeParameter(std::u16string_view uri); // also removes its group if no other parameter uses it
    KTCode cleanupPromptGroup(std::u16string_view uri);
    void cleanupLOVDataSource(std::u16string_view uri);

    // --- Storage: a record of the report definition, and a stream in the storage of its document
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&); // returns recordNotFound and stays empty if the report has no such record
    // Save and load all objects of one kind.
    template <typename T>
    KTCode saveObjects(KTFileBase&) const;
    template <typename T>
    KTCode loadObjects(KTFileBase&); // replaces the existing ones
    KTString dump() const;

    // --- For designers
    // Looks for the parameter in the managers of the report and its subreports, in that order.
    static KTCode updatePromptGroup(
        std::span<PromptManager* const>, std::u16string_view parameterUri, const KTString& groupUri);
    KTCode setParameterBinding(std::u16string_view parameterUri, const PromptBinding&);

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

    template <typename T>
    using Index = std::unordered_multimap<std::u16string, typename std::list<T>::iterator, plat::HashIgnoringCase,
        plat::EqualIgnoringCase>;
    using Indexes = std::tuple<Index<PromptParameter>, Index<PromptGroup>, Index<PromptValueSource>>;
    template <typename T>
    Index<T>& byUri()
    {
        return std::get<Index<T>>(m_byUri);
    }
    template <typename T>
    Index<T>& byName()
    {
        return std::get<Index<T>>(m_byName);
    }
    template <typename T>
    typename Index<T>::iterator findNameOf(const T&);
    template <typename T>
    void clearObjects();

    std::function<void()> m_setModified;
    std::tuple<std::list<PromptParameter>, std::list<PromptGroup>, std::list<PromptValueSource>> m_objects;
    Indexes m_byUri;
    Indexes m_byName;
};
