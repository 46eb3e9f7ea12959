#pragma once

#include "dialogs/PrinterControls.h"

// Lets the user choose the printer, the paper, the pages and the copies. Print and Apply write them into the choice.
class PFPrintDialog final : public ModalDialog {
public:
    PFPrintDialog(KTScreen&, plat::PrintChoice&);

private:
    void addPageRange(KTControl& group);
    std::optional<std::vector<plat::PageRange>> readPages() const;
    void update() override;
    void onOk() override;

    plat::PrintChoice& m_choice;
    plat::DeviceMode m_mode;
    KTControl* m_printers;
    KTControl* m_allPages;
    KTControl* m_currentPage;
    KTControl* m_ranges;
    KTControl* m_copies;
    KTControl* m_collate;
    KTControl* m_apply;
};
