#pragma once

#include "dialogs/dblogon/DbLogonDescriptors.h"
#include "dialogs/model/KTDialog.h"

class DbLogonSheet;

// Ties one property to the control that shows it on a tab page.
class DbLogonPropertyControl {
public:
    // Adds the control to the form. Returns null for a property that isn't shown.
    static std::unique_ptr<DbLogonPropertyControl> create(
        DbLogonSheet&, KTControl& form, QERef<QEProperty>, std::u16string label);
    DbLogonPropertyControl(DbLogonSheet&, KTControl& line, KTControl& input, QERef<QEProperty>);

    const QEProperty& getProperty() const { return *m_property; }
    const KTControl& getInput() const { return m_input; }
    bool canTakeFocus() const { return m_line.isEnabled && m_line.isVisible && !m_input.isReadOnly; }
    std::u16string getText() const;

    void loadValue(); // a secret is never shown
    void announceValue(); // lets a check box or radio button report its state as a click
    void commitValue(); // a secret is written only when its box was changed
    void applyUpdate(const logon::Update&);

private:
    bool isSwitch() const;
    void setEntries(const QEProperty* list);
    void showValue(const QEProperty&);
    void onEvent(KTControl::Event);
    void send(std::u16string_view message);
    void browseForFile();
    void browseForFolder();

    DbLogonSheet& m_sheet;
    KTControl& m_line; // the input itself, or the row that holds it with its "..." button
    KTControl& m_input;
    const QERef<QEProperty> m_property;
    bool m_isChanged = false;
};
