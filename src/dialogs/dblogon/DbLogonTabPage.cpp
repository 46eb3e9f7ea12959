/*
 * Builds a logon page's controls from the properties below its tab property and hands updates to
 * them. On activation the contents come from the driver's handler if the page names one, else from
 * the stored properties, and are rebuilt only after clear() has asked for it. populate() makes a
 * control with a label for a property and loads its value. The set of used access keys is shared
 * between labels, so the order of the properties decides which label gets a key first.
 */
#include "dialogs/dblogon/DbLogonSheet.h"

void DbLogonPage::forgetContents()
{
    clear();
    if (findChild(logon::tabProperties))
        (void)m_property->getChildren().remove(logon::tabProperties);
}

void DbLogonPage::replaceContents(QEProperty& tabProperties) { m_property->getChildren().add(&tabProperties); }

DbLogonTabPage::DbLogonTabPage(DbLogonSheet& sheet, QERef<QEProperty> property)
    : DbLogonPage(sheet, std::move(property))
{
    body->kind = KTControl::Kind::form;
}

void DbLogonTabPage::onSetActive()
{
    if (const QEProperty* descriptor = findChild(logon::requestHandler)) {
        clear();
        if (const std::optional<std::uint32_t> handler = logon::readUIntValue(descriptor))
            askHandlerForContents(*handler);
    } else if (QEProperty* shown = findChild(logon::tabProperties); shown && m_needsRebuild) {
        clear();
        populate(*shown);
        m_needsRebuild = false;
    } else {
        // The controls are still there, so they only load their values again.
        for (const auto& control : m_controls)
            control->loadValue();
    }
    for (const auto& control : m_controls)
        control->announceValue();
    chooseFocus();
}

void DbLogonTabPage::askHandlerForContents(std::uint32_t handler)
{
    const QERef<QEPropertyBag> reply = m_sheet.sendRequest(handler, logon::pageActivation);
    const std::vector<logon::Update> updates = logon::readUpdates(reply.get());
    // The reply counts as new contents only if its first update replaces the page described by its
    // first property. Other replies leave the page empty at this point.
    if (!updates.empty() && updates[0].item == reply->getProperties()[0]
        && updates[0].type == logon::Update::Type::replacePage) {
        if (QEProperty* shown =
                logon::findChildProperty(*updates[0].item, logon::tabProperties, logon::Search::subtree)) {
            replaceContents(*shown);
            populate(*shown);
        }
    }
    // The whole list goes on, including the first update, and only after the page has its
    // controls.
    m_sheet.processUpdates(updates);
}

void DbLogonTabPage::clear()
{
    // This is a plain pointer to one of the controls removed below, so it must not outlive them.
    m_sheet.nextFocus = nullptr;
    m_controls.clear();
    body->children.clear();
    m_needsRebuild = true;
}

void DbLogonTabPage::populate(QEProperty& tabProperties)
{
    // Starting from the sheet's own buttons keeps the labels off their keys and frees the keys of
    // earlier contents.
    m_accessKeys = m_sheet.getAccessKeys();
    for (const QERef<QEProperty>& property : logon::getChildren(&tabProperties)) {
        if (auto control = DbLogonPropertyControl::create(m_sheet, *body, property, makeLabel(*property)))
            m_controls.emplace_back(std::move(control))->loadValue();
    }
}

static char16_t toAccessKey(char16_t character) { return static_cast<char16_t>(std::toupper(character)); }

std::optional<std::size_t> DbLogonTabPage::assignAccessKey(std::u16string_view text)
{
    constexpr char16_t lastAscii = 0x7F;
    for (std::size_t position = 0; position < text.size(); ++position) {
        const char16_t character = text[position];
        // The ASCII test comes first because isalnum() takes only small values. insert() both
        // tests and reserves the key, so upper and lower case count as one.
        if (character <= lastAscii && std::isalnum(character) && m_accessKeys.insert(toAccessKey(character)).second)
            return position;
    }
    return std::nullopt;
}

std::u16string DbLogonTabPage::makeLabel(const QEProperty& property)
{
    std::u16string label = logon::getDisplayName(property);
    const KTString& name = property.getName();
    // If N is taken, "Name" becomes "N&ame:". If the display name has no free character, the
    // property's name supplies one: "User" appends "(&U)" before the colon. If both fail, the
    // label has no access key.
    if (const std::optional<std::size_t> position = assignAccessKey(label))
        label.insert(*position, 1, u'&');
    else if (const std::optional<std::size_t> inName = assignAccessKey(name))
        label += {u'(', u'&', toAccessKey(name[*inName]), u')'};
    return label.empty() ? label : label + u":";
}

// The focus goes to the first control that waits for a value, or else to the first one that takes any.
void DbLogonTabPage::chooseFocus()
{
    const KTControl* first = nullptr;
    for (const auto& control : m_controls) {
        if (!control->canTakeFocus())
            continue;
        if (control->getText().empty()) {
            first = &control->getInput();
            break;
        }
        if (!first)
            first = &control->getInput();
    }
    m_sheet.nextFocus = first;
}

void DbLogonTabPage::commitAll()
{
    for (const auto& control : m_controls)
        control->commitValue();
}

bool DbLogonTabPage::applyToControl(const logon::Update& update)
{
    // The first control with the property's name gets the update. The result tells the caller
    // whether there was one.
    const auto control = std::ranges::find(
        m_controls, update.item->getName(), [](const auto& candidate) { return candidate->getProperty().getName(); });
    if (control != m_controls.end())
        (*control)->applyUpdate(update);
    return control != m_controls.end();
}
