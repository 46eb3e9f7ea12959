/*
 * Decodes a submitted prompting page and reads the answers from it. The constructor splits the
 * encoded pairs and collects the values under their names in the order of submission. readAnswer
 * then looks up a question's fields by word and index, and addRanges puts range fields together by
 * their position. Nothing is validated here.
 */
#include "prompting/PromptForm.h"

#include <charconv>

KTString promptForm::numbered(std::u16string_view word, std::size_t number)
{
    return KTString(word) + KTString::fromUtf8(std::to_string(number));
}

bool isPlainTextPrompt(const Prompt& prompt)
{
    return prompt.kind == PromptValueKind::string && prompt.rows.empty() && prompt.allowsCustomValues
        && !prompt.allowsMultipleValues && !prompt.allowsRangeValues;
}

// The escapes are gathered as bytes and converted at the end, because one character can span
// several: %C3%A9 is a single é. A % without two hexadecimal digits after it is kept as it stands.
static KTString decodeFormText(std::string_view text)
{
    std::string bytes;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char* digits = text.data() + i + 1;
        std::uint8_t byte = 0;
        if (text[i] == '%' && i + 2 < text.size() && std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) {
            bytes += static_cast<char>(byte);
            i += 2;
        } else {
            bytes += text[i] == '+' ? ' ' : text[i];
        }
    }
    return KTString::fromUtf8(bytes);
}

PromptFormValues::PromptFormValues(std::u16string_view encoded)
{
    const std::string text = KTString(encoded).toUtf8();
    for (std::string_view rest = text; !rest.empty();) {
        // Splitting comes before decoding, so an encoded & or = inside a value doesn't divide it.
        // A pair without = is dropped.
        const std::string_view pair = rest.substr(0, rest.find('&'));
        rest.remove_prefix(std::min(pair.size() + 1, rest.size()));
        if (const std::size_t sign = pair.find('='); sign != pair.npos)
            m_values[decodeFormText(pair.substr(0, sign)).string()].push_back(decodeFormText(pair.substr(sign + 1)));
    }
}

std::span<const KTString> PromptFormValues::getValues(const KTString& name) const
{
    auto found = m_values.find(name.string());
    return found == m_values.end() ? std::span<const KTString>() : found->second;
}

KTString PromptFormValues::getValue(const KTString& name, std::size_t occurrence) const
{
    const std::span<const KTString> values = getValues(name);
    return occurrence < values.size() ? values[occurrence] : KTString();
}

// The i-th start belongs with the i-th end and the i-th bounds, so the page has to submit the
// fields of all rows, even empty ones. A row with both ends empty adds nothing.
void PromptFormValues::addRanges(std::size_t index, std::vector<PromptValue>& values) const
{
    using namespace promptForm;
    using Bound = PromptValue::Bound;
    const std::size_t count =
        std::max(getValues(numbered(start, index)).size(), getValues(numbered(end, index)).size());
    for (std::size_t i = 0; i < count; ++i) {
        auto read = [&](std::u16string_view word) { return getValue(numbered(word, index), i); };
        auto readBound = [&](const KTString& text, std::u16string_view word) {
            return text.isEmpty() ? Bound::none : read(word) == u"excluded" ? Bound::excluded : Bound::included;
        };
        PromptValue range {.start = read(start), .end = read(end), .isRange = true};
        range.startBound = readBound(range.start, startBound);
        range.endBound = readBound(range.end, endBound);
        if (range.startBound != Bound::none || range.endBound != Bound::none)
            values.push_back(std::move(range));
    }
}

std::vector<PromptValue> PromptFormValues::readAnswer(const PromptQuestion& question, std::size_t index) const
{
    using namespace promptForm;
    // The group's field holds the indexes of its true questions: group2=5 makes question 5 true
    // and the others of group 2 false. An unchecked question thus still gets an answer.
    if (const auto& booleans = question.booleanGroup) {
        std::span<const KTString> checked = getValues(numbered(group, booleans->number));
        if (booleans->isExclusive && !checked.empty())
            checked = checked.first(1);
        return {{.start = std::ranges::count(checked, numbered({}, index)) > 0 ? u"true" : u"false"}};
    }
    // The presence of the field is enough, and it overrides whatever else was entered.
    if (!getValues(numbered(null, index)).empty())
        return {{.isNull = true}};

    std::vector<PromptValue> values;
    for (const KTString& value : getValues(numbered(chosen, index)))
        values.push_back({.start = value});
    const std::span<const KTString> texts = getValues(numbered(typed, index));
    for (const KTString& text : texts) {
        if (!text.isEmpty())
            values.push_back({.start = text});
    }
    addRanges(index, values);
    // An empty text box is submitted, while a missing one leaves texts empty. Just the former can
    // mean the empty text; otherwise the question stays unanswered.
    if (!values.empty() || texts.empty() || !isPlainTextPrompt(question.prompt))
        return values;
    // A password is never written into a page, so an empty box keeps the one that was entered before.
    const std::vector<PromptValue>& earlier = question.prompt.values;
    const bool keepsSecret = isSecretMask(question.prompt.editMask) && earlier.size() == 1 && !earlier.front().isNull;
    return keepsSecret ? earlier : std::vector {PromptValue()};
}
