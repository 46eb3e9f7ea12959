#pragma once

namespace plat {

// Stands around a driver's logon to a database server. The process may end meanwhile: exit() destroys what the driver's
// libraries need for a logon while other threads still run, so it first waits for them.
class ServerLogon {
public:
    ServerLogon(); // never returns once the process is ending, except on the thread that ends it
    ~ServerLogon();
    ServerLogon(const ServerLogon&) = delete;
    ServerLogon& operator=(const ServerLogon&) = delete;
};

} // namespace plat
