#include "query/drivers/QELogonPage.h"

#include "messages/query.h"

static constexpr std::u16string_view logonPageName = u"Logon";
static constexpr std::u16string_view logonCaption = u"PropInfo_DialogCaption";

// The names that a host has set win over the driver's own. Where there is one, it is what the user must edit.
static QEProperty* findEditedProperty(const QEPropertyBag& properties, std::u16string_view name)
{
    constexpr std::pair<std::u16string_view, std::u16string_view> winners[] = {
        {u"DSN", u"PreQEServerName"}, {u"Database", u"PreQEDatabaseName"}, {u"Data File", u"PreQEDatabaseName"}};
    for (const auto& [own, winner] : winners) {
        if (own == name && !properties.getText(winner).isEmpty())
            return properties.find(winner);
    }
    return properties.find(name);
}

QELogonPage::QELogonPage(QEPropertyBag& properties)
    : m_properties(properties)
    , m_page(properties.set(logonPageName, {}, qe::hiddenProperty))
{
    properties.set(logonCaption, KTString::fromStringTable(codes::logonPage), qe::hiddenProperty);
    m_page.setLocalizedName(KTString::fromStringTable(codes::logonPage));
    m_page.getChildren().set(u"PropInfo_Tab", true);
    m_page.getChildren().set(u"PropInfo_TabProperties", {});
}

QEProperty& QELogonPage::add(std::u16string_view name, KTCode label, QEControl control, std::uint32_t flags)
{
    QEProperty* property = findEditedProperty(m_properties, name);
    if (!property)
        property = &m_properties.set(name, u"", flags);
    property->setLocalizedName(KTString::fromStringTable(label));
    property->getChildren().set(u"PropInfo_UiControlType", static_cast<std::uint32_t>(control));
    m_page.getChildren().find(u"PropInfo_TabProperties")->getChildren().add(property);
    return *property;
}

void QELogonPage::removeFrom(QEPropertyBag& properties)
{
    QEProperty* page = properties.find(logonPageName);
    QEProperty* shown = page ? page->getChildren().find(u"PropInfo_TabProperties") : nullptr;
    if (!shown)
        return;
    for (const QERef<QEProperty>& control : shown->getChildren().getProperties()) {
        if (QEProperty* property = properties.find(control->getName()))
            property->getChildren().removeAll();
    }
    (void)properties.remove(logonCaption);
    (void)properties.remove(logonPageName);
}
