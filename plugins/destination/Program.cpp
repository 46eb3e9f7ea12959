#include "plugins/destination/Program.h"

#include "platform/files/Text.h"
#include "plugins/common/PluginJob.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <future>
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

void runProgram(
    std::vector<std::string> arguments, std::optional<int> input, std::optional<std::chrono::milliseconds> patience)
{
    const std::u16string name = plat::fromUtf8(arguments[0]);
    const std::optional<pid_t> process = start(arguments, input);
    if (!process)
        throw PluginError {u"The program " + name + u" could not be started."};

    std::packaged_task<bool(pid_t)> waiter(waitFor);
    std::future<bool> hasSucceeded = waiter.get_future();
    std::thread(std::move(waiter), *process).detach();
    if (patience && hasSucceeded.wait_for(*patience) == std::future_status::timeout)
        return;
    if (!hasSucceeded.get())
        throw PluginError {u"The program " + name + u" reported a failure."};
}
