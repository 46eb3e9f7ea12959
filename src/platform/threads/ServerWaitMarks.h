#pragma once

namespace plat {

// Functions that register the start and the end of a wait. A plug-in is linked with its own copy of this library, which
// has a separate list of waits. The engine passes it these functions, so that the engine's limits apply there, too.
struct ServerWaitMarks {
    void (*begin)();
    void (*end)();
};
ServerWaitMarks getServerWaitMarks();
void alsoUseServerWaitMarks(ServerWaitMarks);

} // namespace plat
