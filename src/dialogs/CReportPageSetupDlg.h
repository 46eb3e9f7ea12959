#pragma once

#include "dialogs/PrinterControls.h"
#include "ktlib/drawing/PageMargins.h"

// Lets the user choose the printer or none, the paper and, where the caller allows it, the margins. OK writes them into
// the setup; margins that are adjusted automatically are left to the caller.
class CReportPageSetupDlg final : public ModalDialog {
public:
    CReportPageSetupDlg(KTScreen&, plat::PageSetup&);

private:
    void addMargins();
    void addPrinterOptions();
    void choosePrinter();
    std::u16string getPrinterName() const { return m_noPrinter->isChecked ? u"" : m_printerName; }
    void showMargins(const PageMargins&);
    std::optional<PageMargins> readMargins() const; // nothing if one is no length, or if they leave no room
    void adjustMargins();
    void update() override;
    void onOk() override;

    plat::PageSetup& m_setup;
    const PageMargins m_givenMargins;
    const Twips m_twipsPerUnit; // the edits show centimetres or inches
    plat::DeviceMode m_mode;
    std::u16string m_printerName; // empty if none is installed
    std::array<KTControl*, 4> m_margins {};
    KTControl* m_sample;
    KTControl* m_adjust;
    KTControl* m_noPrinter;
    KTControl* m_choosePrinter;
};
