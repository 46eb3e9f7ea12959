/*
 * Keeps parameters, prompt groups and value sources in one list per kind, with two indexes of list
 * iterators, by URI and by name. Adding, renaming, removing and loading must keep the list and
 * both indexes in step. Lists are used because their iterators and addresses survive changes to
 * other objects. Removal runs down the references: a parameter's group is dropped when no
 * parameter names it, and then the group's source when no group does. Objects from a repository
 * are left out of this cleanup.
 */
#include "prompting/PromptManager.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/ktlib.h"
#include "messages/prompting.h"
#include "prompting/PromptRecordType.h"

PromptManager::PromptManager(std::function<void()> setModified)
    : m_setModified(std::move(setModified))
{
}

static bool isSame(const KTString& a, std::u16string_view b)
{
    return a.isEmpty() || b.empty() ? a.isEmpty() == b.empty() : a.equalsNoCase(b);
}

// --- Single objects

// The standard library compares texts of this kind unit by unit, and URIs begin alike.
static bool areSameUnits(std::u16string_view a, std::u16string_view b)
{
    return a.size() == b.size() && (a.empty() || std::memcmp(a.data(), b.data(), a.size() * sizeof(char16_t)) == 0);
}

// The quick scan compares exact units, so a miss proves nothing: a URI in other letter case is
// still found through the index.
template <typename T>
T* PromptManager::find(std::u16string_view uri)
{
    // Formulas look a parameter up for every record. Among few objects, that is quicker than to hash the long URI.
    constexpr std::size_t fewObjects = 8;
    if (objects<T>().size() <= fewObjects) {
        const auto same = std::ranges::find_if(objects<T>(), [&](const T& one) { return areSameUnits(one.uri, uri); });
        if (same != objects<T>().end())
            return &*same;
    }
    const auto found = byUri<T>().find(uri);
    return found == byUri<T>().end() ? nullptr : &*found->second;
}

// An object whose URI is exceptUri doesn't count, so that an update can keep its own name.
template <typename T>
bool PromptManager::isNameUnique(std::u16string_view name, std::u16string_view exceptUri) const
{
    const auto [first, last] = std::get<Index<T>>(m_byName).equal_range(name);
    return std::none_of(first, last, [&](const auto& entry) { return !isSame(entry.second->uri, exceptUri); });
}

// Numbers are doubled until one is free, then the gap is halved; used stays a taken number and
// unused a free one. If Sales and Sales 2 to Sales 5 exist, 2 and 4 are taken and 8 is free, then
// 6 is free and 5 taken, which gives Sales 6. Where the numbers have gaps, the result is free but
// need not be the lowest.
template <typename T>
KTString PromptManager::makeUniqueName(const KTString& name) const
{
    if (isNameUnique<T>(name))
        return name;
    auto addNumber = [&](std::uint32_t number) {
        KTString suffix;
        suffix.formatInt32u(number);
        return name + u" " + suffix;
    };
    // A file can have thousands of the same name, so the end of the numbers is found by halving.
    std::uint32_t used = 1;
    std::uint32_t unused = 2;
    while (!isNameUnique<T>(addNumber(unused)))
        used = std::exchange(unused, 2 * unused);
    while (unused - used > 1) {
        const std::uint32_t middle = used + (unused - used) / 2;
        (isNameUnique<T>(addNumber(middle)) ? unused : used) = middle;
    }
    return addNumber(unused);
}

// The object gets a new URI, whatever it came with.
template <typename T>
KTResult<T*> PromptManager::addObject(T object)
{
    if (!isNameUnique<T>(object.name))
        return KTRStoreError(codes::parameterComponentFailed, {}, object.name);
    object.uri = makeNewPromptObjectURI();
    // The object is built in a list of its own, so an exception leaves the manager as it was: undo
    // takes back the name entry if the URI entry can't be made. The final splice moves the node
    // without copying, so the iterators in both indexes stay valid.
    std::list<T> added;
    T& result = added.emplace_back(std::move(object));
    const auto name = byName<T>().emplace(result.name.view(), added.begin());
    KTAtEnd undo([&] { byName<T>().erase(name); });
    byUri<T>().emplace(result.uri.view(), added.begin());
    undo.dismiss();
    objects<T>().splice(objects<T>().end(), added);
    if (m_setModified)
        m_setModified();
    return &result;
}

template <typename T>
KTCode PromptManager::updateObject(T object)
{
    T* existing = find<T>(object.uri);
    if (!existing)
        return success;
    if (!isNameUnique<T>(object.name, object.uri))
        return KTRStoreError(codes::parameterComponentFailed, {}, object.name);
    // The renaming must come before the assignment, because the name entry is found through the
    // object's old name. Assigning in place keeps the object's address, and the URI entry remains
    // right because the URIs differ at most in case.
    rename(*existing, object.name);
    *existing = std::move(object);
    if (m_setModified)
        m_setModified();
    return success;
}

// Names can repeat after a rename or a load, so the entry is picked by the object's address.
template <typename T>
typename PromptManager::Index<T>::iterator PromptManager::findNameOf(const T& object)
{
    const auto [first, last] = byName<T>().equal_range(object.name.view());
    return std::find_if(first, last, [&](const auto& entry) { return &*entry.second == &object; });
}

// The object must still have the name it is indexed under; if its name was changed directly,
// findNameOf finds no entry to extract. Both copies are made first, so running out of memory for
// them changes nothing. Uniqueness is not checked and m_setModified is not called.
template <typename T>
void PromptManager::rename(T& object, const KTString& name)
{
    std::u16string key(name.view());
    KTString copy = name;
    auto entry = byName<T>().extract(findNameOf(object));
    entry.key() = std::move(key);
    byName<T>().insert(std::move(entry));
    object.name = std::move(copy);
}

template <typename T>
void PromptManager::removeEntry(std::u16string_view uri)
{
    const auto found = byUri<T>().find(uri);
    if (found == byUri<T>().end())
        return;
    // The iterator is copied before its entry goes. The object itself goes last, because
    // findNameOf still reads its name.
    const auto object = found->second;
    byUri<T>().erase(found);
    byName<T>().erase(findNameOf(*object));
    objects<T>().erase(object);
}

// --- Operations on related objects

Prompt* PromptManager::findPrompt(const PromptParameter& parameter)
{
    PromptGroup* group = find<PromptGroup>(parameter.groupUri);
    // A parameter without a binding uses the first prompt of its group.
    const std::int32_t index = parameter.binding ? parameter.binding->promptIndex : 0;
    if (!group || index < 0 || static_cast<std::size_t>(index) >= group->prompts.size())
        return nullptr;
    return &group->prompts[static_cast<std::size_t>(index)];
}

KTCode PromptManager::removeParameter(std::u16string_view uri)
{
    PromptParameter* parameter = find<PromptParameter>(uri);
    if (!parameter)
        return KTRStoreError(codes::parameterComponentFailed);
    // The group's URI is taken out before the parameter is destroyed. The cleanup has to come
    // after the removal, or the parameter would still count as a user of the group.
    const KTString groupUri = std::move(parameter->groupUri);
    removeEntry<PromptParameter>(uri);
    return cleanupPromptGroup(groupUri);
}

// Succeeds without a change if the URI is empty, from a repository, still in use or unknown.
KTCode PromptManager::cleanupPromptGroup(std::u16string_view uri)
{
    if (uri.empty() || isRepositoryUri(uri))
        return success;
    DiagnosticLogger log;
    if (log.isLoggingEnabled()) {
        log.InitDiagnosticLogger(u"cleanupPromptGroup");
        log.addInformation(u"promptGroupURI", uri);
    }
    if (std::ranges::any_of(getObjects<PromptParameter>(), [&](auto& one) { return isSame(one.groupUri, uri); })) {
        log.addInformation(u"Can not clean up old PromptGroup yet - there are other references.");
        return success;
    }
    PromptGroup* group = find<PromptGroup>(uri);
    if (!group)
        return success;
    // Copied because the source is cleaned up after the group is gone; as long as the group
    // exists, it counts as a user of its source.
    const KTString sourceUri = group->sourceUri;
    log.addInformation(u"oldLovURI", sourceUri);
    removeEntry<PromptGroup>(uri);
    cleanupLOVDataSource(sourceUri);
    return success;
}

void PromptManager::cleanupLOVDataSource(std::u16string_view uri)
{
    if (uri.empty() || isRepositoryUri(uri))
        return;
    DiagnosticLogger log;
    if (log.isLoggingEnabled()) {
        log.InitDiagnosticLogger(u"cleanupLOVDataSource");
        log.addInformation(u"oldLovURI", uri);
    }
    if (std::ranges::any_of(getObjects<PromptGroup>(), [&](auto& group) { return isSame(group.sourceUri, uri); }))
        log.addInformation(u"Can not clean up old LOV yet - there are other references.");
    else
        removeEntry<PromptValueSource>(uri);
}

// --- Storage

namespace {

// Wraps the objects of one kind as a single record, so that they can be written and read in one
// call.
template <typename T>
struct StoredObjects {
    std::vector<T> objects;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {stored<&StoredObjects::objects>("objects")};
        return {.type = PromptRecordType::objectList, .level = 1, .fields = fields};
    }
};

} // namespace

template <typename T>
KTCode PromptManager::saveObjects(KTFileBase& file) const
{
    const StoredObjects<T> stored {{getObjects<T>().begin(), getObjects<T>().end()}};
    const KTCode code = savePromptObjectToStream(stored, file);
    return code.failed() ? KTRStoreError(codes::promptStorageFailed, code) : success;
}

// Everything is read into a separate record first, so a failed load leaves the present objects
// alone. Stored URIs are kept, and repeated names are accepted without a check. After a successful
// load, earlier pointers to objects of this kind are invalid.
template <typename T>
KTCode PromptManager::loadObjects(KTFileBase& file)
{
    StoredObjects<T> stored;
    const KTCode code = loadPromptObjectFromStream(file, stored);
    if (code.failed())
        return KTRStoreError(codes::promptStorageFailed, code);
    clearObjects<T>();
    for (T& object : stored.objects) {
        const auto place = objects<T>().insert(objects<T>().end(), std::move(object));
        byUri<T>().emplace(place->uri.view(), place);
        byName<T>().emplace(place->name.view(), place);
    }
    return success;
}

// The indexes hold iterators into the list, so they are emptied before it.
template <typename T>
void PromptManager::clearObjects()
{
    byUri<T>().clear();
    byName<T>().clear();
    objects<T>().clear();
}

KTString PromptManager::dump() const
{
    KTString out;
    auto dumpAll = [&](std::u16string_view title, const auto& objects) {
        for (const auto& object : objects) {
            out += title;
            out += dumpRecord(object);
        }
    };
    dumpAll(u"Parameter\n", getObjects<PromptParameter>());
    dumpAll(u"PromptGroup\n", getObjects<PromptGroup>());
    dumpAll(u"LOVDS\n", getObjects<PromptValueSource>());
    return out;
}

// --- The three kinds

#define INSTANTIATE(T)                                                                                                 \
    template T* PromptManager::find<T>(std::u16string_view);                                                           \
    template bool PromptManager::isNameUnique<T>(std::u16string_view, std::u16string_view) const;                      \
    template KTString PromptManager::makeUniqueName<T>(const KTString&) const;                                         \
    template KTResult<T*> PromptManager::addObject(T);                                                                 \
    template KTCode PromptManager::updateObject(T);                                                                    \
    template void PromptManager::rename(T&, const KTString&);                                                          \
    template void PromptManager::clearObjects<T>();                                                                    \
    template void PromptManager::removeEntry<T>(std::u16string_view);                                                  \
    template KTCode PromptManager::saveObjects<T>(KTFileBase&) const;                                                  \
    template KTCode PromptManager::loadObjects<T>(KTFileBase&);
// The templates are defined in this source file, so other files can link just to what is
// instantiated here. A further kind needs its own line, besides its places in the tuples of the
// class.
INSTANTIATE(PromptParameter)
INSTANTIATE(PromptGroup)
INSTANTIATE(PromptValueSource)
#undef INSTANTIATE
