#include "query/drivers/QELogonPage.h"

#include "messages/query.h"

static KTString textOf(KTCode code)
{
    KTString text;
    text.loadString(code);
    return text;
}

QELogonPage::QELogonPage(QEPropertyBag& properties)
    : m_properties(properties)
    , m_page(properties.set(u"Logon", {}, qe::hiddenProperty))
{
    m_page.setLocalizedName(textOf(codes::logonPage));
    m_page.getChildren().set(u"PropInfo_Tab", true);
    m_page.getChildren().set(u"PropInfo_TabProperties", {});
}

QEProperty& QELogonPage::add(std::u16string_view name, KTCode label, QEControl control, std::uint32_t flags)
{
    QEProperty* property = m_properties.find(name);
    if (!property)
        property = &m_properties.set(name, u"", flags);
    property->setLocalizedName(textOf(label));
    property->getChildren().set(u"PropInfo_UiControlType", static_cast<std::uint32_t>(control));
    m_page.getChildren().find(u"PropInfo_TabProperties")->getChildren().add(property);
    return *property;
}
