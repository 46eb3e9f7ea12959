#include "plugins/destination/Program.h"

#include "platform/files/Text.h"
#include "platform/threads/ServerWait.h"
#include "plugins/common/PluginJob.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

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

// Returns whether the process succeeded. A host that ignores the end of its children leaves no way to tell.
static bool waitFor(pid_t process)
{
    int status = 0;
    while (waitpid(process, &status, 0) < 0 && errno == EINTR) { }
    return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

// Returns false if it still runs after `patience`. Without one, a cancel ends the wait, and the process.
static bool hasEnded(pid_t process, std::optional<std::chrono::milliseconds> patience)
{
    const auto program = static_cast<int>(syscall(SYS_pidfd_open, process, 0));
    if (program < 0) // The host ignores the end of its children, and this one is gone.
        return true;
    std::optional<plat::ServerWait> wait;
    if (!patience)
        wait.emplace();
    pollfd entry {.fd = program, .events = POLLIN, .revents = 0};
    int count = 0;
    do
        count = poll(&entry, 1, patience ? static_cast<int>(patience->count()) : -1);
    while (count < 0 && errno == EINTR);
    close(program);
    return count != 0;
}

void runProgram(
    std::vector<std::string> arguments, std::optional<int> input, std::optional<std::chrono::milliseconds> patience)
{
    const std::u16string name = plat::fromUtf8(arguments[0]);
    const std::optional<pid_t> process = start(arguments, input);
    if (!process)
        throw PluginError {u"The program " + name + u" could not be started."};
    if (!hasEnded(*process, patience))
        std::thread(waitFor, *process).detach();
    else if (!waitFor(*process))
        throw PluginError {u"The program " + name + u" reported a failure."};
}
