/*
 * Calls an outside object's members by name through IDispatch and turns the answers into the
 * engine's types. Reads, writes and collection calls go through invoke, which records a failure in
 * the result that runExchange owns and every wrapper made from the first one refers to. Because
 * that result lives on runExchange's stack, no wrapper may be kept after the work function
 * returns.
 */
#include "reportdef/designers/interchange/RDModelObject.h"

#include "platform/com/Components.h"

void RDModelObject::fail(plat::HResult result) const
{
    // A later failure never replaces the first, so the caller of runExchange gets the original
    // cause.
    if (!hasFailed() && plat::failed(result))
        m_result = result;
}

bool RDModelObject::hasMember(std::u16string_view name) const
{
    std::int32_t id = 0;
    // A name that isn't found is an answer here, not a failure, so the shared result stays as it
    // was.
    return *this && !plat::failed(m_object->getIDsOfNames({&name, 1}, &id));
}

RDModelObject RDModelObject::create(const plat::Guid& classId) const
{
    plat::Ref<plat::IDispatch> object;
    if (!hasFailed())
        fail(plat::createInstance(classId, nullptr, plat::IDispatch::iid, object.outUntyped()));
    return {std::move(object), m_result};
}

plat::Variant RDModelObject::invoke(
    std::u16string_view name, plat::CallKind kind, const std::vector<plat::Variant>& arguments) const
{
    plat::Variant value;
    // Calling a member of a null object fails the whole exchange. Code that allows for a missing
    // object must test it first, as getItems does.
    if (!m_object)
        fail(plat::E_FAIL);
    if (hasFailed())
        return value;
    plat::ExceptionInfo exception;
    const plat::HResult result = callByName(*m_object, name, kind, arguments, &value, &exception);
    // DISP_E_EXCEPTION only says that the member raised an error, so the member's own code is
    // preferred if it is a failure.
    fail(result == plat::DISP_E_EXCEPTION && plat::failed(exception.code) ? exception.code : result);
    return value;
}

RDModelObject RDModelObject::wrap(const plat::Variant& value) const
{
    const auto* object = value.getIf<plat::Ref<plat::IDispatch>>();
    return {object ? *object : nullptr, m_result};
}

void RDModelObject::get(std::u16string_view name, bool& target) const
{
    if (const auto flag = read<plat::VariantBool>(name))
        target = flag->value == plat::VariantBool(true).value;
}

void RDModelObject::get(std::u16string_view name, KTString& target) const
{
    if (const auto text = read<plat::Bstr>(name))
        target = text->view();
}

RDModelObject RDModelObject::getOrCreateObject(std::u16string_view name, const plat::Guid& classId) const
{
    if (RDModelObject object = getObject(name))
        return object;
    RDModelObject object = create(classId);
    put(name, object);
    return object;
}

std::vector<RDModelObject> RDModelObject::getItems() const
{
    std::int32_t count = 0;
    if (*this)
        get(u"Count", count);
    std::vector<RDModelObject> items;
    // A failure part-way gives a shortened list. Callers must therefore check hasFailed before
    // they take the list's length as a reason to remove something.
    for (std::int32_t index = 0; index < count && !hasFailed(); ++index)
        items.push_back(getItem(index));
    return items;
}

void RDModelObject::putItem(std::int32_t index, const RDModelObject& item) const
{
    invoke(u"Item", plat::CallKind::put, {index, item.m_object});
}

void RDModelObject::add(const RDModelObject& item) const { invoke(u"Add", plat::CallKind::method, {item.m_object}); }

plat::HResult runExchange(
    plat::IDispatch* object, plat::HResult withoutObject, const std::function<void(const RDModelObject&)>& work)
{
    if (!object)
        return withoutObject;
    plat::HResult result = plat::S_OK;
    work(RDModelObject(object, result));
    return result;
}
