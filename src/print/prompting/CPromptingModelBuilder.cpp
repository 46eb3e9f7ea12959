#include "print/prompting/CPromptingModelBuilder.h"

#include "data/DBDatabaseDefinition.h"
#include "data/parameters/DBListOfValues.h"
#include "ktlib/base/KTError.h"
#include "ktlib/files/KTMemFile.h"
#include "prompting/PromptManager.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"
#include "reportdef/fieldmgr/parameters/RDPromptAnswers.h"
#include "reportdef/fieldmgr/parameters/RDPromptValues.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

static RDPromptingVarFieldDefinition& fieldOf(const DSPromptingVarValue* value)
{
    return *value->getPromptingVarField();
}
static RDReportDocument& documentOf(const RDPromptingVarFieldDefinition& field)
{
    return *RDReportDocument::of(field.getDocument());
}
static bool isCurrent(const DSPromptingVarValue* value)
{
    return value->getNValues() + value->getNRanges() > 0 || value->holdsNullValue();
}
// Returns null unless the group has a source that still has its columns.
static const PromptValueSource* findIntactSource(const RDReportDocument& document, const PromptGroup* group)
{
    if (!group || group->sourceUri.isEmpty())
        return nullptr;
    RDReportDefinition& report = document.getDefinition();
    const PromptValueSource* source = report.getPromptManager()->find<PromptValueSource>(group->sourceUri);
    return source && canReadListOfValues(DBDatabaseDefinition::of(report), *source) ? source : nullptr;
}

// Returns whether the value is missing, and belongs to a command or procedure that the document's source reads.
static bool holdsUpSource(
    const DSPromptingVarValue* value, const RDReportDocument& document, const PromptValueSource* source)
{
    const RDPromptingVarFieldDefinition& field = fieldOf(value);
    if (!source || isCurrent(value) || &documentOf(field) != &document)
        return false;
    const auto parameters =
        DBDatabaseDefinition::of(document.getDefinition()).findTableParameters(field.getCreationName());
    return std::ranges::any_of(parameters, [&](const QEParameter* parameter) {
        const KTString& table = parameter->getTable().getName();
        return std::ranges::any_of(source->levels, [&](const PromptSourceLevel& level) {
            return table.equalsNoCase(level.value.table) || table.equalsNoCase(level.description.table);
        });
    });
}

CPromptingModelBuilder::CPromptingModelBuilder(Values held)
    : m_held(held)
{
}

// --- What is asked

static bool areAskedTogether(const RDPromptingVarFieldDefinition& a, const RDPromptingVarFieldDefinition& b)
{
    if (a.getDocument() != b.getDocument() || a.isInBooleanGroup() != b.isInBooleanGroup())
        return false;
    if (a.isInBooleanGroup())
        return a.getBooleanGroupNumber() == b.getBooleanGroupNumber();
    return &a == &b || (a.getPromptGroupObject() && a.getPromptGroupObject() == b.getPromptGroupObject());
}

std::vector<DSPromptingVarValue*> CPromptingModelBuilder::selectPromptedValues() const
{
    std::vector<DSPromptingVarValue*> prompted;
    std::ranges::copy_if(m_held, std::back_inserter(prompted), [&](const DSPromptingVarValue* value) {
        return std::ranges::any_of(m_held, [&](const DSPromptingVarValue* other) {
            return !isCurrent(other) && areAskedTogether(fieldOf(value), fieldOf(other));
        });
    });
    return prompted;
}

bool CPromptingModelBuilder::needsListOfValues(Values values)
{
    return std::ranges::any_of(values, [](const DSPromptingVarValue* value) {
        return findIntactSource(documentOf(fieldOf(value)), fieldOf(value).getPromptGroupObject()) != nullptr;
    });
}

std::vector<DSPromptingVarValue*> CPromptingModelBuilder::selectValuesNeededByLists(Values asked) const
{
    std::vector<DSPromptingVarValue*> needed;
    std::ranges::copy_if(m_held, std::back_inserter(needed), [&](const DSPromptingVarValue* value) {
        return std::ranges::any_of(asked, [&](const DSPromptingVarValue* other) {
            const RDReportDocument& document = documentOf(fieldOf(other));
            return holdsUpSource(value, document, findIntactSource(document, fieldOf(other).getPromptGroupObject()));
        });
    });
    return needed;
}

// --- Questions

// Returns null if the group's list can't be read now. Its parameters are then asked as typed values.
const PromptValueSource* CPromptingModelBuilder::findReadableSource(
    const RDReportDocument& document, const PromptGroup* group) const
{
    const PromptValueSource* source = findIntactSource(document, group);
    auto holdsUp = [&](const DSPromptingVarValue* value) { return holdsUpSource(value, document, source); };
    return std::ranges::any_of(m_held, holdsUp) ? nullptr : source;
}

std::size_t CPromptingModelBuilder::addQuestion(PromptQuestion question, Origin origin)
{
    question.reportName = origin.document->isSubreport() ? origin.document->getSubreportName() : KTString();
    m_questions.push_back(std::move(question));
    m_origins.push_back(std::move(origin));
    return m_questions.size() - 1;
}

std::size_t CPromptingModelBuilder::addLevel(
    RDReportDocument& document, const PromptGroup& group, std::size_t level, std::optional<std::size_t> above)
{
    const Prompt& prompt = group.prompts[level];
    const PromptValueSource* source = findReadableSource(document, &group);
    const std::size_t sourceLevel = prompt.attachment ? prompt.attachment->level : level;
    if (!source || sourceLevel >= source->levels.size())
        return addQuestion({.name = prompt.name, .prompt = prompt}, {.document = &document});
    if (above && !m_questions[*above].hasSource)
        above.reset();
    return addQuestion({.name = prompt.name, .prompt = prompt, .hasSource = true, .above = above},
        {.document = &document, .level = source->levels[sourceLevel]});
}

// Returns a question that no other parameter has taken. The levels above it are shared by all parameters of its group.
std::size_t CPromptingModelBuilder::findPlaceFor(RDPromptingVarFieldDefinition& field)
{
    RDReportDocument& document = documentOf(field);
    const Prompt* prompt = field.getPromptObject();
    const PromptGroup* group = field.getPromptGroupObject();
    if (!prompt)
        return addQuestion({.prompt = {.kind = valueTypeToPromptValueKind(field.getValueType())}}, {&document});
    if (field.isInBooleanGroup() || !findReadableSource(document, group))
        return addQuestion({.prompt = *prompt}, {&document});

    const auto level = static_cast<std::size_t>(prompt - group->prompts.data());
    std::vector<std::size_t>& cascade = m_cascades[group];
    while (cascade.size() <= level) {
        auto above = cascade.empty() ? std::nullopt : std::optional(cascade.back());
        cascade.push_back(addLevel(document, *group, cascade.size(), above));
    }
    const std::size_t place = cascade[level];
    return m_origins[place].value ? addLevel(document, *group, level, m_questions[place].above) : place;
}

static PromptSelection loadSelectedObjects(const DSPromptingVarValue& value)
{
    PromptSelection selection;
    KTMemFile stream(value.getSelectedObjects());
    if (value.getSelectedObjects().empty() || loadPromptObjectFromStream(stream, selection).succeeded())
        return selection;
    KTRIgnoreError();
    return {};
}

KTCode CPromptingModelBuilder::fillPromptValues(std::size_t question)
{
    const DSPromptingVarValue* value = m_origins[question].value;
    const RDPromptingVarFieldDefinition& field = fieldOf(value);
    std::vector<PromptValue>& shown = m_questions[question].prompt.values;
    if (!isCurrent(value)) {
        if (std::vector<PromptValue> defaults = getDefaultPromptValues(field); !defaults.empty())
            shown = std::move(defaults);
        else if (field.parameterType == vxStoreProcedureParameter && !field.isUsed() && field.allowsNullValue())
            shown = {{.isNull = true}};
        return success;
    }
    shown = TRY(fillValueList(*value));
    PromptSelection selection = loadSelectedObjects(*value);
    std::vector<std::size_t> above = getQuestionsAbove(m_questions, question);
    if (selection.levels.size() != above.size() + 1)
        return success;
    for (std::size_t level = 0; level < above.size(); ++level) {
        if (const DSPromptingVarValue* own = m_origins[above[level]].value; !own || !isCurrent(own))
            m_questions[above[level]].prompt.values = std::move(selection.levels[level].values);
    }
    return success;
}

KTCode CPromptingModelBuilder::addParameterPrompts(Values asked)
{
    for (DSPromptingVarValue* value : asked) {
        RDPromptingVarFieldDefinition& field = fieldOf(value);
        const std::size_t place = findPlaceFor(field);
        m_origins[place].value = value;
        m_questions[place].name = field.getName();
        if (field.isInBooleanGroup()) {
            PromptQuestion::BooleanGroup group {m_booleanGroups.size(), field.isExclusiveGroup()};
            m_questions[place].booleanGroup =
                m_booleanGroups.try_emplace({&documentOf(field), field.getBooleanGroupNumber()}, group).first->second;
        }
        TRY(fillPromptValues(place));
    }
    return success;
}

KTCode CPromptingModelBuilder::addViewOnlyPrompts()
{
    for (DSPromptingVarValue* value : m_held) {
        const RDPromptingVarFieldDefinition& field = fieldOf(value);
        RDReportDocument& document = documentOf(field);
        PromptQuestion question {.name = field.getName()};
        if (document.isSubreport())
            question.name += u"(" + document.getSubreportName() + u")";
        question.prompt = {.text = field.getPromptText(),
            .kind = valueTypeToPromptValueKind(field.getValueType()),
            .editMask = isPasswordEditMask(field.getEditMask()) ? field.getEditMask() : u"readonly"};
        question.prompt.values = TRY(fillValueList(*value));
        addQuestion(std::move(question), {&document});
    }
    return success;
}

void CPromptingModelBuilder::addGroupPrompts(std::span<const PromptGroup> groups, RDReportDocument& document)
{
    for (const PromptGroup& group : groups) {
        std::optional<std::size_t> above;
        for (std::size_t level = 0; level < group.prompts.size(); ++level)
            above = addLevel(document, group, level, above);
    }
}

// --- Context

KTCode CPromptingModelBuilder::buildValueGroups(RDReportDocument& document)
{
    auto [entry, isNew] = m_valueGroups.try_emplace(&document, document);
    if (!isNew)
        return success;
    TRY(entry->second.addConnectionLogons());
    for (const DSPromptingVarValue* value : m_held) {
        const RDPromptingVarFieldDefinition& field = fieldOf(value);
        if (&documentOf(field) == &document && field.parameterType != vxReportParameter && isCurrent(value))
            TRY(entry->second.addParameterValueGroup(*value));
    }
    return success;
}

KTResult<PromptValueList> CPromptingModelBuilder::readValueListOf(std::size_t question, const Prompt* only) const
{
    const Origin& origin = m_origins[question];
    const PromptValueGroups& known = m_valueGroups.at(origin.document);
    TRY(known.reopenConnections());
    const std::vector<DSPromptingVarValue> values = TRY(known.getParameterValues());
    std::vector<const DSPromptingVarValue*> parameterValues;
    for (const DSPromptingVarValue& value : values)
        parameterValues.push_back(&value);

    DBListOfValuesRequest request {
        .level = origin.level, .kind = m_questions[question].prompt.kind, .parameterValues = parameterValues};
    for (const std::size_t above : getQuestionsAbove(m_questions, question))
        request.conditions.push_back({m_origins[above].level.value, m_questions[above].prompt});
    if (only)
        request.conditions.push_back({origin.level.value, *only});
    return readListOfValues(DBDatabaseDefinition::of(origin.document->getDefinition()), request);
}

KTResult<bool> CPromptingModelBuilder::listHasValues(std::size_t question, std::span<const PromptValue> values) const
{
    const Prompt only {.kind = m_questions[question].prompt.kind, .values = {values.begin(), values.end()}};
    const PromptValueList found = TRY(readValueListOf(question, &only));
    return std::ranges::all_of(values,
        [&](const PromptValue& value) { return std::ranges::count(found.rows, value.start, &PromptRow::value) > 0; });
}

KTResult<PromptingContext> CPromptingModelBuilder::buildPromptingContext()
{
    for (std::size_t i = 0; i < m_questions.size(); ++i) {
        if (m_questions[i].hasSource)
            TRY(buildValueGroups(*m_origins[i].document));
    }
    return PromptingContext {
        .readValueList = [this](const PromptSet&, std::size_t question) { return readValueListOf(question); },
        .listHasValues = std::bind_front(&CPromptingModelBuilder::listHasValues, this),
        .toDisplayText = promptTextToDisplayText,
    };
}

// --- Answers

// Returns what was chosen in the levels down to a question, so that a later page can show it again.
static KTResult<std::vector<std::byte>> storeSelectedObjects(const PromptSet& questions, std::size_t question)
{
    PromptSelection selection;
    for (const std::size_t above : getQuestionsAbove(questions, question))
        selection.levels.push_back({questions[above].prompt.values});
    if (selection.levels.empty())
        return std::vector<std::byte>();
    selection.levels.push_back({questions[question].prompt.values});
    KTMemFile stream;
    TRY(savePromptObjectToStream(selection, stream));
    return stream.detach();
}

KTCode CPromptingModelBuilder::applyAnswers()
{
    std::vector<std::pair<DSPromptingVarValue*, DSPromptingVarValue>> answers;
    for (std::size_t i = 0; i < m_questions.size(); ++i) {
        DSPromptingVarValue* value = m_origins[i].value;
        if (!value || !value->getPromptingVarField()) // a host may have changed the parameter while it was asked
            continue;
        answers.emplace_back(value, TRY(readValueList(m_questions[i].prompt.values, fieldOf(value))));
        answers.back().second.setSelectedObjects(TRY(storeSelectedObjects(m_questions, i)));
    }
    for (const auto& [value, answer] : answers)
        value->copyValuesFrom(answer);
    return success;
}

KTResult<std::vector<PromptGroup>> CPromptingModelBuilder::buildAnsweredGroupList(std::span<const PromptGroup> asked)
{
    std::vector<PromptGroup> groups(asked.begin(), asked.end());
    std::size_t question = 0;
    for (PromptGroup& group : groups) {
        if (!group.prompts.empty() && group.name.view().starts_with(PromptValueGroups::parameterPrefix)) {
            auto value = std::ranges::find_if(m_held, [&](const DSPromptingVarValue* each) {
                return each->getPromptingVarField() && fieldOf(each).getName().equalsNoCase(group.prompts[0].name);
            });
            m_origins[question].value = value == m_held.end() ? nullptr : *value;
        }
        for (Prompt& prompt : group.prompts)
            prompt.values = m_questions[question++].prompt.values;
    }
    TRY(applyAnswers());
    for (const Origin& origin : m_origins) {
        if (origin.value && fieldOf(origin.value).parameterType == vxStoreProcedureParameter)
            DBDatabaseDefinition::of(documentOf(fieldOf(origin.value)).getDefinition())
                .keepParameterValue(*origin.value);
    }
    return groups;
}

void CPromptingModelBuilder::markUnansweredParameters(const RDReportDocument& document)
{
    for (DSPromptingVarValue* value : m_held) {
        const RDPromptingVarFieldDefinition* field = value->getPromptingVarField();
        if (field && &documentOf(*field) == &document && !isCurrent(value) && field->allowsNullValue())
            value->setValue({});
    }
}
