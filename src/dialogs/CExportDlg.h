#pragma once

#include "dialogs/ModalDialog.h"

// Lets the user pick a format and a destination. OK writes them into the choice.
class CExportDlg final : public ModalDialog {
public:
    CExportDlg(KTScreen&, plat::ExportChoice&);

private:
    using Entries = std::vector<plat::ExportChoice::Entry>;

    KTControl& addList(KTControl& form, KTCode label, const Entries&, std::size_t selected);
    void describe(const KTControl& list, const Entries&);
    void update() override;
    void onOk() override;

    plat::ExportChoice& m_choice;
    KTControl* m_formats;
    KTControl* m_destinations;
    KTControl* m_description;
};

// Shows the options of a plug-in, a line for each. OK is enabled while all are valid, and writes them into the form.
class OptionFormDialog final : public ModalDialog {
public:
    OptionFormDialog(KTScreen&, plat::OptionForm&);

private:
    using Field = plat::OptionForm::Field;

    KTControl& addField(KTControl& form, const Field&);
    std::optional<std::vector<Field>> readFields() const;
    bool mayReplace(const Field&, const std::u16string& before);
    void update() override;
    void onOk() override;

    plat::OptionForm& m_form;
    std::vector<KTControl*> m_controls; // one for each field
};
