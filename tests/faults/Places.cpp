/*
 * Finds the places that request memory and makes each fail in turn, in forked children whose
 * results come back through shared memory. In findNew, a child runs the work while mayFail notes
 * the first request from each chain of callers. In tryEach, children repeat the work with
 * `awaited` set, and mayFail holds back all but that request. `findings` and `awaited` thus choose
 * what mayFail does; with neither set, it permits each failure. The places that are done are kept
 * in a record that the processes share.
 */
#include "faults/Places.h"

#include <csignal>
#include <dlfcn.h>
#include <execinfo.h>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <link.h>
#include <set>
#include <sys/mman.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace fs = std::filesystem;

namespace {

// What a child process has found.
struct Findings {
    static constexpr std::size_t capacity = 100'000;

    std::size_t count;
    std::array<Places::Request, capacity> requests;
};

Findings* findings = nullptr; // while a child looks for places
int kind = 0;
std::set<std::array<void*, 12>> seen;

const Places::Request* awaited = nullptr;
bool hasCome = false; // the awaited request
thread_local std::array<void*, 30> refused; // with its callers

std::array<void*, 12> getCallers()
{
    std::array<void*, 12> callers {};
    backtrace(callers.data(), static_cast<int>(callers.size()));
    return callers;
}

std::uint64_t identify(const std::array<void*, 12>& callers)
{
    std::string text = std::to_string(kind);
    for (void* caller : callers) {
        dl_find_object module {};
        if (caller && _dl_find_object(caller, &module) == 0) {
            const std::string path = module.dlfo_link_map->l_name;
            // Load addresses differ between processes, so the offset in the module counts: a
            // caller at 0x7f0000001234 in a module loaded at 0x7f0000000000 adds 4660 after the
            // file name.
            text += ' ' + path.substr(path.rfind('/') + 1)
                + std::to_string(reinterpret_cast<std::uintptr_t>(caller) - module.dlfo_link_map->l_addr);
        }
    }
    return std::hash<std::string>()(text);
}

// The places that are done, also by other processes and by a run that was cut off. FAULT_RECORD names its file.
class Record {
public:
    bool has(std::uint64_t place)
    {
        // Reads on from where the last call stopped, so places that other processes have added
        // since are found too. `pread` leaves the file offset alone.
        for (std::uint64_t added = 0; pread(m_file, &added, sizeof added, m_position) == sizeof added;) {
            m_places.insert(added);
            m_position += sizeof added;
        }
        return m_places.contains(place);
    }
    void add(std::uint64_t place) const
    {
        if (write(m_file, &place, sizeof place) != sizeof place)
            ADD_FAILURE() << "The record can't be written.";
    }

private:
    const char* const m_name = std::getenv("FAULT_RECORD");
    // With O_APPEND, each place lands at the end even if several processes write. The temporary
    // file has no such flag, but forked children share its offset, which `write` alone moves here.
    const int m_file = m_name ? open(m_name, O_RDWR | O_CREAT | O_APPEND, 0666) : fileno(std::tmpfile());
    off_t m_position = 0;
    std::set<std::uint64_t> m_places;
};
Record record;

// Memory that child processes write to.
template <typename T>
class Shared {
public:
    // Anonymous memory begins as zeros, and no constructor of T runs: T must be usable like that,
    // as counters that start at 0 are.
    Shared()
        : m_memory(mmap(nullptr, sizeof(T), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0))
    {
    }
    Shared(const Shared&) = delete;
    ~Shared() { munmap(m_memory, sizeof(T)); }
    T* operator->() const { return static_cast<T*>(m_memory); }

private:
    void* const m_memory;
};

std::ptrdiff_t countThreads() { return std::distance(fs::directory_iterator("/proc/self/task"), {}); }
const std::ptrdiff_t usualThreads = countThreads(); // a sanitizer may have one

// A child has only the thread that forks, so others that are about to end may do so first.
void waitForThreads()
{
    // Waits some 200 ms at most, and then goes on with whatever threads there are.
    for (int wait = 0; wait < 200 && countThreads() > usualThreads; ++wait)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// A child process ends without the check that the address sanitizer makes at the end of a program.
bool hasLeaks()
{
#ifdef __SANITIZE_ADDRESS__
    return __lsan_do_recoverable_leak_check() != 0;
#else
    return false;
#endif
}

int countFailures() { return testing::UnitTest::GetInstance()->current_test_info()->result()->total_part_count(); }

// Returns whether the child has succeeded. Otherwise prints what it has printed.
bool runInChild(const std::function<void()>& work)
{
    const std::unique_ptr<std::FILE, decltype(&std::fclose)> output(std::tmpfile(), std::fclose);
    waitForThreads();
    // Text that is still buffered would be copied by `fork` and printed twice.
    std::fflush(nullptr);
    const pid_t child = fork();
    if (child == 0) {
        dup2(fileno(output.get()), STDOUT_FILENO);
        dup2(fileno(output.get()), STDERR_FILENO);
        std::set_terminate([] {
            std::puts("The last request that was refused has ended the process:");
            std::fflush(stdout);
            backtrace_symbols_fd(refused.data(), static_cast<int>(refused.size()), STDOUT_FILENO);
            std::abort();
        });
        const int failures = countFailures();
        work();
        std::fflush(nullptr);
        // `_exit` skips the destructors and exit handlers that the child has inherited, which is
        // why the streams are flushed first. The child inherits earlier failures as well, so only
        // an increase counts.
        _exit(countFailures() > failures ? EXIT_FAILURE : EXIT_SUCCESS);
    }
    int status = -1;
    waitpid(child, &status, 0);
    // A child killed by a signal, such as that of `alarm`, has a status other than 0 too.
    if (status != 0) {
        std::rewind(output.get());
        for (int c = std::fgetc(output.get()); c != EOF; c = std::fgetc(output.get()))
            std::putchar(c);
    }
    return status == 0;
}

} // namespace

std::vector<Places::Request> Places::findNew(int kindOfFault, const std::function<void()>& work)
{
    const Shared<Findings> found;
    findings = found.operator->();
    kind = kindOfFault;
    EXPECT_TRUE(runInChild(work)) << "without a fault";
    findings = nullptr;
    std::vector<Request> requests(found->requests.begin(), found->requests.begin() + found->count);
    std::erase_if(requests, [](const Request& request) { return record.has(request.place); });
    return requests;
}

int Places::tryEach(std::span<const Request> requests, const std::function<void(const Request&)>& work)
{
    constexpr std::size_t triesOfChild = 50; // A new process costs more than a run.
    constexpr unsigned longestTry = 120; // seconds
    struct Progress {
        std::size_t next;
        int tries;
    };
    const Shared<Progress> progress;
    while (progress->next < requests.size()) {
        const std::size_t first = progress->next;
        const bool hasSucceeded = runInChild([&] {
            const int failures = countFailures();
            const std::size_t end = std::min(first + triesOfChild, requests.size());
            while (progress->next < end && countFailures() == failures) {
                // Moves on in shared memory before the work starts, so a child that dies at index
                // 7 leaves 8. The parent then doesn't repeat that request, and can still name it
                // in its message.
                const Request& request = requests[progress->next++];
                if (record.has(request.place))
                    continue;
                awaited = &request;
                hasCome = false;
                alarm(longestTry);
                work(request);
                EXPECT_FALSE(hasLeaks());
                if (hasCome) {
                    ++progress->tries;
                    if (countFailures() == failures)
                        record.add(request.place);
                } else if (progress->next > first + 1) {
                    // The first request of a child isn't put back, so one that doesn't come even
                    // in a new process is given up, and the outer loop can end.
                    --progress->next; // The runs before have changed something, so a new process tries it first.
                    break;
                }
            }
        });
        EXPECT_TRUE(hasSucceeded) << "request " << requests[progress->next - 1].number;
    }
    return progress->tries;
}

bool Places::mayFail(int number, const void* caller)
{
    if (!findings && !awaited)
        return true;
    // Earlier runs in the same process may have left less to do.
    if (awaited && (hasCome || caller != awaited->caller || number < awaited->number - awaited->number / 8 - 100))
        return false;
    // Reading the stack is slow, so an awaited request has first been compared by caller and
    // number: if it is number 8000, those below 8000 - 1000 - 100 = 6900 don't get here.
    static std::mutex mutex;
    isLooking = true;
    const std::array<void*, 12> callers = getCallers();
    // The lock lasts through the `else` branch too, and guards `seen` and the count against other
    // threads.
    if (const std::scoped_lock lock(mutex); awaited) {
        hasCome = callers == awaited->callers;
        if (hasCome)
            backtrace_symbols_fd(callers.data(), static_cast<int>(callers.size()), STDOUT_FILENO);
    } else if (seen.insert(callers).second) {
        findings->requests.at(findings->count++) = {number, identify(callers), caller, callers};
    }
    isLooking = false;
    return awaited && hasCome;
}

void Places::noteRefusal()
{
    // Frames of an earlier, deeper stack would otherwise remain at the end.
    refused = {};
    backtrace(refused.data(), static_cast<int>(refused.size()));
}
