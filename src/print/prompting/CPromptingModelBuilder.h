#pragma once

#include "print/prompting/PromptValueGroups.h"
#include "prompting/PromptSet.h"

// Turns parameter values into the questions of a prompting run, and the answers back into those values.
class CPromptingModelBuilder {
public:
    using Values = std::span<DSPromptingVarValue* const>;

    // `held` are all values of the run, in the order of their documents and fields. Parameters that a subreport gets
    // through links have none.
    explicit CPromptingModelBuilder(Values held);

    // Returns the values that are missing, and those that share a prompt group or a Boolean group with one.
    std::vector<DSPromptingVarValue*> selectPromptedValues() const;
    static bool needsListOfValues(Values);
    // Returns the missing values without which a command or procedure can't give the lists for `asked`.
    std::vector<DSPromptingVarValue*> selectValuesNeededByLists(Values asked) const;

    KTCode addParameterPrompts(Values asked); // called once
    PromptSet& getQuestions() { return m_questions; }
    KTResult<PromptingContext> buildPromptingContext(); // it refers to this object

    // --- After the run. Answers are converted first, so a failure changes no value.
    KTCode applyAnswers();
    void markUnansweredParameters(const RDReportDocument&); // those that allow the null value take it

    // --- For designers
    // One of these is called once, in place of addParameterPrompts.
    KTCode addViewOnlyPrompts();
    void addGroupPrompts(std::span<const PromptGroup>, RDReportDocument&);
    KTResult<std::vector<PromptGroup>> buildAnsweredGroupList(std::span<const PromptGroup> asked);

private:
    // Where a question comes from.
    struct Origin {
        RDReportDocument* document = nullptr;
        DSPromptingVarValue* value = nullptr; // null for a level that only narrows others
        PromptSourceLevel level; // if it has a source
    };

    const PromptValueSource* findReadableSource(const RDReportDocument&, const PromptGroup*) const;
    std::size_t addQuestion(PromptQuestion, Origin);
    std::size_t addLevel(RDReportDocument&, const PromptGroup&, std::size_t level, std::optional<std::size_t> above);
    std::size_t findPlaceFor(RDPromptingVarFieldDefinition&);
    KTCode fillPromptValues(std::size_t question);
    KTCode buildValueGroups(RDReportDocument&);
    // With `only`, the list is narrowed to those values.
    KTResult<PromptValueList> readValueListOf(std::size_t question, const Prompt* only = nullptr) const;
    KTResult<bool> listHasValues(std::size_t question, std::span<const PromptValue>) const;

    Values m_held;
    PromptSet m_questions;
    std::vector<Origin> m_origins; // one for each question
    std::map<const PromptGroup*, std::vector<std::size_t>> m_cascades; // the question of each level
    std::map<std::pair<const RDReportDocument*, std::uint16_t>, PromptQuestion::BooleanGroup> m_booleanGroups;
    std::map<const RDReportDocument*, PromptValueGroups> m_valueGroups;
};
