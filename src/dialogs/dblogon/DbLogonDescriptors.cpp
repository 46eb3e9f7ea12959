#include "dialogs/dblogon/DbLogonDescriptors.h"

#include "platform/com/SafeArray.h"
#include "platform/com/VariantConversion.h"

namespace logon {

std::vector<Update> readUpdates(const QEPropertyBag* reply)
{
    std::vector<Update> updates;
    if (!reply)
        return updates;
    for (const QERef<QEProperty>& item : reply->getProperties()) {
        const std::optional<std::uint32_t> type = readUIntValue(findChildProperty(*item, updateMessageType));
        if (QEProperty* value = findChildProperty(*item, updateToValue); value && type)
            updates.push_back({item, static_cast<Update::Type>(*type), value});
    }
    return updates;
}

QEProperty* findChildProperty(QEProperty& property, std::u16string_view name, Search search)
{
    if (!property.hasChildren())
        return nullptr;
    if (QEProperty* child = property.getChildren().find(name); child || search == Search::children)
        return child;
    for (const QERef<QEProperty>& child : property.getChildren().getProperties()) {
        if (QEProperty* found = findChildProperty(*child, name, search))
            return found;
    }
    return nullptr;
}

std::vector<QERef<QEProperty>> getChildren(QEProperty* property)
{
    if (!property || !property->hasChildren())
        return {};
    const auto children = property->getChildren().getProperties();
    return {children.begin(), children.end()};
}

template <typename T>
static std::optional<T> readValue(const QEProperty* property, QEType kind)
{
    const T* value = property && property->getType() == kind ? property->getValue().getIf<T>() : nullptr;
    return value ? std::optional<T>(*value) : std::nullopt;
}

std::optional<plat::VariantBool> readBoolValue(const QEProperty* property)
{
    return readValue<plat::VariantBool>(property, QEType::boolean);
}

std::optional<std::uint32_t> readUIntValue(const QEProperty* property)
{
    return readValue<std::uint32_t>(property, QEType::uint32);
}

std::optional<std::u16string> readStringValue(const QEProperty* property)
{
    if (!property)
        return std::nullopt;
    plat::Variant value = property->getValue();
    if (plat::failed(plat::changeType(value, plat::vt::bstr)))
        return std::nullopt;
    return std::u16string(value.getIf<plat::Bstr>()->view());
}

std::vector<std::u16string> readStringListValue(const QEProperty* property)
{
    std::vector<std::u16string> texts;
    const plat::SafeArray* array =
        property && property->getType() == QEType::string ? property->getValue().getArray() : nullptr;
    if (!array || array->getDimensions().size() != 1 || !array->getIf<plat::Variant>())
        return texts;
    for (const plat::Variant& element : *array->getIf<plat::Variant>()) {
        if (const auto* text = element.getIf<plat::Bstr>())
            texts.emplace_back(text->view());
    }
    return texts;
}

void writeBoolValue(QEProperty* property, bool value)
{
    if (property && property->getType() == QEType::boolean)
        property->setValue(value);
}

ControlType getUiControlType(QEProperty& property)
{
    if (const std::uint32_t type = readUIntValue(findChildProperty(property, uiControlType)).value_or(0))
        return static_cast<ControlType>(type);
    return property.getType() == QEType::boolean ? ControlType::checkBox : ControlType::edit;
}

std::u16string getDisplayName(const QEProperty& property)
{
    return (property.getLocalizedName().isEmpty() ? property.getName() : property.getLocalizedName()).string();
}

} // namespace logon
