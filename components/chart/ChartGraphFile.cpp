// A graph file is text in UTF-8. Its first line names the format, and each further line is an attribute:
//
//     chart 1247
//     # A comment
//     graphType = 2 8
//     fillColour 8 0 0 = 14848 25856 38912
//     titleWords 5 = "Sales"
//
// Object, series and group follow the name; those left out are 1, all and all. A template may begin with the lines of
// another one by saying `use Name`.

#include "chart/ChartGraph.h"

#include "platform/system/Resources.h"

#include <charconv>

namespace {

constexpr std::string_view firstLine = "chart 1247\n";
constexpr std::string_view useTemplate = "use ";

std::string_view takeUpTo(std::string_view& text, char separator)
{
    const std::string_view taken = text.substr(0, text.find(separator));
    text.remove_prefix(std::min(taken.size() + 1, text.size()));
    return taken;
}

// Takes the numbers at the start of the text, each followed by a blank or the end. Returns how many there were.
template <typename T>
std::size_t takeNumbers(std::string_view& text, std::span<T> numbers)
{
    std::size_t count = 0;
    for (; count < numbers.size(); ++count) {
        std::string_view rest = text;
        const std::string_view word = takeUpTo(rest, ' ');
        const auto [end, error] = std::from_chars(word.begin(), word.end(), numbers[count]);
        if (error != std::errc() || end != word.end())
            break;
        text = rest;
    }
    return count;
}

void appendNumber(std::string& file, double number)
{
    char digits[32];
    file += ' ';
    file.append(digits, std::to_chars(std::begin(digits), std::end(digits), number).ptr);
}

void appendQuoted(std::string& file, const KTString& text)
{
    file += " \"";
    for (const char byte : text.toUtf8()) {
        if (byte == '\\' || byte == '\n')
            file += '\\';
        file += byte == '\n' ? 'n' : byte;
    }
    file += '"';
}

std::optional<KTString> unquote(std::string_view quoted)
{
    if (quoted.empty())
        return KTString();
    if (quoted.size() < 2 || quoted.front() != '"' || quoted.back() != '"')
        return {};
    std::string text;
    for (std::size_t i = 1; i + 1 < quoted.size(); ++i) {
        const bool isEscaped = quoted[i] == '\\';
        const char byte = quoted[isEscaped ? ++i : i];
        text += isEscaped && byte == 'n' ? '\n' : byte;
    }
    return KTString::fromUtf8(text);
}

// Returns the lines of a template, with those of the template that it uses in front.
std::optional<std::string> readTemplate(std::string_view name)
{
    const std::span<const std::byte> bytes = plat::findResource(std::string(name) + ".3tf");
    std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    if (!text.starts_with(firstLine))
        return {};
    text.remove_prefix(firstLine.size());
    if (!text.starts_with(useTemplate))
        return std::string(text);
    const std::optional<std::string> used = readTemplate(takeUpTo(text, '\n').substr(useTemplate.size()));
    return used ? std::optional(*used + std::string(text)) : std::nullopt;
}

} // namespace

std::string ChartGraph::save() const
{
    std::string file(firstLine);
    for (const auto& [key, value] : m_look) {
        const ChartAttributeInfo& info = describe(key.attribute);
        const auto& [object, series, group] = key.element;
        file += info.name;
        if (key.element != ChartElement())
            appendNumber(file, static_cast<double>(object));
        if (key.element != ChartElement(object)) {
            appendNumber(file, series);
            appendNumber(file, group);
        }
        file += " =";
        for (const double number : std::span(value.numbers).first(info.width))
            appendNumber(file, number);
        if (!value.text.isEmpty())
            appendQuoted(file, value.text);
        file += '\n';
    }
    return file;
}

bool ChartGraph::readLines(std::string_view text, Attributes& attributes)
{
    if (!text.empty() && text.back() != '\n')
        return false;
    while (!text.empty()) {
        std::string_view line = takeUpTo(text, '\n');
        if (line.empty() || line.starts_with('#'))
            continue;
        const ChartAttributeInfo* info = findChartAttribute(takeUpTo(line, ' '));
        std::int16_t place[] = {static_cast<std::int16_t>(ChartObject::chart), ChartElement::all, ChartElement::all};
        takeNumbers<std::int16_t>(line, place);
        if (!info || takeUpTo(line, ' ') != "=")
            return false;
        ChartValue value;
        const std::size_t width = takeNumbers<double>(line, std::span(value.numbers).first(info->width));
        std::optional<KTString> valueText = unquote(line);
        if (width != info->width || !valueText)
            return false;
        value.text = std::move(*valueText);
        attributes[{info->number, {static_cast<ChartObject>(place[0]), place[1], place[2]}}] = std::move(value);
    }
    return true;
}

bool ChartGraph::load(std::string_view file)
{
    Attributes look;
    if (!file.starts_with(firstLine) || !readLines(file.substr(firstLine.size()), look))
        return false;
    m_look = std::move(look);
    setData({});
    return true;
}

bool ChartGraph::loadTemplate(std::string_view name)
{
    const std::optional<std::string> lines = readTemplate(name);
    return lines && load(std::string(firstLine) + *lines);
}
