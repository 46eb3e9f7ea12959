#include "ktlib/pictures/Printer.h"

#include "ktlib/archive/KTArchive.h"
#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/RecordType.h"

namespace {

// What a report keeps of its printer.
struct StoredPrinter {
    KTString driver;
    KTString name;
    KTString port;
    std::vector<std::byte> settings;
    bool isNoPrinter = false;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&StoredPrinter::driver>("driver"),
            stored<&StoredPrinter::name>("name"),
            stored<&StoredPrinter::port>("port"),
            stored<&StoredPrinter::settings, std::uint32_t>("settings"),
            stored<&StoredPrinter::isNoPrinter>("isNoPrinter"),
        };
        return {.type = RecordType::printer, .level = 1, .fields = fields};
    }
};

} // namespace

Printer::Printer(Kind kind, plat::PrinterNames names, Settings settings)
    : m_kind(kind)
    , m_names(std::move(names))
    , m_settings(std::move(settings))
    , m_isValid(isNoPrinter() || plat::findPrinter(m_names.device))
{
}

std::shared_ptr<Printer> Printer::share(Kind kind, const plat::PrinterNames& names, const Settings& settings)
{
    static std::mutex lock;
    static std::vector<std::weak_ptr<Printer>> printers;
    auto findOrKeep = [&](std::shared_ptr<Printer> candidate) {
        const std::scoped_lock guard(lock);
        std::erase_if(printers, [](const std::weak_ptr<Printer>& printer) { return printer.expired(); });
        for (const std::weak_ptr<Printer>& held : printers) {
            std::shared_ptr<Printer> printer = held.lock();
            const bool isEqual =
                printer && printer->m_kind == kind && printer->m_names == names && printer->m_settings == settings;
            if (!isEqual)
                continue;
            // A missing printer or margin is searched for again, since the print service may not have responded.
            const bool isWhole = printer->m_isValid && !printer->m_lacksMargins;
            if (isWhole || (candidate && !candidate->m_isValid))
                return printer;
        }
        if (candidate)
            printers.push_back(candidate);
        return candidate;
    };
    if (std::shared_ptr<Printer> found = findOrKeep(nullptr))
        return found;
    // Other threads needn't wait while the print service is asked for it.
    return findOrKeep(std::make_shared<Printer>(kind, names, settings));
}

std::shared_ptr<Printer> Printer::GetPrinter(
    const KTString& driver, const KTString& name, const KTString& port, const Settings& settings, std::uint32_t)
{
    const plat::PrinterNames names {driver.string(), name.string(), port.string()};
    if (!settings && plat::findPrinter(name))
        return share(Kind::device, names, plat::getDefaultMode(name));
    return share(Kind::device, names, settings);
}

std::shared_ptr<Printer> Printer::GetDefaultPrinter(const Settings& settings, std::uint32_t)
{
    std::optional<plat::PrinterNames> names = plat::getDefaultPrinter();
    return names ? GetPrinter(names->driver, names->device, names->port, settings) : nullptr;
}

std::shared_ptr<Printer> Printer::GetNoPrinter(const Settings& settings)
{
    return share(Kind::none, {}, settings ? settings : plat::getDefaultMode({}));
}

TwipSize Printer::getPageSize() const
{
    const plat::Size size = getMode().getPageSize();
    return {size.width, size.height};
}

const std::optional<plat::SheetMargins>& Printer::findMargins() const
{
    std::call_once(m_marginsFound, [this] {
        if (isNoPrinter())
            m_margins.emplace();
        else if (m_isValid)
            m_margins = plat::getPrinterMargins(m_names.device, getMode());
        m_lacksMargins = m_isValid && !m_margins && !plat::findPrinter(m_names.device); // else it has no such paper
    });
    return m_margins;
}

bool Printer::getMargins(PageMargins& margins) const
{
    const std::optional<plat::SheetMargins>& found = findMargins();
    if (found)
        margins = {.left = found->left, .right = found->right, .top = found->top, .bottom = found->bottom};
    return found.has_value();
}

std::unique_ptr<plat::Pages> Printer::createDC() const { return plat::createPages(m_names.device, getMode()); }

std::int32_t Printer::getMaxCopies() const { return plat::getMostCopies(m_names.device); }

KTCode Printer::store(KTRecordArchive& archive) const
{
    StoredPrinter record {m_names.driver, m_names.device, m_names.port};
    if (m_settings)
        record.settings = m_settings->toBytes();
    record.isNoPrinter = isNoPrinter();
    return storeRecord(archive, record);
}

KTResult<std::shared_ptr<Printer>> Printer::load(KTRecordArchive& archive)
{
    StoredPrinter record;
    TRY(loadRecord(archive, record));
    const Settings settings = plat::DeviceMode::fromBytes(record.settings);
    return record.isNoPrinter ? GetNoPrinter(settings) : GetPrinter(record.driver, record.name, record.port, settings);
}

KTResult<std::shared_ptr<Printer>> Printer::load(KTArchive& archive)
{
    StoredPrinter record;
    std::uint32_t size = 0;
    for (KTString* text : {&record.driver, &record.name, &record.port})
        TRY(archive.load(*text));
    TRY(archive.loadCount(size, 1));
    record.settings.resize(size);
    TRY(archive.loadBlock(record.settings.data(), size));
    return GetPrinter(record.driver, record.name, record.port, plat::DeviceMode::fromBytes(record.settings));
}
