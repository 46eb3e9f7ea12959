#pragma once

#include "platform/com/Unknown.h"

#include <atomic>
#include <thread>

namespace plat {

class ConnectionPoint;

// Marks objects that any thread may call. All other objects belong to the thread that created them; builds with
// assertions check this.
struct FreeThreaded : IUnknown {
    static constexpr Guid iid {"{5E2F6C1A-9B0D-4C63-8E57-2D1A7F94B3C0}"};

protected:
    ~FreeThreaded() = default;
};

// The base class of objects that implement interfaces. All interfaces of an object share one reference count and one
// identity: two pointers refer to the same object if their IUnknown pointers are equal. Derive through `Implements`,
// which adds the interfaces.
//
// The count starts at 0, and the object is destroyed when its last reference is released. makeObject() creates an
// object and takes the first reference.
class Object {
public:
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    // The interfaces forward to these methods. A class may redirect them, or also count references on another object.
    virtual std::uint32_t externalAddRef();
    virtual std::uint32_t externalRelease();
    virtual HResult externalQueryInterface(const Guid& id, void** out);

    Ref<IUnknown> getIdentity() { return &m_identity; }
    // Aggregates this object into another one, which from now on handles its queries and reference counting. The outer
    // object owns it through the returned identity, the only interface that still uses the inner count.
    Ref<IUnknown> joinOuter(IUnknown& outer);

protected:
    Object();
    virtual ~Object();

    // Asserts that the calling thread is the one that created the object.
    void checkThread() const;
    // Returns the interface without adding a reference, or null.
    virtual void* findInterface(const Guid& id);
    // Called when the last reference is released. Objects that have another owner override this.
    virtual void onFinalRelease();

private:
    friend class ConnectionPoint;

    struct Identity final : IUnknown {
        explicit Identity(Object& its)
            : object(its)
        {
        }
        HResult queryInterface(const Guid& id, void** out) override;
        std::uint32_t addRef() override;
        std::uint32_t release() override;

        Object& object;
    };

    std::uint32_t addOwnRef();
    std::uint32_t releaseOwnRef();
    HResult queryOwnInterface(const Guid& id, void** out);

    Identity m_identity {*this};
    IUnknown* m_outer = nullptr; // not counted, because it owns this object
    ConnectionPoint* m_firstPoint = nullptr;
    std::atomic<std::uint32_t> m_references = 0;
    // Present in all builds, as a host's build may differ from ours.
    std::thread::id m_thread = std::this_thread::get_id();
};

// Adds interfaces to a class that derives from Object:
//
//   class Clock final : public Implements<Object, IClock> { … };
template <typename Base, typename... Interfaces>
class Implements : public Base, public Interfaces... {
public:
    using Base::Base;

    HResult queryInterface(const Guid& id, void** out) override { return this->externalQueryInterface(id, out); }
    std::uint32_t addRef() override { return this->externalAddRef(); }
    std::uint32_t release() override { return this->externalRelease(); }

protected:
    void* findInterface(const Guid& id) override
    {
        void* found = nullptr;
        (void)((id == Interfaces::iid && (found = static_cast<Interfaces*>(this))) || ...);
        return found ? found : Base::findInterface(id);
    }
};

// Creates an object and returns its first reference.
template <typename T, typename... Arguments>
Ref<T> makeObject(Arguments&&... arguments)
{
    return Ref<T>(new T(std::forward<Arguments>(arguments)...));
}

// A module stays loaded while it has live objects or locks.
void lockModule();
void unlockModule();
bool isModuleInUse();

// A thread enters an apartment before it uses objects. Calls nest, and the last leave releases the thread's data.
void enterApartment();
void leaveApartment();

} // namespace plat
