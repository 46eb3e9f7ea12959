#include "platform/printing/PrintQueues.h"

#include "platform/system/Library.h"
#include "platform/system/System.h"

namespace plat {

namespace {

class NoQueues final : public PrintQueues {
public:
    std::vector<PrintQueue> getQueues() override { return {}; }
    std::optional<Size> getDefaultSheet(std::u16string_view) override { return std::nullopt; }
    std::optional<SheetMargins> getMargins(std::u16string_view, Size) override { return std::nullopt; }
    bool hasSource(std::u16string_view, std::string_view) override { return false; }
    bool print(std::u16string_view, const PrintJob&, const File&) override { return false; }
};

std::unique_ptr<PrintQueues> replacement;

PrintQueues& loadSystemQueues()
{
    static NoQueues none;
    static Library library;
    if (!library.load(moduleFolder() + u"mobelux-print.so"))
        return none;
    const auto entry = reinterpret_cast<decltype(&getCupsQueues)>(library.symbol("getCupsQueues"));
    return entry ? *entry() : none;
}

} // namespace

PrintQueues& getPrintQueues()
{
    if (replacement)
        return *replacement;
    static PrintQueues& system = loadSystemQueues();
    return system;
}

void setPrintQueues(std::unique_ptr<PrintQueues> queues) { replacement = std::move(queues); }

} // namespace plat
