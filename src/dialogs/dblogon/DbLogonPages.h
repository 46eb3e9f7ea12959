#pragma once

#include "dialogs/dblogon/DbLogonPropertyControl.h"

#include <set>

// A page of the logon sheet, made from the property that describes it.
class DbLogonPage {
public:
    DbLogonPage(DbLogonSheet& sheet, QERef<QEProperty> property)
        : m_sheet(sheet)
        , m_property(std::move(property))
    {
    }
    virtual ~DbLogonPage() = default;

    QEProperty& getProperty() const { return *m_property; }
    const std::shared_ptr<KTControl> body = std::make_shared<KTControl>();

    virtual void onSetActive() = 0;
    virtual void onRemoved() { } // from the sheet
    virtual void commitAll() { }
    virtual bool applyToControl(const logon::Update&) { return false; } // false: no control has that name
    void forgetContents();

protected:
    virtual void clear() = 0;
    QEProperty* findChild(std::u16string_view name) const { return logon::findChildProperty(*m_property, name); }
    void replaceContents(QEProperty& tabProperties);

    DbLogonSheet& m_sheet;

private:
    const QERef<QEProperty> m_property;
};

// Shows each of its properties with a control.
class DbLogonTabPage final : public DbLogonPage {
public:
    DbLogonTabPage(DbLogonSheet&, QERef<QEProperty>);

    void onSetActive() override;
    void onRemoved() override { m_needsRebuild = true; }
    void commitAll() override;
    bool applyToControl(const logon::Update&) override;

private:
    void clear() override;
    void askHandlerForContents(std::uint32_t handler);
    void populate(QEProperty& tabProperties);
    std::u16string makeLabel(const QEProperty&);
    std::optional<std::size_t> assignAccessKey(std::u16string_view text); // returns the key's position
    void chooseFocus();

    std::vector<std::unique_ptr<DbLogonPropertyControl>> m_controls;
    std::set<char16_t> m_accessKeys; // in upper case
    bool m_needsRebuild = true;
};

// Lists its properties with their values. The user's changes go straight into the properties.
class DbLogonAdvancePage final : public DbLogonPage {
public:
    DbLogonAdvancePage(DbLogonSheet&, QERef<QEProperty>);

    void onSetActive() override;

private:
    void clear() override { fill(nullptr); }
    void fill(QEProperty* tabProperties);
    void showRows();
    QERef<QEProperty> getSelected() const;
    void addProperty();
    void editValue();
    void removeProperty();

    KTControl& m_list;
    QERef<QEPropertyBag> m_listed; // row by row; may be null
};
