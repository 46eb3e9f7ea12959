#pragma once

// Everything that separates the lines of a text. Some programs use other characters than CR and LF, such as word
// processors for a line break inside a paragraph.
inline constexpr std::u16string_view lineBreaks = u"\r\n\v\f\u0085\u2028\u2029";

// Returns the length of the line break at the start of the text: 0 for none, 2 for CR LF, otherwise 1.
inline std::size_t getLineBreakLength(std::u16string_view text)
{
    if (text.starts_with(u"\r\n"))
        return 2;
    return !text.empty() && lineBreaks.find(text.front()) != lineBreaks.npos ? 1 : 0;
}
