#include "ktlib/base/KTMessages.h"

#include "ktlib/base/KTString.h"

#include <algorithm>

static const char16_t* findText(KTCode id)
{
    auto messages = getEnglishMessages();
    auto found = std::ranges::lower_bound(messages, id.value(), {}, &KTMessage::id);
    return found != messages.end() && found->id == id.value() ? found->text : nullptr;
}

// %1s, %2d, %3l name an argument by its number; %% is a percent sign; any other % stands for itself. What is
// inserted is not looked through again.
static std::u16string fillMessage(std::u16string_view text, std::span<const KTMessageArgument> arguments)
{
    std::u16string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] != u'%' || i + 1 == text.size()) {
            result += text[i];
            continue;
        }
        if (text[i + 1] == u'%') {
            result += u'%';
            ++i;
            continue;
        }
        std::size_t end = i + 1;
        std::size_t number = 0;
        for (; end < text.size() && text[end] >= u'0' && text[end] <= u'9' && number < 100; ++end)
            number = number * 10 + (text[end] - u'0');
        bool isInsert = number > 0 && end < text.size() && (text[end] == u's' || text[end] == u'd' || text[end] == u'l');
        if (!isInsert) {
            result += text[i];
            continue;
        }
        if (number <= arguments.size()) {
            const KTMessageArgument& argument = arguments[number - 1];
            if (auto inserted = std::get_if<std::u16string_view>(&argument)) {
                result += *inserted;
            } else {
                KTString digits;
                digits.formatInt32s(std::get<std::int32_t>(argument));
                result += digits;
            }
        }
        i = end;
    }
    return result;
}

bool KTString::loadString(KTCode id)
{
    const char16_t* text = findText(id);
    m_text = text ? text : u"";
    return text != nullptr;
}

bool KTString::loadMessage(KTCode id, std::initializer_list<KTMessageArgument> arguments)
{
    const char16_t* text = findText(id);
    m_text = text ? fillMessage(text, {arguments.begin(), arguments.size()}) : u"";
    return text != nullptr;
}
