#pragma once

namespace plat {

// The calls with which a ServerWait begins and ends. A plug-in has a copy of that class with a list of its own, so the
// engine gives it these, and then the engine's limits hold for the plug-in's waits, too.
struct ServerWaitMarks {
    void (*begin)();
    void (*end)();
};
ServerWaitMarks getServerWaitMarks();
void alsoUseServerWaitMarks(ServerWaitMarks);

} // namespace plat
