/*
 * Asks the user for the values of a set of questions by means of a page, and checks what comes
 * back. The constructor settles each question; run() loads the lists, shows the page and hands
 * over a callback for its submissions. Each submission goes through submitPage, which writes the
 * answers into the caller's questions and has checkQuestions refresh the lists and collect
 * complaints. As long as there is no outcome, the page is rendered again from this state. The
 * questions, m_lists and m_complaints run in parallel, by index.
 */
#include "prompting/CHTMLPromptingHost.h"

#include "ktlib/base/KTError.h"
#include "ktlib/module/KTAlert.h"
#include "messages/ktlib.h"
#include "messages/promptpage.h"
#include "platform/com/Guid.h"
#include "prompting/PromptChecks.h"
#include "prompting/PromptForm.h"
#include "prompting/PromptPageWriter.h"

#include <unordered_set>

// Settles the combinations of settings that would leave a question without any possible answer.
static void prepareQuestion(PromptQuestion& question)
{
    // Questions with a source get their rows later, from updateValueList, and secret ones must not
    // offer any.
    Prompt& prompt = question.prompt;
    if (question.hasSource || isSecretMask(prompt.editMask))
        prompt.rows.clear();
    if (prompt.kind == PromptValueKind::boolean && !question.hasSource) {
        for (const char16_t* value : {u"true", u"false"}) {
            if (std::ranges::count(prompt.rows, KTString(value), &PromptRow::value) == 0)
                prompt.rows.push_back({value, {}});
        }
    }
    if (prompt.kind == PromptValueKind::boolean) {
        prompt.allowsCustomValues = prompt.allowsRangeValues = false;
    } else if (prompt.rows.empty() && !question.hasSource) {
        // Without rows and without a source, typing is the only way to answer.
        prompt.allowsCustomValues = true;
    }
    sortPromptRows(prompt);
}

CHTMLPromptingHost::CHTMLPromptingHost(PromptSet& questions, PromptingContext context, Mode mode)
    : m_questions(questions)
    , m_context(std::move(context))
    , m_mode(mode)
    , m_contextHandle(plat::newGuid().toText())
    , m_complaints(questions.size())
{
    for (PromptQuestion& question : questions) {
        prepareQuestion(question);
        // Recorded after prepareQuestion, since updateValueList changes the flag in the prompt and
        // needs the settled one to return to.
        m_lists.push_back({.allowsCustomValues = question.prompt.allowsCustomValues});
    }
}

KTString CHTMLPromptingHost::getTitle() const
{
    return promptMessage(m_mode == Mode::viewOnly ? codes::currentParameterValues : codes::promptTitle);
}

plat::PromptPage CHTMLPromptingHost::renderPage() const
{
    const KTString html = writePromptPage({.questions = m_questions,
        .context = m_context,
        .complaints = m_complaints,
        .title = getTitle(),
        .contextHandle = m_contextHandle,
        .focus = m_focus,
        .isViewOnly = m_mode == Mode::viewOnly});
    return {html.string(), std::u16string(promptOkFunction), std::u16string(promptCancelFunction)};
}

// --- Lists and checks

// Reads the rows again if the answers above have changed. The list is empty while one of them is invalid.
KTCode CHTMLPromptingHost::updateValueList(std::size_t index)
{
    Prompt& prompt = m_questions[index].prompt;
    ListState& state = m_lists[index];
    std::vector<std::vector<PromptValue>> valuesAbove;
    for (const std::size_t above : getQuestionsAbove(m_questions, index)) {
        // Relies on checkQuestions going from first to last, so that the complaints above are
        // those of the current answers. Forgetting the former answers makes the list load again
        // once they are valid.
        if (!m_complaints[above].isEmpty()) {
            prompt.rows.clear();
            prompt.allowsCustomValues = state.allowsCustomValues;
            state.valuesAbove.reset();
            return success;
        }
        valuesAbove.push_back(m_questions[above].prompt.values);
    }
    // Before the first reading the state holds no answers at all, which differs from an empty list
    // of them. A question with none above it is therefore read once and not again.
    if (state.valuesAbove == valuesAbove)
        return success;
    PromptValueList list = TRY(m_context.readValueList(m_questions, index));
    prompt.rows = std::move(list.rows);
    // An incomplete list opens the question to typed values even if it is closed;
    // areTypedValuesListed then checks these.
    prompt.allowsCustomValues = state.allowsCustomValues || !list.isComplete;
    sortPromptRows(prompt);
    // Stored only after a successful reading, so a failure leaves the next call to try again.
    state.valuesAbove = std::move(valuesAbove);
    return success;
}

// What was chosen from the former rows of a narrowed list must not turn into a typed value.
void CHTMLPromptingHost::dropUnlistedValues(std::size_t index, const std::vector<PromptRow>& formerRows)
{
    Prompt& prompt = m_questions[index].prompt;
    // With former rows A, B and C and new rows B and D, A and C are gone. A chosen A is dropped,
    // while B and a typed X stay, as do null and ranges. The set only refers to the texts, so both
    // lists of rows must outlive it.
    std::unordered_set<std::u16string_view> gone;
    for (const PromptRow& row : formerRows)
        gone.insert(row.value);
    for (const PromptRow& row : prompt.rows)
        gone.erase(row.value);
    std::erase_if(prompt.values,
        [&](const PromptValue& value) { return !value.isNull && !value.isRange && gone.contains(value.start); });
}

// A list that is too long for the page lets the user type a value. If the list is closed, its source must have it.
KTResult<bool> CHTMLPromptingHost::areTypedValuesListed(std::size_t index) const
{
    const Prompt& prompt = m_questions[index].prompt;
    if (m_lists[index].allowsCustomValues || !prompt.allowsCustomValues)
        return true;
    // Starts with the rows on the page and then takes in each value met, so the source is asked
    // once for each text that is not listed. The two ends of a range are looked up as separate
    // values.
    std::unordered_set<std::u16string_view> seen;
    for (const PromptRow& row : prompt.rows)
        seen.insert(row.value);
    std::vector<PromptValue> typed;
    for (const PromptValue& value : prompt.values) {
        if (!value.isNull && value.startBound != PromptValue::Bound::none && seen.insert(value.start).second)
            typed.push_back({.start = value.start});
        if (value.isRange && value.endBound != PromptValue::Bound::none && seen.insert(value.end).second)
            typed.push_back({.start = value.end});
    }
    return typed.empty() || TRY(m_context.listHasValues(index, typed));
}

KTCode CHTMLPromptingHost::checkQuestions(Check check)
{
    for (std::size_t index = 0; index < m_questions.size(); ++index) {
        PromptQuestion& question = m_questions[index];
        if (question.hasSource) {
            // A copy, because updateValueList replaces the rows.
            const std::vector<PromptRow> formerRows = question.prompt.rows;
            TRY(updateValueList(index));
            if (check == Check::forLists)
                dropUnlistedValues(index, formerRows);
        }
        m_complaints[index] = checkPromptValues(question.prompt, m_context);
        // The source is asked only about answers that have passed the other checks. A complaint
        // set here also empties the lists that depend on this question, later in the same loop.
        if (check == Check::final && m_complaints[index].isEmpty() && !TRY(areTypedValuesListed(index)))
            m_complaints[index] = promptMessage(codes::promptNotInList);
    }
    // The complaints were still needed in the loop, to hold back lists below an invalid answer, so
    // they can be cleared only now.
    if (check == Check::forLists) // the user hasn't finished yet
        std::ranges::fill(m_complaints, KTString());
    return success;
}

// --- Submissions

static KTString findSubmittedField(const plat::PromptFields& fields, std::u16string_view name)
{
    auto found = std::ranges::find_if(fields, [&](const auto& field) { return field.first == name; });
    // A missing field reads the same as an empty one.
    return found == fields.end() ? KTString() : KTString(found->second);
}

KTResult<std::optional<CHTMLPromptingHost::Outcome>> CHTMLPromptingHost::submitPage(const plat::PromptFields& fields)
{
    // The page must return the handle that this object made for it; anything else is an error and
    // not another try.
    if (findSubmittedField(fields, promptForm::contextHandleField) != m_contextHandle)
        return KTRStoreError(codes::promptSubmissionInvalid);
    const PromptFormValues form(findSubmittedField(fields, promptForm::valueField));
    const KTString action = form.getValue(promptForm::action);
    // Viewing and cancelling both end before the answers are read, so the questions keep the
    // values they had.
    if (m_mode == Mode::viewOnly)
        return Outcome::answered;
    if (action == u"cancel")
        return Outcome::cancelled;

    for (std::size_t index = 0; index < m_questions.size(); ++index)
        m_questions[index].prompt.values = form.readAnswer(m_questions[index], index);
    m_focus = form.getValue(promptForm::focus);
    // Every action but a refresh or a cancel counts as the final answer.
    const Check check = action == u"refresh" ? Check::forLists : Check::final;
    TRY(checkQuestions(check));
    if (check == Check::final && std::ranges::all_of(m_complaints, &KTString::isEmpty))
        return Outcome::answered;
    return std::nullopt;
}

void CHTMLPromptingHost::showFailure(const KTErrorChain& errors)
{
    // Someone who has cancelled needs no message about it.
    if (errors.getFirstCode() == codes::userCancelled)
        return;
    KTCode code;
    KTString description;
    errors.findErrorCode(code, description);
    char digits[16];
    std::snprintf(digits, sizeof digits, "%X", static_cast<unsigned>(code.value()));
    const KTString text = KTString::fromMessage(codes::promptingFailed,
        {description.view(), promptMessage(codes::promptSource).view(), KTString::fromUtf8(digits).view()});
    KTAlert(promptMessage(codes::promptTitle), text);
}

KTResult<CHTMLPromptingHost::Outcome> CHTMLPromptingHost::run()
{
    if (m_questions.empty())
        return Outcome::answered;
    // A failure here goes straight to the caller, as no window is open yet. View mode shows the
    // values as they are and reads no lists.
    if (m_mode == Mode::asking)
        TRY(checkQuestions(Check::forLists));

    std::optional<Outcome> outcome;
    KTErrorChain errors;
    // Outcome and errors are captured by reference and read right after answerPrompts, so the
    // callback must have done its work by the time that call returns. Returning no page ends the
    // dialogue; returning one shows it again.
    auto submit = [&](const plat::PromptFields& fields) -> std::optional<plat::PromptPage> {
        if (outcome || !errors.isEmpty()) // a page may submit again while its window closes
            return std::nullopt;
        try {
            KTResult<std::optional<Outcome>> result = submitPage(fields);
            if (result.failed())
                errors = GetKTErrorChain(result.code());
            else if (!(outcome = *result))
                return renderPage();
        } catch (...) { // the caller is another library
            errors = GetKTErrorChain(KTRStoreException());
        }
        return std::nullopt;
    };
    plat::UserInterface& user = plat::userInterface();
    user.answerPrompts(user.activeWindow(), {getTitle().string(), renderPage(), submit});

    // No outcome and no error means that the window was closed without a submission, which is a
    // normal end when only viewing.
    if (errors.isEmpty())
        return outcome.value_or(m_mode == Mode::viewOnly ? Outcome::answered : Outcome::closed);
    showFailure(errors);
    // The user has seen the message by now, so the caller gets the code for a cancelled prompt in
    // place of the original one.
    return KTRStoreError(codes::userCancelled);
}
