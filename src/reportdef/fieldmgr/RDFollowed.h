#pragma once

#include "ktlib/objects/KTObjectWithDependencies.h"

// A pointer that registers its owner as a dependent of the object. The owner must empty it on goingAway.
template <typename T>
class RDFollowed {
public:
    explicit RDFollowed(KTObject& owner)
        : m_owner(owner)
    {
    }
    RDFollowed(const RDFollowed&) = delete;
    RDFollowed& operator=(const RDFollowed&) = delete;
    ~RDFollowed()
    {
        if (m_sender)
            m_sender->removeDependent(m_owner);
    }

    T* get() const { return m_object; }
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }
    bool is(const KTObject& sender) const { return m_sender == &sender; }

    void set(T* object)
    {
        if (object == m_object)
            return;
        if (object)
            object->addDependent(m_owner); // first, since it may throw
        if (m_sender)
            m_sender->removeDependent(m_owner);
        m_object = object;
        m_sender = object;
    }

private:
    KTObject& m_owner;
    T* m_object = nullptr;
    KTObjectWithDependencies* m_sender = nullptr; // kept because the object can't be asked while it is being destroyed
};
