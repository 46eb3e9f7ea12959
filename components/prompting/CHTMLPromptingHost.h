#pragma once

#include "ktlib/base/KTError.h"
#include "platform/system/UserInterface.h"
#include "prompting/PromptSet.h"

// One prompting run: it makes the pages for a set of questions, has the user interface show them, and checks each
// submission until all answers are valid. The answers are left in the questions.
class CHTMLPromptingHost {
public:
    enum class Mode { asking, viewOnly };
    enum class Outcome {
        answered, // also when there were no questions, and after viewing
        cancelled, // on the page
        closed, // the window went away without a last submission
    };

    CHTMLPromptingHost(PromptSet&, PromptingContext, Mode = Mode::asking);

    // A failure before the first page is returned. A later one is shown to the user and gives userCancelled.
    KTResult<Outcome> run();
    static void showFailure(const KTErrorChain&); // a cancellation is not shown

private:
    // What the rows of a question with a source were read for.
    struct ListState {
        std::optional<std::vector<std::vector<PromptValue>>> valuesAbove;
        bool allowsCustomValues = false; // as the report says
    };

    KTString getTitle() const;
    plat::PromptPage renderPage() const;
    KTResult<std::optional<Outcome>> submitPage(const plat::PromptFields&); // returns nothing to show the page again
    KTCode updateValueList(std::size_t index);
    void dropUnlistedValues(std::size_t index, const std::vector<PromptRow>& formerRows);
    KTResult<bool> areTypedValuesListed(std::size_t index) const;
    enum class Check { forLists, final };
    KTCode checkQuestions(Check);

    PromptSet& m_questions;
    PromptingContext m_context;
    Mode m_mode;
    KTString m_contextHandle;
    KTString m_focus;
    std::vector<ListState> m_lists; // these two have an entry for each question
    std::vector<KTString> m_complaints;
};
