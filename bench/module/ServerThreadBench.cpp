// A call to a library's own thread, beside a thread made for the call.
#include "platform/threads/ServerThread.h"

#include <benchmark/benchmark.h>

#include <future>

static void serverThread(benchmark::State& state)
{
    auto server = plat::ServerThread::start();
    int calls = 0;
    for (auto _ : state)
        server->call([&] { ++calls; });
    benchmark::DoNotOptimize(calls);
}
BENCHMARK(serverThread)->UseRealTime();

static void threadPerCall(benchmark::State& state)
{
    int calls = 0;
    for (auto _ : state)
        std::async(std::launch::async, [&] { ++calls; }).get();
    benchmark::DoNotOptimize(calls);
}
BENCHMARK(threadPerCall)->UseRealTime();
