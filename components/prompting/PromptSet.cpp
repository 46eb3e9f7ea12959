#include "prompting/PromptSet.h"

#include "messages/promptpage.h"

#include <charconv>

KTString PromptingContext::display(PromptValueKind kind, const KTString& value) const
{
    if (kind == PromptValueKind::boolean)
        return promptMessage(value == u"true" ? codes::promptTrue : codes::promptFalse);
    return toDisplayText && kind != PromptValueKind::string ? toDisplayText(kind, value) : value;
}

std::vector<std::size_t> getQuestionsAbove(const PromptSet& questions, std::size_t question)
{
    std::vector<std::size_t> above;
    for (auto index = questions[question].above; index; index = questions[*index].above)
        above.insert(above.begin(), *index);
    return above;
}

bool isSecretMask(const KTString& mask) { return mask.equalsNoCase(u"Password") || mask == u"*"; }

KTString promptMessage(KTCode code, std::u16string_view argument) { return KTString::fromMessage(code, {argument}); }

// Returns 0 for a text that is no number.
static double readPromptNumber(const KTString& text)
{
    std::string digits = text.toUtf8();
    double number = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    return number == number ? number : 0;
}

std::partial_ordering comparePromptValues(PromptValueKind kind, const KTString& a, const KTString& b)
{
    if (kind == PromptValueKind::number || kind == PromptValueKind::currency)
        return readPromptNumber(a) <=> readPromptNumber(b);
    if (kind == PromptValueKind::string)
        return a.CompareNoCase(b) <=> 0;
    return a.view() <=> b.view(); // the stored forms of dates and times sort as texts
}

void sortPromptRows(Prompt& prompt)
{
    // The methods from 1 on are pairs of an ascending and a descending one.
    static constexpr PromptValueKind orders[] = {
        PromptValueKind::string, PromptValueKind::number, PromptValueKind::dateTime};
    if (prompt.sortMethod < 1 || prompt.sortMethod > 2 * std::ssize(orders))
        return;
    PromptValueKind order = orders[(prompt.sortMethod - 1) / 2];
    bool isDescending = prompt.sortMethod % 2 == 0;
    auto isBefore = [&](const KTString& a, const KTString& b) {
        return comparePromptValues(order, isDescending ? b : a, isDescending ? a : b) < 0;
    };
    std::ranges::stable_sort(
        prompt.rows, isBefore, prompt.isSortedByDescription ? &PromptRow::description : &PromptRow::value);
}
