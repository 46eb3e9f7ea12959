#pragma once

#include <thread>

// While it exists, drivers can ask whether the question that this thread puts to a database is still wanted. They need
// that where there is no statement yet that could be cancelled.
class QEPatience {
public:
    template <typename Test>
    explicit QEPatience(const Test& isCancelled) // it must live as long
        : QEPatience(&isCancelled, [](const void* test) -> bool { return (*static_cast<const Test*>(test))(); })
    {
    }
    QEPatience(const QEPatience&) = delete;
    QEPatience& operator=(const QEPatience&) = delete;
    ~QEPatience();

    static const QEPatience* getInnermost(); // of this thread; null if there is none
    static bool hasEnded(const QEPatience*); // it or one around it
    static bool hasEnded() { return hasEnded(getInnermost()); }
    // Returns a thread that calls `stop` each millisecond once the question isn't wanted any more, until it is
    // destroyed.
    static std::jthread watch(std::function<void()> stop);

private:
    QEPatience(const void* object, bool (*isCancelled)(const void*));

    const void* m_object;
    bool (*m_isCancelled)(const void*);
    const QEPatience* m_outer;
};
