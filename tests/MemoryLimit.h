#pragma once

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <new>

// What earlier tests have left in the heap is taken, too, so that what follows doesn't depend on them.
inline void takeAllMemory()
{
    for (std::size_t size = 1 << 16; size > 0; size -= 16) {
        while (void* volatile taken = std::malloc(size))
            (void)taken;
    }
}

// Expects the work to throw std::bad_alloc in a process whose data may take only so many bytes.
inline void expectLackOfMemory(rlim_t mostBytes, const std::function<void()>& work)
{
#if defined __SANITIZE_ADDRESS__ || defined __SANITIZE_THREAD__
    GTEST_SKIP() << "The sanitizers end the process when they lack memory.";
#endif
    const pid_t child = fork();
    ASSERT_GE(child, 0);
    if (child == 0) {
        const rlimit limit {mostBytes, mostBytes};
        setrlimit(RLIMIT_DATA, &limit);
        try {
            work();
        } catch (const std::bad_alloc&) {
            _exit(EXIT_SUCCESS);
        }
        _exit(EXIT_FAILURE);
    }
    int status = -1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
}
