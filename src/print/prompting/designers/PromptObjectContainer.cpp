/*
 * Lists, adds, updates and looks up the parameters, prompt groups and value sources of a report's
 * PromptManager. A kind given by name or enum becomes a template argument through
 * withObjectOfKind, while a PromptObject brings its type along through std::visit. The container
 * and the resolver keep no objects of their own, only a reference to the manager, which must
 * outlive them. Adding a parameter also involves the field manager, and the parameter is removed
 * again when no field takes its key.
 */
#include "print/prompting/designers/PromptObjectContainer.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "prompting/PromptManager.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

KTResult<PromptObjectKind> promptTypeNameToKind(std::u16string_view name)
{
    // The index of a name is cast to the enum, so the names must stay in the order of
    // PromptObjectKind: "LOVDS" is at index 2, which is listOfValuesSource. The comparison is
    // exact, so "parameter" in lower case fails.
    static constexpr std::u16string_view names[] = {u"Parameter", u"PromptGroup", u"LOVDS"};
    auto found = std::ranges::find(names, name);
    if (found == std::end(names))
        return KTRStoreError(codes::parameterComponentFailed, {}, name);
    return static_cast<PromptObjectKind>(found - names);
}

// Calls `work` with an empty object of the kind.
template <typename Work>
static auto withObjectOfKind(PromptObjectKind kind, Work work)
{
    // The object only carries its type into a generic lambda. The return type is deduced, so
    // `work` must return the same type for all three kinds.
    if (kind == PromptObjectKind::parameter)
        return work(PromptParameter());
    return kind == PromptObjectKind::promptGroup ? work(PromptGroup()) : work(PromptValueSource());
}

PromptObjectContainer::PromptObjectContainer(RDReportDefinition& report)
    : m_report(report)
    , m_prompts(*report.getPromptManager())
{
}

static std::vector<PromptObjectRef> listPromptObjects(PromptManager& prompts)
{
    // The manager lists const objects, so each is looked up again by its URI to get a pointer
    // through which callers can change it.
    std::vector<PromptObjectRef> all;
    auto addAll = [&]<typename T>(const std::list<T>& objects) {
        for (const T& object : objects)
            all.emplace_back(prompts.find<T>(object.uri));
    };
    addAll(prompts.getObjects<PromptParameter>());
    addAll(prompts.getObjects<PromptGroup>());
    addAll(prompts.getObjects<PromptValueSource>());
    return all;
}

std::size_t PromptObjectContainer::getCount() const { return listPromptObjects(m_prompts).size(); }

KTResult<PromptObjectRef> PromptObjectContainer::getItem(std::size_t index) const
{
    // The list is built anew on each call, so an index is good only until the objects change. With
    // two parameters the first group is at 2, and at 3 once a third parameter is listed.
    std::vector<PromptObjectRef> all = listPromptObjects(m_prompts);
    if (index >= all.size())
        return KTRStoreError(codes::parameterComponentFailed);
    return all[index];
}

KTResult<KTString> PromptObjectContainer::add(PromptObject object)
{
    auto addOne = [&](auto& one) -> KTResult<KTString> { return TRY(m_prompts.addObject(std::move(one)))->uri; };
    KTString uri = TRY(std::visit(addOne, object));
    // The visit has moved the contents out, but the variant still holds the same alternative, so
    // this test remains valid.
    if (!std::holds_alternative<PromptParameter>(object))
        return uri;
    // A field of that name may exist already, with a parameter of its own.
    KTResult<RDPromptingVarFieldDefinition*> field = m_report.getFieldManager().addPromptingVarFieldForKey(uri);
    if (field.succeeded() && (*field)->getPromptManagerKey() == uri)
        return uri;
    // Otherwise the manager would keep a parameter that has no field in the report.
    m_prompts.removeEntry<PromptParameter>(uri);
    return KTRStoreError(codes::parameterComponentFailed, field.code());
}

KTCode PromptObjectContainer::update(PromptObject object)
{
    auto updateOne = [&]<typename T>(T& one) {
        return m_prompts.find<T>(one.uri) ? m_prompts.updateObject(std::move(one))
                                          : KTRStoreError(codes::parameterComponentFailed, {}, one.uri);
    };
    return std::visit(updateOne, object);
}

bool PromptObjectContainer::isNameUnique(std::u16string_view name, PromptObjectKind kind) const
{
    return withObjectOfKind(kind, [&]<typename T>(const T&) { return m_prompts.isNameUnique<T>(name); });
}

RDPromptObjectResolver::RDPromptObjectResolver(const RDReportDocument& document)
    : m_prompts(*document.getDefinition().getPromptManager())
{
}

KTResult<PromptObjectRef> RDPromptObjectResolver::resolveURI(
    std::u16string_view uri, std::u16string_view typeName) const
{
    auto resolve = [&]<typename T>(const T&) -> KTResult<PromptObjectRef> {
        if (T* object = uri.empty() || uri == invalidPromptUri ? nullptr : m_prompts.find<T>(uri))
            return PromptObjectRef(object);
        return KTRStoreError(codes::parameterComponentFailed, {}, uri);
    };
    // An unknown type name fails here, before the URI is looked at.
    return withObjectOfKind(TRY(promptTypeNameToKind(typeName)), resolve);
}
