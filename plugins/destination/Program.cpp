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

struct FilesDeleter {
    void operator()(posix_spawn_file_actions_t* files) const { posix_spawn_file_actions_destroy(files); }
};

static std::optional<pid_t> spawn(std::vector<std::string>& arguments, std::optional<int> input)
{
    std::vector<char*> pointers;
    for (std::string& argument : arguments)
        pointers.push_back(argument.data());
    pointers.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    const std::unique_ptr<posix_spawn_file_actions_t, FilesDeleter> owner(&files);
    const int status = input ? posix_spawn_file_actions_adddup2(&files, *input, STDIN_FILENO)
                             : posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    if (status != 0 || posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1) != 0)
        throw std::bad_alloc(); // Otherwise the program would inherit the standard input of this process.
    pid_t process = 0;
    const bool isStarted = std::ranges::any_of(std::array {"", "/usr/sbin/", "/sbin/"}, [&](const char* folder) {
        return posix_spawnp(&process, (folder + arguments[0]).c_str(), &files, nullptr, pointers.data(), environ) == 0;
    });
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

    // The thread is started before the program: without it, a program that hangs could not be ended.
    static bool start(
        const std::shared_ptr<RunningProgram>& program, std::vector<std::string>& arguments, std::optional<int> input)
    {
        const std::scoped_lock lock(program->m_mutex);
        try {
            std::thread([program] { program->waitForEnd(); }).detach();
        } catch (const std::system_error&) {
            return false;
        }
        program->m_process = spawn(arguments, input);
        return program->m_process.has_value();
    }
    void terminate()
    {
        const std::scoped_lock lock(m_mutex);
        if (m_process) // After the program has ended, the system may reuse its process ID.
            kill(*m_process, SIGTERM);
    }

    int ends[2] = {-1, -1};

private:
    // If the host ignores SIGCHLD, the exit status is lost.
    void waitForEnd()
    {
        std::unique_lock lock(m_mutex); // held by the other thread until the program is started
        if (!m_process)
            return;
        const pid_t process = *m_process;
        lock.unlock();
        siginfo_t info;
        while (waitid(P_PID, static_cast<id_t>(process), &info, WEXITED | WNOWAIT) < 0 && errno == EINTR) { }
        int status = 0;
        lock.lock();
        waitpid(process, &status, 0);
        m_process.reset();
        lock.unlock();
        const bool hasSucceeded = WIFEXITED(status) && WEXITSTATUS(status) == 0;
        send(ends[1], &hasSucceeded, sizeof hasSucceeded, MSG_NOSIGNAL);
    }

    std::mutex m_mutex;
    std::optional<pid_t> m_process; // until it has ended
};

} // namespace

void runProgram(
    std::vector<std::string> arguments, std::optional<int> input, std::optional<std::chrono::seconds> patience)
{
    const std::u16string name = plat::fromUtf8(arguments[0]);
    const auto program = std::make_shared<RunningProgram>();
    const int end = program->ends[0];
    if (end < 0 || !RunningProgram::start(program, arguments, input))
        throw PluginError {u"The program " + name + u" could not be started."};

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
