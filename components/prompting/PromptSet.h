#pragma once

#include "prompting/PromptObjects.h"

// One question of a prompting run. `prompt.values` holds what the page shows at first, and afterwards the answer.
struct PromptQuestion {
    // Boolean questions with the same number stand together.
    struct BooleanGroup {
        std::size_t number = 0;
        bool isExclusive = false; // at most one is true
    };

    KTString name; // shown when the prompt has no text
    KTString reportName; // empty for the main report
    Prompt prompt;
    std::optional<BooleanGroup> booleanGroup;
    bool hasSource = false; // the context supplies `prompt.rows`
    std::optional<std::size_t> above; // the earlier question whose answer narrows these rows
};
using PromptSet = std::vector<PromptQuestion>;

// The rows of one level of a source.
struct PromptValueList {
    std::vector<PromptRow> rows;
    bool isComplete = true; // false if there were too many; the user may then type the others
};

// What a page needs from the report besides its questions.
struct PromptingContext {
    // Is called for questions with a source, once all questions above them have valid values.
    std::function<KTResult<PromptValueList>(const PromptSet&, std::size_t question)> readValueList;
    // Returns whether a list has all these discrete values. Is called only for lists that were incomplete.
    std::function<KTResult<bool>(std::size_t question, std::span<const PromptValue>)> listHasValues;
    // Returns a value in the user's local form. Without it, values are shown in their stored form.
    std::function<KTString(PromptValueKind, const KTString&)> toDisplayText;

    KTString display(PromptValueKind, const KTString& value) const;
};

// Returns the questions that narrow the given one, from the first level down.
std::vector<std::size_t> getQuestionsAbove(const PromptSet&, std::size_t question);
// Whether the values of a prompt with this edit mask are never shown.
bool isSecretMask(const KTString&);
// Orders the rows as the prompt's sort method asks.
void sortPromptRows(Prompt&);
// Compares two valid texts of the kind.
std::partial_ordering comparePromptValues(PromptValueKind, const KTString&, const KTString&);
// Returns the text of a message.
KTString promptMessage(KTCode, std::u16string_view argument = {});
