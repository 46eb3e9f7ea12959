#include "plugins/destination/Program.h"

#include "platform/files/Text.h"
#include "platform/threads/ServerWait.h"
#include "plugins/common/PluginJob.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <thread>

static std::optional<pid_t> start(std::vector<std::string>& arguments, std::optional<int> input)
{
    std::vector<char*> pointers;
    for (std::string& argument : arguments)
        pointers.push_back(argument.data());
    pointers.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    if (input)
        posix_spawn_file_actions_adddup2(&files, *input, STDIN_FILENO);
    else
        posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    pid_t process = 0;
    const bool isStarted = std::ranges::any_of(std::array {"", "/usr/sbin/", "/sbin/"}, [&](const char* folder) {
        return posix_spawnp(&process, (folder + arguments[0]).c_str(), &files, nullptr, pointers.data(), environ) == 0;
    });
    posix_spawn_file_actions_destroy(&files);
    return isStarted ? std::optional(process) : std::nullopt;
}

namespace {

// A program, and the thread that waits for its end. The thread sends the result over a connection, which a cancel can
// shut, unlike other ways to wait for a thread.
class RunningProgram {
public:
    RunningProgram() { socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends); }
    RunningProgram(const RunningProgram&) = delete;
    RunningProgram& operator=(const RunningProgram&) = delete;
    ~RunningProgram()
    {
        for (const int end : ends)
            close(end);
    }

    // A host that ignores the end of its children leaves no way to tell whether the program succeeded.
    void waitForEnd()
    {
        siginfo_t info;
        while (waitid(P_PID, static_cast<id_t>(process), &info, WEXITED | WNOWAIT) < 0 && errno == EINTR) { }
        int status = 0;
        {
            const std::scoped_lock lock(m_mutex);
            waitpid(process, &status, 0);
            m_hasEnded = true;
        }
        const bool hasSucceeded = WIFEXITED(status) && WEXITSTATUS(status) == 0;
        send(ends[1], &hasSucceeded, sizeof hasSucceeded, MSG_NOSIGNAL);
    }
    void terminate()
    {
        const std::scoped_lock lock(m_mutex);
        if (!m_hasEnded) // else its number may belong to another process
            kill(process, SIGTERM);
    }

    int ends[2] = {-1, -1};
    pid_t process = 0;

private:
    std::mutex m_mutex;
    bool m_hasEnded = false;
};

} // namespace

void runProgram(
    std::vector<std::string> arguments, std::optional<int> input, std::optional<std::chrono::seconds> patience)
{
    const std::u16string name = plat::fromUtf8(arguments[0]);
    const auto program = std::make_shared<RunningProgram>();
    const int end = program->ends[0];
    const std::optional<pid_t> process = end < 0 ? std::nullopt : start(arguments, input);
    if (!process)
        throw PluginError {u"The program " + name + u" could not be started."};
    program->process = *process;
    try {
        std::thread([program] { program->waitForEnd(); }).detach();
    } catch (const std::exception&) { // No thread or memory is left. What was sent must not count as a failure.
        program->waitForEnd();
    }

    const plat::ServerWait wait;
    const timeval timeout {.tv_sec = patience ? patience->count() : 0}; // 0: none
    setsockopt(end, SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
    bool hasSucceeded = false;
    ssize_t length = 0;
    do
        length = recv(end, &hasSucceeded, sizeof hasSucceeded, 0);
    while (length < 0 && errno == EINTR);
    if (length < 0) // It still runs.
        return;
    if (length == 0) {
        program->terminate();
        throw PluginError {u"The program " + name + u" was cancelled."};
    }
    if (!hasSucceeded)
        throw PluginError {u"The program " + name + u" reported a failure."};
}
