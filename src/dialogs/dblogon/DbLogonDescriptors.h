#pragma once

#include "query/base/QEProperty.h"

// A driver describes its logon pages with child properties, the descriptors. These are their names and readers.
namespace logon {

inline constexpr std::u16string_view dialogCaption = u"PropInfo_DialogCaption";
inline constexpr std::u16string_view activePage = u"PropInfo_ActivePage";
inline constexpr std::u16string_view tab = u"PropInfo_Tab";
inline constexpr std::u16string_view advanceTab = u"PropInfo_AdvanceTab";
inline constexpr std::u16string_view tabProperties = u"PropInfo_TabProperties";
inline constexpr std::u16string_view requestHandler = u"PropInfo_RequestHandler";
inline constexpr std::u16string_view uiControlType = u"PropInfo_UiControlType";
inline constexpr std::u16string_view listValues = u"PropInfo_ListValues";
inline constexpr std::u16string_view fileBrowseFilter = u"PropInfo_FileBrowseFilter";
inline constexpr std::u16string_view fileBrowseInitDir = u"PropInfo_FileBrowseInitDir";
inline constexpr std::u16string_view updateMessageType = u"PropInfo_UpdateMessageType";
inline constexpr std::u16string_view updateToValue = u"PropInfo_UpdateToValue";

// The messages to a handler. Drivers rely on their spelling.
inline constexpr std::u16string_view buttonClick = u"UI_Message_ButtonClick";
inline constexpr std::u16string_view selectionChanged = u"UI_Message_SeletionChanged";
inline constexpr std::u16string_view doubleClick = u"UI_Message_DoubleClick";
inline constexpr std::u16string_view dropDown = u"UI_Message_DropDown";
inline constexpr std::u16string_view pageActivation = u"";

// Other values show nothing.
enum class ControlType : std::uint32_t {
    edit = 1,
    listBox = 3,
    dropDownList = 4,
    comboBox = 5,
    checkBox = 6,
    fileBrowse = 7,
    folderBrowse = 9,
    pushButton = 10,
    otherPushButton = 11,
    radioButton = 12,
};

// One item of a handler's reply.
struct Update {
    enum class Type : std::uint32_t { entries = 1, show, enable, activate, value, replacePage, forgetPage };

    QERef<QEProperty> item; // its name is that of the control's or the page's property
    Type type;
    QERef<QEProperty> value;
};
std::vector<Update> readUpdates(const QEPropertyBag* reply); // skips incomplete items

enum class Search { children, subtree };
QEProperty* findChildProperty(QEProperty&, std::u16string_view name, Search = Search::children);
std::vector<QERef<QEProperty>> getChildren(QEProperty*);

// These return nothing for null, and for a value of another kind.
std::optional<plat::VariantBool> readBoolValue(const QEProperty*);
std::optional<std::uint32_t> readUIntValue(const QEProperty*);
std::optional<std::u16string> readStringValue(const QEProperty*); // converts any kind
std::vector<std::u16string> readStringListValue(const QEProperty*);
void writeBoolValue(QEProperty*, bool); // only into a Boolean property

ControlType getUiControlType(QEProperty&);
std::u16string getDisplayName(const QEProperty&);

} // namespace logon
