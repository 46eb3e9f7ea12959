#pragma once

#include "prompting/PromptSet.h"

// The form of a prompting page, as it is submitted: URL-encoded pairs whose names may repeat. The name of a question's
// field is one of the words below followed by the question's index.
namespace promptForm {
inline constexpr std::u16string_view name = u"PROMPTING_FORM";
inline constexpr std::u16string_view valueField = u"PROMPTING_VALUE"; // carries the encoded pairs
inline constexpr std::u16string_view contextHandleField = u"PROMPTING_CONTEXTHANLDE";

inline constexpr std::u16string_view action = u"action"; // "ok", "cancel", or "refresh" to narrow the lists
inline constexpr std::u16string_view focus = u"focus"; // which field asked for the refresh; only the page reads it
inline constexpr std::u16string_view chosen = u"chosen"; // a value from the list
inline constexpr std::u16string_view typed = u"typed"; // ignored when empty
inline constexpr std::u16string_view null = u"null";
inline constexpr std::u16string_view start = u"start"; // of a range; empty for an open end
inline constexpr std::u16string_view end = u"end";
inline constexpr std::u16string_view startBound = u"startBound"; // "excluded"; anything else includes the end
inline constexpr std::u16string_view endBound = u"endBound";
inline constexpr std::u16string_view group = u"group"; // followed by a Boolean group's number: its true questions

KTString numbered(std::u16string_view word, std::size_t number);
} // namespace promptForm

// Whether the prompt is asked as one text box, where leaving it empty means the empty text.
bool isPlainTextPrompt(const Prompt&);

class PromptFormValues {
public:
    explicit PromptFormValues(std::u16string_view encoded);

    KTString getValue(const KTString& name, std::size_t occurrence = 0) const; // empty if it is missing
    // Returns what was entered for a question, unchecked.
    std::vector<PromptValue> readAnswer(const PromptQuestion&, std::size_t index) const;

private:
    std::span<const KTString> getValues(const KTString& name) const;
    void addRanges(std::size_t index, std::vector<PromptValue>&) const;

    std::map<std::u16string, std::vector<KTString>> m_values;
};
