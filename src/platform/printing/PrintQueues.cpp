#include "platform/printing/PrintQueues.h"

#include "platform/system/Library.h"
#include "platform/system/System.h"

#include <cstdlib>

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

namespace plat {

namespace {

class NoQueues final : public PrintQueues {
public:
    std::vector<PrintQueue> getQueues() override { return {}; }
    std::optional<Size> getDefaultSheet(std::u16string_view) override { return std::nullopt; }
    std::optional<SheetMargins> getMargins(std::u16string_view, Size) override { return std::nullopt; }
    std::vector<std::string> getSources(std::u16string_view) override { return {}; }
    bool print(std::u16string_view, const PrintJob&, const File&) override { return false; }
};

NoQueues none;

std::unique_ptr<PrintQueues> replacement;

bool answersOnThisMachine(std::uint16_t port)
{
    sockaddr_in address {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    const int connection = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const timeval patience {.tv_sec = 1}; // A firewall may swallow the question.
    setsockopt(connection, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    const bool answers = connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
    close(connection);
    return answers;
}

// Looks where CUPS itself would look, without loading it.
bool mayHavePrintService()
{
    const char* home = std::getenv("HOME");
    const std::string settings = std::string(home ? home : "") + "/.cups/client.conf";
    constexpr std::uint16_t printingPort = 631;
    return std::getenv("CUPS_SERVER") || std::getenv("IPP_PORT") || access("/etc/cups/client.conf", F_OK) == 0
        || access(settings.c_str(), F_OK) == 0 || access("/run/cups/cups.sock", F_OK) == 0
        || answersOnThisMachine(printingPort);
}

// Returns null if the library can't be loaded, for example because too many files are open. The next call tries again.
PrintQueues* loadSystemQueues()
{
    static Library library;
    if (!library.load(moduleFolder() + u"mobelux-print.so"))
        return nullptr;
    const auto entry = reinterpret_cast<decltype(&getCupsQueues)>(library.symbol("getCupsQueues"));
    return entry ? entry() : nullptr;
}

} // namespace

static PrintQueues& findQueues()
{
    if (replacement)
        return *replacement;
    static std::atomic<PrintQueues*> system = nullptr;
    static std::mutex loading;
    if (!system && mayHavePrintService()) { // checked at each call, since the print service may start later
        const std::scoped_lock lock(loading);
        if (!system)
            system = loadSystemQueues();
    }
    return system ? *system : none;
}

PrintQueuesCall getPrintQueues() { return PrintQueuesCall(findQueues()); }

void setPrintQueues(std::unique_ptr<PrintQueues> queues) { replacement = std::move(queues); }

} // namespace plat
