#pragma once

#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/drawing/KTPort.h"
#include "ktlib/drawing/PageMargins.h"
#include "platform/printing/Printer.h"

#include <memory>
#include <mutex>
#include <optional>

class KTArchive;

// The printer of a report with its settings, or the placeholder for layout without one. It never changes: other
// settings are another object. One that isn't here keeps its names and settings, and its pages keep their size.
class Printer {
public:
    using Settings = std::optional<plat::DeviceMode>;

    // The same names and settings give the same object as long as anybody holds it. An unknown name gives a printer
    // that isn't valid.
    static std::shared_ptr<Printer> GetPrinter(
        const KTString& driver, const KTString& name, const KTString& port, const Settings&, std::uint32_t = 0);
    static std::shared_ptr<Printer> GetDefaultPrinter(const Settings& = {}, std::uint32_t = 0); // null: there is none
    static std::shared_ptr<Printer> GetNoPrinter(const Settings& = {});

    enum class Kind : bool { device, none };
    Printer(Kind, plat::PrinterNames, Settings); // for the operations above

    bool isValid() const { return m_isValid; } // the placeholder is
    bool isNoPrinter() const { return m_kind == Kind::none; }
    KTString getDriver() const { return m_names.driver; }
    KTString getName() const { return m_names.device; }
    KTString getPort() const { return m_names.port; }
    const plat::PrinterNames& getNames() const { return m_names; }
    // Where none were given, those that the printer has by itself; none only when it isn't here.
    const Settings& getSettings() const { return m_settings; }

    TwipSize getPageSize() const; // landscape pages are wider than high
    bool getMargins(PageMargins&) const; // which can't be printed on; false when the printer can't tell
    TwipPoint getPrintableOffset() const;

    // For measuring text as it will be printed, without any printer too.
    KTPort& getICPort();
    std::unique_ptr<plat::Surface> createIC() const;
    std::unique_ptr<plat::Pages> createDC() const;

    bool makesCopies() const { return true; } // by itself, so that a document is sent once
    std::int32_t getMaxCopies() const; // at least 1
    static bool setCopies(plat::Pages& pages, std::int32_t copies, bool collate)
    {
        return pages.setCopies(copies, collate);
    }

    // A record of its own, between the caller's records.
    KTCode store(KTRecordArchive&) const;
    static KTResult<std::shared_ptr<Printer>> load(KTRecordArchive&);
    static KTResult<std::shared_ptr<Printer>> load(KTArchive&); // the older form

private:
    static std::shared_ptr<Printer> share(Kind, plat::PrinterNames, const Settings&);
    plat::DeviceMode getMode() const { return m_settings.value_or(plat::DeviceMode()); }
    const std::optional<plat::SheetMargins>& findMargins() const; // asked of the printer once
    plat::SurfaceInfo describePage() const;

    const Kind m_kind;
    const plat::PrinterNames m_names;
    const Settings m_settings;
    bool m_isValid;
    mutable std::once_flag m_marginsFound;
    mutable std::optional<plat::SheetMargins> m_margins;
    std::once_flag m_informationMade;
    std::unique_ptr<plat::Surface> m_information;
    std::unique_ptr<KTPort> m_informationPort;
};
