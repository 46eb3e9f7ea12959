#pragma once

#include "ktlib/base/KTString.h"

class KTNamedObjectWithProxy;
class KTObjectName;
class KTObjectNameManager;

using KTObjectNames = std::multimap<std::u16string, KTObjectName*>; // by the name in lower case

// The name of an object. Names are unique within their manager without regard to letter case; only those from files are
// taken as they are. The manager forgets the name when the object is destroyed.
class KTObjectName {
public:
    // An object without a name gets a default one, if it belongs to a document and has a kind name: "Line1", "Line2", …
    const KTString& getName();
    bool isNamed(std::u16string_view text) const { return m_name.equalsNoCase(text); }
    bool setName(std::u16string_view text); // false for a name that another object has
    void internalSetName(KTString name); // without a check, for loading
    void enlist(KTObjectNameManager*); // moves the name to this manager; an empty name is not listed

    // The manager of the object's document; null for an object outside any document.
    virtual KTObjectNameManager* getNameManager() const = 0;
    virtual KTString getKindName() const = 0; // the beginning of default names; may be empty

protected:
    explicit KTObjectName(KTNamedObjectWithProxy& object)
        : m_object(object)
    {
    }
    KTObjectName(const KTObjectName&) = delete;
    KTObjectName& operator=(const KTObjectName&) = delete;
    virtual ~KTObjectName() { enlist(nullptr); }

private:
    friend class KTObjectNameManager;

    void enlistAs(KTString& name, KTObjectNameManager*); // swaps the names

    KTNamedObjectWithProxy& m_object;
    KTString m_name;
    KTObjectNameManager* m_manager = nullptr; // lists the name; null for an object without one
    KTObjectName* m_previous = nullptr; // in the manager's list
    KTObjectName* m_next = nullptr;
    KTObjectNames::iterator m_place; // in the manager's index, if there is one
};

// The names of a document's objects. The objects may outlive it. Most reports are opened and printed without a look for
// any name, so the index of them is made for the first one.
class KTObjectNameManager {
public:
    KTObjectNameManager() = default;
    KTObjectNameManager(const KTObjectNameManager&) = delete;
    KTObjectNameManager& operator=(const KTObjectNameManager&) = delete;
    ~KTObjectNameManager();

    KTNamedObjectWithProxy* lookupNamedObject(std::u16string_view name); // the first, if several match
    KTString makeDefaultName(std::u16string_view prefix); // with the first free number from 1

private:
    friend class KTObjectName;

    void add(KTObjectName&);
    void remove(KTObjectName&);
    KTObjectNames& getIndex();

    KTObjectName* m_first = nullptr; // in the order in which they were named
    KTObjectName* m_last = nullptr;
    std::optional<KTObjectNames> m_index;
    std::map<std::u16string, std::int32_t> m_takenNumbers; // by prefix: numbers up to this are taken
};
