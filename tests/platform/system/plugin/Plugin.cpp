// A plug-in for the tests of the loader.
extern "C" __attribute__((visibility("default"))) int answer() { return 42; }
