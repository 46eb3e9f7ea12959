#include "Target.h"
#include "interfaces/IApplication.h"
#include "interfaces/IReport.h"
#include "lumo/CMApplication.h"

#include <cstdlib>
#include <sys/mman.h>
#include <unistd.h>

// Opens the input as a host opens a report file.
void readInput(std::span<const std::byte> input)
{
    static const int file = memfd_create("report", 0);
    static const KTString path = KTString::fromUtf8("/proc/self/fd/" + std::to_string(file));
    if (ftruncate(file, 0) != 0 || pwrite(file, input.data(), input.size(), 0) != std::ssize(input))
        std::abort();

    const Ref<CMApplication> application = CMApplication::create();
    Ref<IReport> report;
    (void)application->getInterface<IApplication>()->OpenReport(path, {}, report);
}
