#include "dialogs/dblogon/DbLogonPropertyControl.h"

#include "dialogs/dblogon/DbLogonSheet.h"
#include "ktlib/base/KTText.h"

using logon::ControlType;

static std::optional<KTControl::Kind> getControlKind(ControlType type, const QEProperty& property)
{
    using Kind = KTControl::Kind;
    switch (type) {
    case ControlType::edit:
        return property.isSecret() ? Kind::password : Kind::edit;
    case ControlType::listBox:
        return Kind::listBox;
    case ControlType::dropDownList:
        return Kind::dropDownList;
    case ControlType::comboBox:
        return Kind::comboBox;
    case ControlType::checkBox:
        return Kind::checkBox;
    case ControlType::radioButton:
        return Kind::radioButton;
    case ControlType::pushButton:
    case ControlType::otherPushButton:
        return Kind::button;
    case ControlType::fileBrowse:
    case ControlType::folderBrowse:
        return Kind::row;
    }
    return std::nullopt;
}

std::unique_ptr<DbLogonPropertyControl> DbLogonPropertyControl::create(
    DbLogonSheet& sheet, KTControl& form, QERef<QEProperty> property, std::u16string label)
{
    using Kind = KTControl::Kind;
    const ControlType type = logon::getUiControlType(*property);
    const std::optional<Kind> kind = getControlKind(type, *property);
    if (!kind)
        return nullptr;

    KTControl& line = form.add(*kind);
    if (kind == Kind::button && label.ends_with(u':'))
        label.pop_back();
    const bool isButton = kind == Kind::button || kind == Kind::checkBox || kind == Kind::radioButton;
    (isButton ? line.text : line.label) = std::move(label);
    if (type == ControlType::edit)
        line.isReadOnly = property->getFlags() & qe::readOnlyProperty;
    else
        line.isEnabled = property->getFlags() != qe::readOnlyProperty;

    KTControl& input = kind == Kind::row ? line.add(Kind::edit) : line;
    auto control = std::make_unique<DbLogonPropertyControl>(sheet, line, input, std::move(property));
    if (kind == Kind::row) {
        const auto browse = type == ControlType::fileBrowse ? &DbLogonPropertyControl::browseForFile
                                                            : &DbLogonPropertyControl::browseForFolder;
        line.addButton(dialogText(codes::dialogBrowse), std::bind_front(browse, control.get()));
    }
    return control;
}

DbLogonPropertyControl::DbLogonPropertyControl(
    DbLogonSheet& sheet, KTControl& line, KTControl& input, QERef<QEProperty> property)
    : m_sheet(sheet)
    , m_line(line)
    , m_input(input)
    , m_property(std::move(property))
{
    setEntries(logon::findChildProperty(*m_property, logon::listValues));
    m_input.onEvent = std::bind_front(&DbLogonPropertyControl::onEvent, this);
}

bool DbLogonPropertyControl::isSwitch() const
{
    return m_input.kind == KTControl::Kind::checkBox || m_input.kind == KTControl::Kind::radioButton;
}

void DbLogonPropertyControl::setEntries(const QEProperty* list)
{
    std::vector<std::u16string>& items = m_input.items;
    items = logon::readStringListValue(list);
    std::ranges::stable_sort(items, [](const auto& a, const auto& b) { return StrCmpI(a, b) < 0; });
    const auto repeated = std::ranges::unique(items, [](const auto& a, const auto& b) { return StrCmpI(a, b) == 0; });
    items.erase(repeated.begin(), repeated.end());
    m_input.selection = KTControl::none;
}

// --- Values

std::u16string DbLogonPropertyControl::getText() const
{
    using Kind = KTControl::Kind;
    if (isSwitch())
        return m_input.isChecked ? u"TRUE" : u"FALSE";
    if (m_input.kind == Kind::listBox || m_input.kind == Kind::dropDownList)
        return m_input.hasSelection() ? m_input.items[m_input.selection] : u"";
    return m_input.kind == Kind::button ? u"" : m_input.text;
}

void DbLogonPropertyControl::showValue(const QEProperty& source)
{
    using Kind = KTControl::Kind;
    if (isSwitch()) {
        m_input.isChecked = logon::readBoolValue(&source).value_or(m_input.isChecked);
        return;
    }
    const std::optional<std::u16string> text = logon::readStringValue(&source);
    if (!text || m_input.kind == Kind::button)
        return;
    m_input.text = *text;
    if (m_input.kind == Kind::edit || m_input.kind == Kind::password)
        return;
    const auto entry = std::ranges::find_if(m_input.items,
        [&](const auto& item) { return !text->empty() && StringStartsWith(item, *text, KTCase::ignore); });
    if (entry != m_input.items.end()) {
        m_input.selection = static_cast<int>(entry - m_input.items.begin());
        m_input.text = *entry;
    } else if (m_input.kind == Kind::comboBox) {
        m_input.selection = KTControl::none;
    }
}

void DbLogonPropertyControl::loadValue()
{
    if (m_input.kind != KTControl::Kind::password)
        showValue(*m_property);
}

void DbLogonPropertyControl::announceValue()
{
    if (isSwitch() && logon::readBoolValue(m_property.get()))
        send(logon::buttonClick);
}

void DbLogonPropertyControl::commitValue()
{
    if (isSwitch())
        return logon::writeBoolValue(m_property.get(), m_input.isChecked);
    if (m_input.kind == KTControl::Kind::button || (m_input.kind == KTControl::Kind::password && !m_isChanged))
        return;
    if (const std::u16string text = getText(); text != m_property->getText().string()) {
        m_property->setValue(text);
        m_property->setType(QEType::string);
    }
}

// --- The handler

void DbLogonPropertyControl::onEvent(KTControl::Event event)
{
    using enum KTControl::Event;
    if (event == changed)
        m_isChanged = true;
    else if (event == clicked)
        send(logon::buttonClick);
    else if (event == selected)
        send(logon::selectionChanged);
    else if (event == doubleClicked)
        send(logon::doubleClick);
    else if (event == droppedDown)
        send(logon::dropDown);
}

void DbLogonPropertyControl::send(std::u16string_view message)
{
    if (const auto handler = logon::readUIntValue(logon::findChildProperty(*m_property, logon::requestHandler)))
        m_sheet.postRequest(*handler, message);
}

void DbLogonPropertyControl::applyUpdate(const logon::Update& update)
{
    using Kind = KTControl::Kind;
    using Type = logon::Update::Type;
    if (update.type == Type::show || update.type == Type::enable) {
        bool& state = update.type == Type::show ? m_line.isVisible : m_line.isEnabled;
        state = logon::readBoolValue(update.value.get()).value_or(state);
    } else if (update.type == Type::entries) {
        if (m_input.kind == Kind::comboBox || m_input.kind == Kind::dropDownList)
            setEntries(update.value.get());
    } else if (update.type == Type::value) {
        const std::u16string before = getText();
        showValue(*update.value);
        m_isChanged = true;
        // Only a change is reported, since the reply may hold the same update again.
        if (getText() != before && (isSwitch() || m_input.kind == Kind::listBox))
            send(isSwitch() ? logon::buttonClick : logon::selectionChanged);
    }
}

// --- Browsing. The sheet's folder follows a choice only if the choice started there.

void DbLogonPropertyControl::browseForFile()
{
    auto describe = [this](std::u16string_view name) {
        return logon::readStringValue(logon::findChildProperty(*m_property, name)).value_or(u"");
    };
    std::u16string start = describe(logon::fileBrowseInitDir);
    const bool usesSharedFolder = start.empty() && !m_sheet.sharedFolder.empty();
    if (usesSharedFolder)
        start = m_sheet.sharedFolder;
    if (!start.empty() && !start.ends_with(u'/'))
        start += u'/';

    KTScreen::FileChoice choice {.filter = describe(logon::fileBrowseFilter),
        .path = m_input.text.starts_with(u'/') ? m_input.text : start + m_input.text};
    if (!m_sheet.getScreen().chooseFile(0, KTScreen::FileUse::open, choice))
        return;
    m_input.text = choice.path;
    if (usesSharedFolder)
        m_sheet.sharedFolder = choice.path.substr(0, choice.path.rfind(u'/') + 1);
}

void DbLogonPropertyControl::browseForFolder()
{
    const bool usesSharedFolder = m_input.text.empty() && !m_sheet.sharedFolder.empty();
    KTScreen::FileChoice choice {
        .title = logon::readStringValue(logon::findChildProperty(*m_property, logon::dialogCaption)).value_or(u""),
        .path = usesSharedFolder ? m_sheet.sharedFolder : m_input.text};
    if (!m_sheet.getScreen().chooseFile(0, KTScreen::FileUse::folder, choice))
        return;
    m_input.text = choice.path;
    if (usesSharedFolder)
        m_sheet.sharedFolder = choice.path + (choice.path.empty() || choice.path.ends_with(u'/') ? u"" : u"/");
}
