#pragma once

#include "platform/com/Bstr.h"
#include "platform/com/StructuredStorage.h"

#include <cstdint>

// The interfaces through which containers and script hosts use an object. Upper layers implement them.
namespace plat {

struct ITypeInfo;

struct IPersist : IUnknown {
    static constexpr Guid iid {"{0000010C-0000-0000-C000-000000000046}"};

    virtual Guid getClassId() = 0;

protected:
    ~IPersist() = default;
};

struct IPersistStorage : IPersist {
    static constexpr Guid iid {"{0000010A-0000-0000-C000-000000000046}"};

    virtual HResult isDirty() = 0; // S_OK or S_FALSE
    // Only one of these may be called, once. Further calls return CO_E_ALREADYINITIALIZED.
    virtual HResult initNew(IStorage* storage) = 0;
    virtual HResult load(IStorage* storage) = 0;
    virtual HResult save(IStorage* storage, bool sameAsLoad) = 0;
    virtual HResult saveCompleted(IStorage* storage) = 0;
    virtual HResult handsOffStorage() = 0;

protected:
    ~IPersistStorage() = default;
};

struct IPersistStreamInit : IPersist {
    static constexpr Guid iid {"{7FD52380-4E07-101B-AE2D-08002B2EC713}"};

    virtual HResult isDirty() = 0;
    virtual HResult initNew() = 0;
    virtual HResult load(IStream* stream) = 0;
    virtual HResult save(IStream* stream, bool clearDirty) = 0;
    virtual HResult getSizeMax(std::uint64_t& size) = 0; // a save writes no more bytes than this

protected:
    ~IPersistStreamInit() = default;
};

// The site in a container that shows an object. It has no methods; the object only stores it for the container.
struct IOleClientSite : IUnknown {
    static constexpr Guid iid {"{00000118-0000-0000-C000-000000000046}"};

protected:
    ~IOleClientSite() = default;
};

// An object that a container embeds. There are no monikers, data objects, palettes or advise sinks on this platform,
// so such arguments are plain objects.
struct IOleObject : IUnknown {
    static constexpr Guid iid {"{00000112-0000-0000-C000-000000000046}"};

    virtual HResult setClientSite(IOleClientSite* site) = 0;
    virtual HResult getClientSite(Ref<IOleClientSite>& out) = 0;
    virtual Guid getUserClassId() = 0;

    // The defaults are those of an object that is never shown or edited in its container.
    virtual HResult update() { return S_OK; }
    virtual HResult isUpToDate() { return S_OK; }
    virtual HResult setColorScheme(IUnknown* /*palette*/) { return S_OK; }
    virtual HResult getClipboardData(Ref<IUnknown>& data)
    {
        data = nullptr;
        return E_NOTIMPL;
    }
    virtual HResult setHostNames(std::u16string_view /*program*/, std::u16string_view /*document*/)
    {
        return E_NOTIMPL;
    }
    virtual HResult close(std::uint32_t /*saveOption*/) { return E_NOTIMPL; }
    virtual HResult setMoniker(std::uint32_t /*which*/, IUnknown* /*moniker*/) { return E_NOTIMPL; }
    virtual HResult getMoniker(std::uint32_t /*which*/, Ref<IUnknown>& /*moniker*/) { return E_NOTIMPL; }
    virtual HResult initFromData(IUnknown* /*data*/) { return E_NOTIMPL; }
    virtual HResult doVerb(std::int32_t /*verb*/, IOleClientSite* /*site*/) { return E_NOTIMPL; }
    virtual HResult enumVerbs(Ref<IUnknown>& /*verbs*/) { return E_NOTIMPL; }
    virtual HResult getUserType(std::uint32_t /*form*/, Bstr& /*name*/) { return E_NOTIMPL; }
    virtual HResult setExtent(std::int32_t /*width*/, std::int32_t /*height*/) { return E_NOTIMPL; }
    virtual HResult getExtent(std::int32_t& /*width*/, std::int32_t& /*height*/) { return E_NOTIMPL; }
    virtual HResult advise(IUnknown* /*sink*/, std::uint32_t& /*cookie*/) { return E_NOTIMPL; }
    virtual HResult unadvise(std::uint32_t /*cookie*/) { return E_NOTIMPL; }
    virtual HResult enumAdvise(Ref<IUnknown>& /*connections*/) { return E_NOTIMPL; }
    virtual HResult getMiscStatus(std::uint32_t& /*status*/) { return E_NOTIMPL; }

protected:
    ~IOleObject() = default;
};

struct IProvideClassInfo : IUnknown {
    static constexpr Guid iid {"{B196B283-BAB4-101A-B69C-00AA00341D07}"};

    virtual HResult getClassInfo(Ref<ITypeInfo>& out) = 0;

protected:
    ~IProvideClassInfo() = default;
};

// Describes the class of an object whose members change at run time.
struct IProvideDynamicClassInfo : IProvideClassInfo {
    static constexpr Guid iid {"{468CFB80-B4F9-11CF-80DD-00AA00614895}"};

    // Both may be null. The cookie changes whenever the members do.
    virtual HResult getDynamicClassInfo(Ref<ITypeInfo>* out, std::uint32_t* cookie) = 0;
    virtual HResult freezeShape() = 0;

protected:
    ~IProvideDynamicClassInfo() = default;
};

} // namespace plat
