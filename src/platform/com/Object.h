#pragma once

#include "platform/com/Unknown.h"

#include <atomic>
#include <thread>

namespace plat {

class ConnectionPoint;

// Marks objects that any thread may call. All others belong to the thread that made them, which builds with
// assertions check.
struct FreeThreaded : IUnknown {
    static constexpr Guid iid {"{5E2F6C1A-9B0D-4C63-8E57-2D1A7F94B3C0}"};

protected:
    ~FreeThreaded() = default;
};

// The base of what answers interfaces. All interfaces of an object share one count and one identity: two pointers
// name the same object when their IUnknown pointers are equal. Derive through `Implements`, which adds interfaces.
//
// The count begins at 0. Whoever gets the object's first reference destroys it with the last; makeObject() does the
// first step.
class Object {
public:
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    // What the interfaces call. A class may route them elsewhere, or count on another object too.
    virtual std::uint32_t externalAddRef();
    virtual std::uint32_t externalRelease();
    virtual HResult externalQueryInterface(const Guid& id, void** out);

    Ref<IUnknown> getIdentity() { return &m_identity; }
    // Makes the object a part of another one, which from now on answers for it. The part is kept by the identity
    // that this gives, the only interface that still counts on the part itself.
    Ref<IUnknown> joinOuter(IUnknown& outer);

protected:
    Object();
    virtual ~Object();

    // Stops a program with assertions when a thread calls an object of another one.
    void checkThread() const;
    // The interface without a reference, or null.
    virtual void* findInterface(const Guid& id);
    // The last reference is gone. Objects that somebody else owns override this.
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
    IUnknown* m_outer = nullptr; // not counted: it holds this object
    ConnectionPoint* m_firstPoint = nullptr;
    std::atomic<std::uint32_t> m_references = 0;
    std::thread::id m_thread = std::this_thread::get_id(); // there in all builds, as a host's may differ from ours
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

// A new object and its first reference.
template <typename T, typename... Arguments>
Ref<T> makeObject(Arguments&&... arguments)
{
    return Ref<T>(new T(std::forward<Arguments>(arguments)...));
}

// A module stays loaded while it has live objects or locks.
void lockModule();
void unlockModule();
bool isModuleInUse();

// Each thread that uses objects is inside an apartment meanwhile. Leaving the last one drops what the thread kept.
void enterApartment();
void leaveApartment();

} // namespace plat
