#include "plugins/htmlpage/HtmlText.h"

#include "platform/files/Text.h"
#include "platform/locale/Locale.h"
#include "plugins/common/Base64.h"

namespace html {

void appendEscaped(std::string& out, std::string_view text)
{
    auto isPlain = [](char c) {
        return static_cast<unsigned char>(c) >= ' ' && c != '&' && c != '<' && c != '>' && c != '"' && c != '\x7F';
    };
    while (!text.empty()) {
        const auto plain = static_cast<std::size_t>(std::ranges::find_if_not(text, isPlain) - text.begin());
        out += text.substr(0, plain);
        if (plain == text.size())
            return;
        const char c = text[plain];
        out += c == '&' ? "&amp;"
            : c == '<'  ? "&lt;"
            : c == '>'  ? "&gt;"
            : c == '"'  ? "&quot;"
            : c == '\t' ? "\t"
            : c == '\n' ? "\n"
                        : ""; // HTML has no way to write the other control characters
        text.remove_prefix(plain + 1);
    }
}

std::string escape(std::string_view text)
{
    std::string result;
    appendEscaped(result, text);
    return result;
}

std::string escape(std::u16string_view text) { return escape(plat::toUtf8(text)); }

std::string attribute(std::string_view name, std::string_view value)
{
    std::string result;
    result.reserve(name.size() + value.size() + 4);
    result.append(" ").append(name).append("=\"");
    appendEscaped(result, value);
    return result += '"';
}

std::string link(std::string_view address, std::string_view content, std::string_view target)
{
    return "<a" + attribute("href", address) + (target.empty() ? "" : attribute("target", target)) + ">"
        + std::string(content) + "</a>";
}

std::string encodeForUrl(std::string_view text)
{
    std::string result;
    for (const unsigned char c : text) {
        if ((c < 0x80 && std::isalnum(c)) || c == '-' || c == '.' || c == '_' || c == '~')
            result += static_cast<char>(c);
        else
            plat::appendPercentEncoded(result, c);
    }
    return result;
}

std::string decodeFromQuery(std::string_view text)
{
    auto digitAt = [&](std::size_t i) { return i < text.size() ? plat::hexDigit(text[i]) : -1; };
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '%' && digitAt(i + 1) >= 0 && digitAt(i + 2) >= 0) {
            result += static_cast<char>(digitAt(i + 1) * 16 + digitAt(i + 2));
            i += 2;
        } else {
            result += text[i] == '+' ? ' ' : text[i];
        }
    }
    return result;
}

std::string makeDataUrl(std::string_view mediaType, std::span<const std::byte> bytes)
{
    std::string url = "data:" + std::string(mediaType) + ";base64,";
    appendBase64(url, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    std::erase(url, '\n');
    return url;
}

std::string startDocument(std::u16string_view title, std::string_view styleSheet, std::string language)
{
    if (language.empty())
        language = plat::toUtf8(plat::localeName(plat::getUserLocale()));
    return "<!DOCTYPE html>\n<html" + attribute("lang", language)
        + ">\n<head>\n<meta charset=\"utf-8\">\n"
          "<meta name=\"viewport\" content=\"width=device-width\">\n<title>"
        + escape(title.empty() ? u"Report" : title) + "</title>\n<style>\n" + std::string(styleSheet)
        + "</style>\n</head>\n<body>\n";
}

} // namespace html
