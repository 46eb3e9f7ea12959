#include <cstdlib>

#include <pthread.h>

// A part of each of our shared libraries. They stay in memory until the process ends, and so do their static objects:
// exit() must not destroy what other threads of the host are still using. A program that links the engine's static
// libraries lacks this, as most tests do, so its own static objects must not hold a report.
extern "C" [[gnu::visibility("hidden")]] int __cxa_atexit(void (*)(void*), void*, void*) noexcept { return 0; }

// The objects that a library keeps for each thread outlive those of the host, which may release a report as late as
// that. On the main thread they stay, too.
namespace {

struct ThreadObject {
    void (*destroy)(void*);
    void* object;
    ThreadObject* older;
};

struct ThreadObjects {
    ThreadObject* newest = nullptr;
    bool hasWaited = false; // for the thread-specific data of other libraries
};

extern "C" void endThreadObjects(void*) noexcept;

pthread_key_t getThreadKey() noexcept
{
    static const pthread_key_t key = [] {
        pthread_key_t made = 0;
        if (pthread_key_create(&made, endThreadObjects) != 0)
            std::abort(); // The first thread of the process has no data yet.
        return made;
    }();
    return key;
}

void endThreadObjects(void* list) noexcept
{
    auto* const objects = static_cast<ThreadObjects*>(list);
    pthread_setspecific(getThreadKey(), objects); // Destructors may make further objects.
    if (!objects->hasWaited) {
        objects->hasWaited = true;
        return; // The system calls again.
    }
    while (ThreadObject* const newest = objects->newest) {
        objects->newest = newest->older;
        newest->destroy(newest->object);
        std::free(newest);
    }
    pthread_setspecific(getThreadKey(), nullptr);
    std::free(objects);
}

} // namespace

// Without memory, an object is never destroyed.
extern "C" [[gnu::visibility("hidden")]] int __cxa_thread_atexit(void (*destroy)(void*), void* object, void*) noexcept
{
    auto* objects = static_cast<ThreadObjects*>(pthread_getspecific(getThreadKey()));
    if (!objects) {
        objects = static_cast<ThreadObjects*>(std::calloc(1, sizeof(ThreadObjects)));
        if (!objects || pthread_setspecific(getThreadKey(), objects) != 0) {
            std::free(objects);
            return 0;
        }
    }
    if (auto* const added = static_cast<ThreadObject*>(std::malloc(sizeof(ThreadObject)))) {
        *added = {destroy, object, objects->newest};
        objects->newest = added;
    }
    return 0;
}
