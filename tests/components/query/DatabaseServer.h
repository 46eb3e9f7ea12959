#pragma once

#include <arpa/inet.h>
#include <filesystem>
#include <spawn.h>
#include <string>
#include <sys/socket.h>
#include <unistd.h>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

// For calls in which a driver, or the driver manager, leaks memory.
#ifdef __SANITIZE_ADDRESS__
using IgnoreLeaks = __lsan::ScopedDisabler;
#else
struct IgnoreLeaks {
    IgnoreLeaks() { }
};
#endif

// A real server for the tests and benchmarks of one program: started by the first that asks, ended by the system
// together with the program, however that ends.
class DatabaseServer {
public:
    static const DatabaseServer& postgreSql()
    {
        static const DatabaseServer server = makePostgreSql();
        return server;
    }
    static const DatabaseServer& mariaDb()
    {
        static const DatabaseServer server = makeMariaDb();
        return server;
    }
    // Further ones, for tests that need two.
    static DatabaseServer makePostgreSql()
    {
        return {"postgresql", "PostgreSQL Unicode;Servername=127.0.0.1", "postgres"};
    }
    static DatabaseServer makeMariaDb() { return {"mariadb", "MariaDB Unicode;Server=127.0.0.1", "tests"}; }

    bool isRunning() const { return m_isRunning; }
    int getPort() const { return m_port; }
    // Its database, as ODBC connection text.
    std::string getConnectionText(const std::string& password = "secret") const
    {
        return "Driver=" + m_driverAndHost + ";Port=" + std::to_string(m_port) + ";Database=" + m_database
            + ";Uid=tester;Pwd=" + password;
    }

private:
    DatabaseServer(const std::string& tool, std::string driverAndHost, std::string database)
        : m_driverAndHost(std::move(driverAndHost))
        , m_database(std::move(database))
    {
        // Another program may take the port meanwhile.
        for (int attempts = 3; attempts > 0 && !m_isRunning; --attempts)
            start(tool);
    }

    void start(const std::string& tool)
    {
        m_port = findFreePort();
        int ends[2];
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
            return;
        std::string script = TOOLS_FOLDER "/" + tool;
        std::string folder = std::filesystem::read_symlink("/proc/self/exe").parent_path(); // of the build
        std::string port = std::to_string(m_port);
        char* arguments[] = {script.data(), folder.data(), port.data(), nullptr};

        posix_spawn_file_actions_t files;
        posix_spawn_file_actions_init(&files);
        posix_spawn_file_actions_adddup2(&files, ends[1], STDIN_FILENO);
        posix_spawn_file_actions_adddup2(&files, ends[1], STDOUT_FILENO);
        pid_t process = 0;
        bool isStarted = posix_spawn(&process, script.c_str(), &files, nullptr, arguments, environ) == 0;
        posix_spawn_file_actions_destroy(&files);
        close(ends[1]);

        char answer = 0;
        m_isRunning = isStarted && read(ends[0], &answer, 1) == 1; // and ends[0] stays open until the program ends
    }

    static int findFreePort()
    {
        sockaddr_in address {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        int probe = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        bind(probe, reinterpret_cast<sockaddr*>(&address), size);
        getsockname(probe, reinterpret_cast<sockaddr*>(&address), &size);
        close(probe);
        return ntohs(address.sin_port);
    }

    std::string m_driverAndHost;
    std::string m_database;
    int m_port = 0;
    bool m_isRunning = false;
};
