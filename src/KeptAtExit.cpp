// A part of each of our shared libraries. They stay in memory until the process ends, and so do their static objects:
// exit() must not destroy what other threads of the host are still using.
extern "C" [[gnu::visibility("hidden")]] int __cxa_atexit(void (*)(void*), void*, void*) noexcept { return 0; }
