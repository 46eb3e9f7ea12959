#pragma once

// Pieces of HTML, in UTF-8.
namespace html {

// Makes a text safe both as content and between the double quotes of an attribute.
std::string escape(std::string_view);
std::string escape(std::u16string_view);
void appendEscaped(std::string&, std::string_view);

std::string attribute(std::string_view name, std::string_view value); // with a space in front; escapes the value
std::string link(std::string_view address, std::string_view content, std::string_view target = {}); // content is HTML

std::string encodeForUrl(std::string_view); // one segment of a path, or one value of a query
std::string decodeFromQuery(std::string_view);
std::string makeDataUrl(std::string_view mediaType, std::span<const std::byte>);

// Everything up to and including the opening tag of the body. Without a language it is that of the user.
std::string startDocument(std::u16string_view title, std::string_view styleSheet, std::string language = {});
inline constexpr std::string_view endOfDocument = "</body>\n</html>\n";

} // namespace html
