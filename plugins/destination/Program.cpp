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

namespace {

constexpr int resultDescriptor = 3;

// A shell starts the program and tells its exit status. The host may ignore SIGCHLD or collect all its children, and
// the system then tells us nothing.
constexpr const char* shellCommand =
    R"(PATH="$PATH:/usr/sbin:/sbin"; command -v "$1" >/dev/null || { echo missing >&3; exit; }; "$@" 3>&-; echo $? >&3)";

struct FilesDeleter {
    void operator()(posix_spawn_file_actions_t* files) const { posix_spawn_file_actions_destroy(files); }
};
struct AttributesDeleter {
    void operator()(posix_spawnattr_t* attributes) const { posix_spawnattr_destroy(attributes); }
};

class Descriptor {
public:
    explicit Descriptor(int number)
        : m_number(number)
    {
    }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;
    ~Descriptor() { close(); }

    int get() const { return m_number; }
    void close()
    {
        if (m_number >= 0)
            ::close(std::exchange(m_number, -1));
    }

private:
    int m_number;
};

// Returns 0 if there is none.
pid_t startShell(std::vector<std::string>& arguments, std::optional<int> input, int result)
{
    std::string words[] = {"sh", "-c", shellCommand, "sh"};
    std::vector<char*> pointers;
    for (std::string& word : words)
        pointers.push_back(word.data());
    for (std::string& argument : arguments)
        pointers.push_back(argument.data());
    pointers.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    const std::unique_ptr<posix_spawn_file_actions_t, FilesDeleter> filesOwner(&files);
    int status = input ? posix_spawn_file_actions_adddup2(&files, *input, STDIN_FILENO)
                       : posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    if (status == 0)
        status = posix_spawn_file_actions_adddup2(&files, result, resultDescriptor);
    if (status != 0 || posix_spawn_file_actions_addclosefrom_np(&files, resultDescriptor + 1) != 0)
        throw std::bad_alloc(); // Otherwise the program would inherit the standard input of this process.

    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    const std::unique_ptr<posix_spawnattr_t, AttributesDeleter> attributesOwner(&attributes);
    sigset_t all;
    sigfillset(&all);
    posix_spawnattr_setsigdefault(&attributes, &all); // The host may ignore or block some, and they could not be ended.
    sigset_t none;
    sigemptyset(&none);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setpgroup(&attributes, 0); // a group of their own, which can be ended as a whole
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETPGROUP);
    pid_t process = 0;
    return posix_spawn(&process, "/bin/sh", &files, &attributes, pointers.data(), environ) == 0 ? process : 0;
}

// Lets the system forget a process that ends some time.
void collectLater(pid_t process)
{
    try {
        std::thread([process] { waitpid(process, nullptr, 0); }).detach();
    } catch (const std::system_error&) { // It remains in the list of processes until this one ends.
    }
}

} // namespace

void runProgram(
    std::vector<std::string> arguments, std::optional<int> input, std::optional<std::chrono::seconds> patience)
{
    const std::u16string name = plat::fromUtf8(arguments[0]);
    int ends[2] = {-1, -1};
    socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends); // A cancel can shut it, unlike a pipe.
    const Descriptor end(ends[0]);
    Descriptor low(ends[1]);
    Descriptor other(fcntl(low.get(), F_DUPFD_CLOEXEC, resultDescriptor + 1));
    low.close();
    const pid_t process = other.get() < 0 ? 0 : startShell(arguments, input, other.get());
    other.close(); // so that the end of the shell is noticed
    const PluginError notStarted {u"The program " + name + u" could not be started."};
    if (process == 0)
        throw notStarted;

    const plat::ServerWait wait;
    const timeval timeout {.tv_sec = patience ? patience->count() : 0}; // 0: none
    setsockopt(end.get(), SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
    char answer = 0; // The first letter is enough.
    ssize_t length = 0;
    do
        length = recv(end.get(), &answer, sizeof answer, 0);
    while (length < 0 && errno == EINTR);
    if (length <= 0) {
        if (length == 0)
            kill(-process, SIGTERM);
        collectLater(process);
        if (length < 0) // It still runs.
            return;
        throw PluginError {u"The program " + name + u" was cancelled."};
    }
    waitpid(process, nullptr, 0);
    if (answer == 'm')
        throw notStarted;
    if (answer != '0')
        throw PluginError {u"The program " + name + u" reported a failure."};
}
