#pragma once

#include "ktlib/automation/KTDualObject.h"

// Tells hosts what a change was about. It is valid for one notification only: KTNotification, on the sender's stack,
// invalidates it. A host that holds it longer gets E_POINTER from members written with `answer`.
class KTChangeData : public KTDualObject {
public:
    using KTDualObject::KTDualObject;

    std::uint32_t flag = 0; // for listeners

protected:
    template <typename Body>
    HResult answer(Body&& body) const
    {
        return m_isOver ? E_POINTER : KTDualObject::answer(std::forward<Body>(body));
    }

private:
    template <typename Data>
    friend class KTNotification;

    void end()
    {
        m_isOver = true;
        forgetDocument();
    }

    bool m_isOver = false;
};

//   KTNotification<RDSectionHeightChangeData> change(section, oldHeight);
//   document.notify(this, 1000, &*change);
template <typename Data>
class KTNotification {
public:
    template <typename... Arguments>
    explicit KTNotification(Arguments&&... arguments)
        : m_data(plat::makeObject<Data>(std::forward<Arguments>(arguments)...))
    {
    }
    KTNotification(const KTNotification&) = delete;
    KTNotification& operator=(const KTNotification&) = delete;
    ~KTNotification() { m_data->end(); }

    Data& operator*() const { return *m_data; }
    Data* operator->() const { return m_data.get(); }

private:
    Ref<Data> m_data;
};
