#pragma once

#include "platform/com/Guid.h"
#include "platform/com/Result.h"

#include <type_traits>
#include <utility>

namespace plat {

// The base of every interface. Each interface has its id in a static member `iid`. A caller that receives an interface
// through an output parameter must release it, which `Ref` does.
struct IUnknown {
    static constexpr Guid iid {"{00000000-0000-0000-C000-000000000046}"};

    virtual HResult queryInterface(const Guid& id, void** out) = 0;
    virtual std::uint32_t addRef() = 0;
    virtual std::uint32_t release() = 0; // Objects with a fixed lifetime always return 1.

protected:
    ~IUnknown() = default;
};

// Holds one reference on an interface, or none.
template <typename T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) { }
    Ref(T* object)
        : m_object(object)
    {
        if (m_object)
            m_object->addRef();
    }
    Ref(const Ref& other)
        : Ref(other.m_object)
    {
    }
    Ref(Ref&& other) noexcept
        : m_object(std::exchange(other.m_object, nullptr))
    {
    }
    template <typename U>
    Ref(const Ref<U>& other) requires std::is_convertible_v<U*, T*> : Ref(other.get())
    {
    }
    ~Ref()
    {
        if (m_object)
            m_object->release();
    }
    Ref& operator=(Ref other) noexcept
    {
        std::swap(m_object, other.m_object);
        return *this;
    }

    // Takes over a reference that the caller already holds.
    static Ref adopt(T* object)
    {
        Ref result;
        result.m_object = object;
        return result;
    }

    T* get() const { return m_object; }
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }

    // Transfers the reference to the caller.
    [[nodiscard]] T* detach() { return std::exchange(m_object, nullptr); }

    // Releases the current object and returns the address of the pointer, for use as an output parameter.
    T** out()
    {
        *this = nullptr;
        return &m_object;
    }
    void** outUntyped() { return reinterpret_cast<void**>(out()); }

private:
    T* m_object = nullptr;
};

template <typename T, typename U>
bool operator==(const Ref<T>& a, const Ref<U>& b)
{
    return a.get() == b.get();
}

// Returns the object's interface T, or null.
template <typename T>
Ref<T> query(IUnknown* object)
{
    Ref<T> result;
    if (object && failed(object->queryInterface(T::iid, result.outUntyped())))
        return nullptr;
    return result;
}

} // namespace plat
