#pragma once

#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/drawing/PageMargins.h"
#include "platform/printing/Printer.h"

class KTArchive;

// A report's printer with its settings, or the placeholder for layout without a printer. It is immutable: other
// settings mean another object. A printer that isn't installed keeps its names, settings and page size.
class Printer {
public:
    using Settings = std::optional<plat::DeviceMode>;

    // Returns the same object for the same names and settings while anybody holds it. An unknown name gives an invalid
    // printer.
    static std::shared_ptr<Printer> GetPrinter(
        const KTString& driver, const KTString& name, const KTString& port, const Settings&, std::uint32_t = 0);
    static std::shared_ptr<Printer> GetDefaultPrinter(const Settings& = {}, std::uint32_t = 0); // null: there is none
    static std::shared_ptr<Printer> GetNoPrinter(const Settings& = {});

    enum class Kind : bool { device, none };
    Printer(Kind, plat::PrinterNames, Settings); // use the functions above instead

    bool isValid() const { return m_isValid; } // true for the placeholder
    bool isNoPrinter() const { return m_kind == Kind::none; }
    KTString getDriver() const { return m_names.driver; }
    KTString getName() const { return m_names.device; }
    KTString getPort() const { return m_names.port; }
    const plat::PrinterNames& getNames() const { return m_names; }
    // Returns the printer's defaults if no settings were given. Empty only when the printer isn't installed.
    const Settings& getSettings() const { return m_settings; }

    TwipSize getPageSize() const; // landscape pages are wider than high
    bool getMargins(PageMargins&) const; // the unprintable edges; returns false when they are unknown

    std::unique_ptr<plat::Pages> createDC() const;

    std::int32_t getMaxCopies() const; // at least 1
    static bool setCopies(plat::Pages& pages, std::int32_t copies, bool collate)
    {
        return pages.setCopies(copies, collate);
    }

    // The printer is a separate record between the caller's records.
    KTCode store(KTRecordArchive&) const;
    static KTResult<std::shared_ptr<Printer>> load(KTRecordArchive&);
    static KTResult<std::shared_ptr<Printer>> load(KTArchive&); // the older form

private:
    static std::shared_ptr<Printer> share(Kind, const plat::PrinterNames&, const Settings&);
    plat::DeviceMode getMode() const { return m_settings.value_or(plat::DeviceMode()); }
    const std::optional<plat::SheetMargins>& findMargins() const; // queries the printer only once

    const Kind m_kind;
    const plat::PrinterNames m_names;
    const Settings m_settings;
    bool m_isValid;
    mutable std::once_flag m_marginsFound;
    mutable std::optional<plat::SheetMargins> m_margins;
    mutable std::atomic<bool> m_lacksMargins = false; // because the print service didn't respond
};
