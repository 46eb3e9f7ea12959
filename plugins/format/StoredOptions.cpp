#include "plugins/format/StoredOptions.h"

#include "platform/files/Text.h"

// A line feed in a value is written as a byte that no UTF-8 text has.
void StoredOptions::linkLine(const char* name, std::string& value)
{
    constexpr char lineFeedInValue = '\xFF';
    const std::string head = std::string(name) + '=';
    if (!m_isDecoding) {
        std::ranges::replace(value, '\n', lineFeedInValue);
        m_text += head + value + '\n';
    } else if (std::size_t start = m_text.find('\n' + head); start != m_text.npos) {
        start += 1 + head.size();
        value = m_text.substr(start, m_text.find('\n', start) - start);
        std::ranges::replace(value, lineFeedInValue, '\n');
    }
}

void StoredOptions::operator()(const char* name, QPText& member)
{
    std::string value = member ? plat::toUtf8(std::u16string_view(member)) : "";
    linkLine(name, value);
    if (m_isDecoding)
        member = plat::fromUtf8(value).c_str();
}
