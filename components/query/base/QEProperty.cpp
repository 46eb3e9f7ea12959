#include "query/base/QEProperty.h"

#include "platform/com/VariantConversion.h"
#include "platform/files/Text.h"

QEProperty::QEProperty(KTString name, plat::Variant value, std::uint32_t flags)
    : m_name(std::move(name))
    , m_value(std::move(value))
    , m_type(QETypeOf(m_value.getType()))
    , m_flags(flags)
{
}

KTString QEProperty::getText() const
{
    if (const auto* text = m_value.getIf<plat::Bstr>())
        return text->view();
    plat::Variant text = m_value;
    if (plat::failed(plat::changeType(text, plat::vt::bstr)))
        return {};
    return text.getIf<plat::Bstr>()->view();
}

bool QEProperty::isSecret() const
{
    auto endsWith = [name = m_name.view()](std::u16string_view word) {
        return name.size() >= word.size() && plat::equalsIgnoreCase(name.substr(name.size() - word.size()), word);
    };
    if (m_name.equalsNoCase(u"pqopt")) // a list of options for PostgreSQL's client library
        return getText().findIgnoringCase(u"password") != KTString::notFound || (m_flags & qe::secretProperty);
    return (m_flags & qe::secretProperty) || endsWith(u"PWD") || endsWith(u"PASSWD") || endsWith(u"password");
}

QEPropertyBag& QEProperty::getChildren()
{
    if (!m_children) {
        m_children = plat::makeObject<QEPropertyBag>();
        if (m_isOfLogon)
            m_children->joinLogon();
    }
    return *m_children;
}

void QEProperty::joinLogon()
{
    if (!std::exchange(m_isOfLogon, true) && m_children)
        m_children->joinLogon();
}

QERef<QEProperty> QEProperty::copy() const
{
    auto result = plat::makeObject<QEProperty>(m_name, m_value, m_flags);
    result->m_localizedName = m_localizedName;
    result->m_description = m_description;
    result->m_type = m_type;
    if (m_children)
        result->m_children = m_children->copy();
    return result;
}

static auto findIn(const std::vector<QERef<QEProperty>>& properties, std::u16string_view name)
{
    return std::find_if(properties.begin(), properties.end(),
        [name](const auto& property) { return plat::equalsIgnoreCase(property->getName(), name); });
}

QEProperty* QEPropertyBag::find(std::u16string_view name) const
{
    auto place = findIn(m_properties, name);
    return place == m_properties.end() ? nullptr : place->get();
}

KTString QEPropertyBag::getText(std::u16string_view name) const
{
    const QEProperty* property = find(name);
    return property ? property->getText() : KTString();
}

bool QEPropertyBag::getFlag(std::u16string_view name) const
{
    const QEProperty* property = find(name);
    const auto* flag = property ? property->getValue().getIf<plat::VariantBool>() : nullptr;
    return flag && *flag;
}

void QEPropertyBag::joinLogon()
{
    m_isOfLogon = true;
    for (const QERef<QEProperty>& property : m_properties)
        property->joinLogon();
    noteOwnChange();
}

void QEPropertyBag::add(QERef<QEProperty> property)
{
    noteOwnChange();
    if (m_isOfLogon)
        property->joinLogon();
    auto place = m_properties.begin() + (findIn(m_properties, property->getName()) - m_properties.cbegin());
    if (place == m_properties.end())
        m_properties.push_back(std::move(property));
    else
        *place = std::move(property);
}

QEProperty& QEPropertyBag::set(std::u16string_view name, plat::Variant value, std::uint32_t flags)
{
    QEProperty* property = find(name);
    if (!property) {
        add(plat::makeObject<QEProperty>(name, std::move(value), flags));
        return *m_properties.back();
    }
    property->setType(QETypeOf(value.getType()));
    property->setValue(std::move(value));
    property->setFlags(flags);
    return *property;
}

QECode QEPropertyBag::remove(std::u16string_view name)
{
    auto place = findIn(m_properties, name);
    if (place == m_properties.end())
        return QEFail(plat::DISP_E_BADINDEX);
    noteOwnChange();
    m_properties.erase(place);
    return {};
}

QECode QEPropertyBag::remove(std::uint32_t index)
{
    if (index >= m_properties.size())
        return QEFail(plat::DISP_E_BADINDEX);
    noteOwnChange();
    m_properties.erase(m_properties.begin() + index);
    return {};
}

QERef<QEPropertyBag> QEPropertyBag::copy() const
{
    auto result = plat::makeObject<QEPropertyBag>();
    for (const auto& property : m_properties)
        result->m_properties.push_back(property->copy());
    return result;
}
