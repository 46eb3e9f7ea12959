/*
 * Offers a host one static object whose methods forward to the module's own functions for error
 * information, tokens, type conversion and the user interface. The object has no state of its own.
 */
#include "platform/com/ModuleServices.h"

#include "platform/com/VariantConversion.h"
#include "platform/system/UserInterface.h"

namespace plat {

namespace {

// Lives as long as the module, so nobody counts.
class ModuleServices final : public IModuleServices {
    HResult queryInterface(const Guid& id, void** out) override
    {
        // An unknown id stores null, so the caller is not left with a stale pointer. `out` itself
        // must not be null.
        const bool known = id == IUnknown::iid || id == IModuleServices::iid;
        *out = known ? this : nullptr;
        return known ? S_OK : E_NOINTERFACE;
    }
    std::uint32_t addRef() override { return 1; }
    std::uint32_t release() override { return 1; }

    Ref<IErrorInfo> takeErrorInfo() override { return getErrorInfo(); }
    std::uint32_t tokenOf(void* pointer, tokens::Kind kind) override { return tokens::of(pointer, kind); }
    void* findToken(std::uint32_t number, tokens::Kind kind) override { return tokens::find(number, kind); }
    void forgetToken(void* pointer, tokens::Kind kind) override { tokens::forget(pointer, kind); }
    // The qualifier is needed: a plain changeType would find this method and call itself without
    // end.
    HResult changeType(Variant& value, VariantType type) override { return plat::changeType(value, type); }
    void setUserInterface(UserInterface* chosen) override { plat::setUserInterface(chosen); }
};

} // namespace

IModuleServices& getModuleServices()
{
    // Constructed on the first call; the language makes other threads wait until that is done.
    static ModuleServices services;
    return services;
}

} // namespace plat
