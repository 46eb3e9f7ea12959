#pragma once

// The chart engine, a library that is installed separately. Reports open and run without it; their charts then report
// that it is missing.
class PGDLL {
public:
    static bool loadPGDLL(); // returns whether its functions can be called
    static void unloadPGDLL(); // called after the last client is released; it can be loaded again
    static void* getFunction(const char* name); // null when the library lacks it or isn't loaded
};
