/*
 * Offers a component whose calls fail on purpose, with an error text chosen by the caller. A host
 * asks DllGetClassObject for the class, which first registers the table of components and then
 * looks the class up. Each invoke on an object fires an event, takes the result from its sinks and
 * leaves error information behind.
 */
#include "platform/com/Components.h"
#include "platform/com/Connections.h"
#include "platform/com/ErrorInfo.h"

using namespace plat;

// Raises an event for each member that is called, and fails.
class Sample final : public Implements<Object, IDispatch> {
    HResult getIDsOfNames(std::span<const std::u16string_view> names, std::int32_t* ids) override
    {
        // Each name gets the same number 1, and the caller's array must have room for all names.
        std::fill_n(ids, names.size(), 1);
        return S_OK;
    }
    HResult invoke(std::int32_t id, CallKind, const DispatchArguments& arguments, Variant* result, ExceptionInfo*,
        std::uint32_t*) override
    {
        Variant answer;
        // Sinks write into "answer" through the reference, so the event has to be fired before the
        // answer is moved into the result.
        m_events.fire(id, std::array {Variant::reference(answer)});
        *result = std::move(answer);
        // The first argument has to be a text, since it becomes the description of the error.
        setErrorInfo(makeErrorInfo(IDispatch::iid, *arguments.values.front().getIf<Bstr>()));
        return E_FAIL;
    }

    ConnectionPoint m_events {*this, IDispatch::iid, ConnectionPoint::Sinks::dispatch};
};

#define EXPORTED extern "C" __attribute__((visibility("default")))

static constexpr Component components[] = {{Guid("{00000007-1111-1111-1111-111111111111}"), createComponent<Sample>}};

EXPORTED HResult DllGetClassObject(const Guid& classId, const Guid& interfaceId, void** out)
{
    plat::registerComponents(components);
    return getClassObject(classId, interfaceId, out);
}

EXPORTED HResult DllCanUnloadNow() { return canUnloadModule(); }
