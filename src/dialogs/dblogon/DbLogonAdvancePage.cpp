#include "dialogs/dblogon/DbLogonSheet.h"
#include "platform/com/VariantConversion.h"

namespace {

class DbLogonAdvancePageEditValueDialog final : public ModalDialog {
public:
    // Without a property it asks for the name and value of a new one.
    DbLogonAdvancePageEditValueDialog(KTScreen& screen, const QEProperty* property)
        : ModalDialog(screen, dialogText(codes::dialogEditPropertyValue))
    {
        leastWidth = 60;
        KTControl& form = root.add(Kind::form);
        name = &form.add({.kind = Kind::edit, .label = dialogText(codes::dialogProperty)});
        value = &form.add({.kind = property && property->isSecret() ? Kind::password : Kind::edit,
            .label = dialogText(codes::dialogValue)});
        addButtons();
        if (!property)
            return;
        name->text = logon::getDisplayName(*property);
        name->isReadOnly = true;
        value->text = property->getText().string();
        value->isReadOnly = property->getFlags() & qe::readOnlyProperty;
        nextFocus = value;
    }

    KTControl* name;
    KTControl* value;
};

} // namespace

DbLogonAdvancePage::DbLogonAdvancePage(DbLogonSheet& sheet, QERef<QEProperty> property)
    : DbLogonPage(sheet, std::move(property))
    , m_list(body->add(KTControl::Kind::table))
{
    m_list.headings = {dialogText(codes::dialogNameColumn), dialogText(codes::dialogValueColumn)};
    m_list.on(KTControl::Event::doubleClicked, [this] { editValue(); });
    KTControl& row = body->add(KTControl::Kind::row);
    row.addButton(dialogText(codes::dialogAddProperty), [this] { addProperty(); });
    row.addButton(dialogText(codes::dialogEditValue), [this] { editValue(); });
    row.addButton(dialogText(codes::dialogRemoveProperty), [this] { removeProperty(); });
}

void DbLogonAdvancePage::onSetActive()
{
    const QEProperty* descriptor = findChild(logon::requestHandler);
    if (!descriptor)
        return fill(findChild(logon::tabProperties));
    const std::optional<std::uint32_t> handler = logon::readUIntValue(descriptor);
    const QERef<QEPropertyBag> reply = handler ? m_sheet.sendRequest(*handler, logon::pageActivation) : nullptr;
    if (QEProperty* shown = reply ? reply->find(logon::tabProperties) : nullptr) {
        replaceContents(*shown);
        fill(shown);
    }
}

void DbLogonAdvancePage::fill(QEProperty* tabProperties)
{
    m_listed = tabProperties ? &tabProperties->getChildren() : nullptr;
    showRows();
    m_list.selection = m_list.items.empty() ? KTControl::none : 0;
}

void DbLogonAdvancePage::showRows()
{
    m_list.items.clear();
    if (!m_listed)
        return;
    for (const QERef<QEProperty>& property : m_listed->getProperties()) {
        const KTString value = property->getText();
        m_list.items.push_back(logon::getDisplayName(*property));
        m_list.items.push_back(property->isSecret() && !value.isEmpty() ? u"********" : value.string());
    }
}

QERef<QEProperty> DbLogonAdvancePage::getSelected() const
{
    return m_list.hasSelection() ? m_listed->getProperties()[m_list.selection] : nullptr;
}

void DbLogonAdvancePage::addProperty()
{
    DbLogonAdvancePageEditValueDialog dialog(m_sheet.getScreen(), nullptr);
    if (!m_listed || !dialog.run() || dialog.name->text.empty())
        return;
    m_listed->add(plat::makeObject<QEProperty>(dialog.name->text, dialog.value->text));
    showRows();
}

// The value keeps its type. A text that can't be converted to it is refused.
void DbLogonAdvancePage::editValue()
{
    const QERef<QEProperty> property = getSelected();
    if (!property)
        return;
    DbLogonAdvancePageEditValueDialog dialog(m_sheet.getScreen(), property.get());
    if (!dialog.run() || dialog.value->text == property->getText().string())
        return;
    plat::Variant value = dialog.value->text;
    const plat::VariantType type = property->getValue().getType();
    if (type != plat::vt::empty && type != plat::vt::null && plat::failed(plat::changeType(value, type)))
        return;
    property->setValue(std::move(value));
    showRows();
}

void DbLogonAdvancePage::removeProperty()
{
    if (!m_list.hasSelection())
        return;
    (void)m_listed->remove(static_cast<std::uint32_t>(m_list.selection)); // every property has a row
    m_list.selection = KTControl::none;
    showRows();
}
