#pragma once

// Everything that separates the lines of a text. Some programs use other characters than CR and LF, such as word
// processors for a line break inside a paragraph.
inline constexpr bool endsLine(char16_t unit)
{
    return (unit >= u'\n' && unit <= u'\r') || unit == u'\u0085' || unit == u'\u2028' || unit == u'\u2029';
}

// Returns npos if the text is one line.
inline std::size_t findLineBreak(std::u16string_view text)
{
    const auto found = std::ranges::find_if(text, endsLine);
    return found == text.end() ? text.npos : static_cast<std::size_t>(found - text.begin());
}

// Returns the length of the line break at the start of the text: 0 for none, 2 for CR LF, otherwise 1.
inline std::size_t getLineBreakLength(std::u16string_view text)
{
    if (text.starts_with(u"\r\n"))
        return 2;
    return !text.empty() && endsLine(text.front()) ? 1 : 0;
}
