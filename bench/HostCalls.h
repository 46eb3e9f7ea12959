/*
 * Drives the engine as a late-bound host program would: newReport gets the application object from
 * its class factory and asks it for a report, and call reaches members by name.
 */
#pragma once

#include "interfaces/All.h"
#include "lumo/Server.h"
#include "platform/com/ClassFactory.h"
#include "platform/com/Variant.h"

#include <cstdlib>
#include <vector>

using namespace plat;

// Calls a member by name, and ends the program when it fails.
inline Variant call(const Variant& object, std::u16string_view member, const std::vector<Variant>& arguments = {},
    CallKind kind = CallKind::method | CallKind::get)
{
    Variant result;
    if (failed(callByName(**object.getIf<Ref<IDispatch>>(), member, kind, arguments, &result)))
        std::abort();
    return result;
}

inline Variant newReport()
{
    // Released when the function returns; the report in the result stays.
    Ref<IClassFactory> factory;
    Ref<IDispatch> application;
    if (failed(getEngineClassObject(classes::Application, IClassFactory::iid, factory.outUntyped()))
        || failed(factory->createInstance(nullptr, IDispatch::iid, application.outUntyped())))
        std::abort();
    return call(application, u"NewReport");
}

// One char becomes one UTF-16 unit, which is right for ASCII alone.
inline std::u16string widen(const std::string& ascii) { return {ascii.begin(), ascii.end()}; }
