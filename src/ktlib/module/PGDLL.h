#pragma once

// The chart engine, a library that is installed apart from ours. Without it reports open and run; charts tell that it
// is missing.
class PGDLL {
public:
    static bool loadPGDLL(); // whether its functions can be called
    static void unloadPGDLL(); // when the last client goes; the next one may load it again
    static void* getFunction(const char* name); // null when the library lacks it or isn't loaded
};
