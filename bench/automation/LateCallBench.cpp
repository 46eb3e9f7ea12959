/*
 * Times a property read in three ways: straight through the interface, through callMember with a
 * member number, and through callByName with a name. All of them use one shared object. Its record
 * function returns success without doing anything, so the figures show the cost of the call and
 * not of any work behind it.
 */
#include "platform/com/Dual.h"

#include <benchmark/benchmark.h>

// What a late call costs beside the typed one that it ends in.

template <typename Base, typename Interface, typename... P>
void callWithSamples(Base&, plat::HResult (Interface::*)(P...))
{
}

#include "interfaces/Recorders.h"

class Silent : public plat::Dual<plat::Object, IReport> {
protected:
    template <typename... P>
    plat::HResult record(const char16_t*, P&...)
    {
        return plat::S_OK;
    }
};

static const auto report = plat::makeObject<IReportRecorder<Silent>>();

static void typedCall(benchmark::State& state)
{
    IReport& interface = *report;
    std::int32_t margin = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(interface.get_BottomMargin(margin));
}
BENCHMARK(typedCall);

static void lateCall(benchmark::State& state)
{
    plat::Variant margin;
    for (auto _ : state)
        benchmark::DoNotOptimize(callMember(*report, 0x415, plat::CallKind::get, {}, &margin));
}
BENCHMARK(lateCall);

static void callByItsName(benchmark::State& state)
{
    plat::Variant margin;
    for (auto _ : state)
        benchmark::DoNotOptimize(callByName(*report, u"bottomMargin", plat::CallKind::get, {}, &margin));
}
BENCHMARK(callByItsName);
