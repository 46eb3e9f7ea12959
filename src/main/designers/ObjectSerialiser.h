#pragma once

#include "platform/com/Unknown.h"

// Two outside components write the objects of other components: a serialiser, and the factory that it is given.
// Neither is shipped with the engine. The interfaces have only the members that the engine calls.

struct ISerialisable : plat::IUnknown {
    static constexpr plat::Guid iid {"{A211BBC5-13A2-4FCF-8B8E-B606C8BBD577}"};

protected:
    ~ISerialisable() = default;
};

struct ISerialiserFactory : plat::IUnknown {
    static constexpr plat::Guid classId {"{EC13B358-0B91-41CF-85DB-4A42A687D6C1}"};
    static constexpr plat::Guid iid {"{FBCC73B4-B3F6-11D4-9E2E-00902741EE80}"};

protected:
    ~ISerialiserFactory() = default;
};

struct IObjectSerialiser : plat::IUnknown {
    static constexpr plat::Guid classId {"{D2050A91-4B30-4AE3-B072-2043E880CB11}"};
    static constexpr plat::Guid iid {"{07B984B5-4482-4FAE-878F-57118A1DF643}"};

    virtual plat::HResult write(ISerialisable& object, std::int32_t options, std::int32_t target) = 0;
    virtual plat::HResult setFactory(ISerialiserFactory& factory) = 0;

protected:
    ~IObjectSerialiser() = default;
};

// Creates the two components and has them write the object. `target` is passed on as it is. Without the components it
// returns REGDB_E_CLASSNOTREG, and for an object that can't be written E_UNEXPECTED.
plat::HResult serialiseObject(plat::IUnknown& object, std::int32_t target);
