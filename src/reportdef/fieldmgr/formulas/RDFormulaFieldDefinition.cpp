#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

#include "formulas/base/FLFormulaCompiler.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLUserFunctionManager.h"
#include "formulas/parser/FLParser.h"
#include "ktlib/base/KTError.h"
#include "messages/formulas.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDCustomFunctionFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

// --- Rules by what a formula is for

namespace {

enum class Result : std::uint8_t { free, condition, ownType, number };

enum class Standing : std::uint8_t {
    hidden,
    visible, // to people, in the list of formulas
    ofUsers, // hidden, and removed with its last use
};

struct PurposeRow {
    FLFormulaKind kind;
    RDValueType type; // before the first compile
    Result result;
    Standing standing;
};

} // namespace

static const PurposeRow& rowOf(FLFormulaKind kind)
{
    using enum FLFormulaKind;
    using enum RDValueType;
    static constexpr PurposeRow rows[] = {
        {formulaField, string, Result::free, Standing::visible},
        {recordSelection, boolean, Result::condition, Standing::hidden},
        {groupSelection, boolean, Result::condition, Standing::hidden},
        {recordSearch, boolean, Result::condition, Standing::hidden},
        {groupSearch, boolean, Result::condition, Standing::hidden},
        {groupOrder, number, Result::free, Standing::ofUsers},
        {formatting, string, Result::ownType, Standing::ofUsers}, // the type is that of the property
        {FLFormulaKind {7}, string, Result::condition, Standing::hidden}, // in files only
        {runningTotalCondition, string, Result::free, Standing::hidden},
        {whileReading, string, Result::ownType, Standing::ofUsers},
        {reportCondition, boolean, Result::condition, Standing::hidden},
        {customFunction, string, Result::free, Standing::hidden},
        {alertCondition, boolean, Result::ownType, Standing::ofUsers},
        {alertMessage, string, Result::ownType, Standing::ofUsers},
        {topNValue, number, Result::number, Standing::ofUsers},
        {groupSortOrder, number, Result::number, Standing::ofUsers},
        {FLFormulaKind {17}, number, Result::condition, Standing::hidden}, // in files only
    };
    static constexpr PurposeRow other {{}, string, Result::condition, Standing::visible};
    auto found = std::ranges::find(rows, kind, &PurposeRow::kind);
    return found == std::end(rows) ? other : *found;
}

static RDValueType typeOfResultKind(RDResultKind kind)
{
    using enum RDResultKind;
    if (kind == boolean || kind == fontStrikeOut || kind == fontUnderline)
        return RDValueType::boolean;
    const bool isListed = (kind >= colour && kind <= readingOrder) || kind == deltaX || kind == deltaWidth;
    return isListed && kind != text && kind != fontName ? RDValueType::number : RDValueType::string;
}

RDFormulaFieldDefinitionBase::RDFormulaFieldDefinitionBase(
    RDFieldManager* manager, const KTString& name, const RDFormulaPurpose& purpose)
    : RDFieldDefinition(manager)
    , m_purpose(purpose)
{
    if (m_purpose.formattedField)
        m_purpose.formattedField->addDependent(*this);
    const KTString nameOfKind =
        isFormattingFormula() ? KTString(describe(purpose.formattingKind).name) : getSelectionFormulaName(purpose.kind);
    storeName(nameOfKind.isEmpty() ? name : nameOfKind);
    const RDValueType type = isFormattingFormula() ? typeOfResultKind(purpose.resultKind) : rowOf(purpose.kind).type;
    storeValueType(type, getParameterValueSize(type));
}

bool RDFormulaFieldDefinitionBase::reportsUseChanges() const
{
    return rowOf(m_purpose.kind).standing == Standing::visible;
}

void RDFormulaFieldDefinitionBase::setNameFromFormattingFormulaKind(RDFormattingKind kind)
{
    if (const KTString name = describe(kind).name; !name.isEmpty())
        setName(name);
}

KTString RDFormulaFieldDefinitionBase::getDisplayName() const { return u"@" + RDFieldDefinition::getName(); }

FLReportInterface* RDFormulaFieldDefinitionBase::getFormulaInterface() const
{
    return getReport() ? &getReport()->getFormulaInterface() : nullptr;
}

bool RDFormulaFieldDefinitionBase::isCheckDeferred() const
{
    return !getFormulaInterface() || getFieldManager()->isCheckDeferred();
}

// --- Text

void RDFormulaFieldDefinitionBase::setFormulaText(const KTString& text, FLSyntax syntax)
{
    if (text == m_text && syntax == m_syntax)
        return;
    const KTString oldText = std::exchange(m_text, KTString(text));
    m_syntax = syntax;
    forget();
    discardCompiledState();
    tellUsers(TextChanged {oldText});
}

void RDFormulaFieldDefinitionBase::tellUsers(const KTChange& change)
{
    m_hasWaitingUsers = true;
    changed(change);
}

// It isn't counted, as its object keeps it. The formula is notified of its removal.
void RDFormulaFieldDefinitionBase::setFormattedField(RDFieldDefinition* field)
{
    if (field)
        field->addDependent(*this);
    if (m_purpose.formattedField)
        m_purpose.formattedField->removeDependent(*this);
    m_purpose.formattedField = field;
}

KTCode RDFormulaFieldDefinitionBase::setContextValue(RDFieldDefinition* formattedField)
{
    setFormattedField(formattedField);
    return check();
}

KTCode RDFormulaFieldDefinitionBase::setContextObject(KTObject* owner, RDFieldDefinition* formattedField)
{
    m_purpose.owner = owner;
    if (formattedField)
        setFormattedField(formattedField);
    return check();
}

// --- Compiling

// Formulas that come up while another one is compiled, by being used or no longer used, by losing their code or by
// serving it unused, wait here until that is done. So chains of formulas may be long, and each is compiled once.
class RDFormulaFieldDefinitionBase::Compiling {
public:
    Compiling()
        : m_isOutermost(!current)
    {
        if (m_isOutermost)
            current = this;
    }
    ~Compiling()
    {
        if (m_isOutermost)
            current = nullptr;
    }

    // To be called at the end, unless memory has run out.
    void checkWaiting()
    {
        if (!m_isOutermost)
            return;
        for (std::size_t i = 0; i < m_waiting.size(); ++i) {
            RDFormulaFieldDefinitionBase* formula = std::exchange(m_waiting[i], nullptr);
            if (!formula || (formula->isUsed() && !formula->m_mustBeChecked && formula->m_hasFound)
                || ++m_checks[formula] > mostChecks)
                continue;
            if (!formula->isUsed())
                formula->releaseAll();
            else
                (void)formula->check(); // an error stays with the formula
        }
    }

    // An unused formula is only checked. It needs no code of others, and what is known of them is enough.
    void beginCheck(const RDFormulaFieldDefinitionBase& formula)
    {
        m_isOuterOnlyCheck = std::exchange(current->m_isOnlyCheck, m_isOutermost && !formula.isUsed());
    }
    bool endCheck() { return std::exchange(current->m_isOnlyCheck, m_isOuterOnlyCheck); }
    static bool isOnlyCheck() { return current && current->m_isOnlyCheck; }

    static bool isActive() { return current != nullptr; }
    // False when nothing is compiled just now.
    static bool addWaiting(RDFormulaFieldDefinitionBase& formula)
    {
        if (current)
            current->m_waiting.push_back(&formula);
        return current;
    }
    // True once for each formula, so that failing formulas that refer to each other don't notify each other for ever.
    static bool isFirstFailure(const RDFormulaFieldDefinitionBase& formula)
    {
        return current->m_failed.insert(&formula).second;
    }
    // Compiling notifies hosts, which may ask for types in turn. Each formula is checked for them once.
    static bool isAskedAgain(const RDFormulaFieldDefinitionBase& formula)
    {
        return current && !current->m_asked.insert(&formula).second;
    }
    static void forget(RDFormulaFieldDefinitionBase& formula)
    {
        if (current)
            std::ranges::replace(current->m_waiting, &formula, nullptr);
    }

private:
    // Far more than it ever takes. Formulas with errors that change each other must come to an end, too, and so must a
    // host that asks for the type of an unused formula each time that it is notified of a change.
    static constexpr unsigned mostChecks = 100;
    static thread_local Compiling* current;

    bool m_isOutermost;
    bool m_isOnlyCheck = false; // no code is needed
    bool m_isOuterOnlyCheck = false;
    std::unordered_map<const RDFormulaFieldDefinitionBase*, unsigned> m_checks;
    std::unordered_set<const RDFormulaFieldDefinitionBase*> m_failed;
    std::unordered_set<const RDFormulaFieldDefinitionBase*> m_asked;
    std::vector<RDFormulaFieldDefinitionBase*> m_waiting;
};
thread_local RDFormulaFieldDefinitionBase::Compiling* RDFormulaFieldDefinitionBase::Compiling::current = nullptr;

// While it exists, the type and the dependencies of the formula are known, even if it has no code. It is notified when
// anything changes that the formula names. Formulas that name this one rest on its knowledge.
class RDFormulaFieldDefinitionBase::Knowledge final : public KTObjectWithDependencies {
public:
    explicit Knowledge(RDFormulaFieldDefinitionBase& formula)
        : m_formula(formula)
    {
        for (RDFieldDefinition* field : formula.getReferencedFields()) {
            if (auto* named = castTo<RDFormulaFieldDefinition>(field))
                static_cast<RDFormulaFieldDefinitionBase*>(named)->m_knowledge->addDependent(*this);
            else
                field->addDependent(*this);
        }
    }

    void dependeeChanged(KTObject&, const KTChange&) override { m_formula.forget(); }

    std::unique_ptr<Knowledge> next; // while several end

private:
    RDFormulaFieldDefinitionBase& m_formula;
};

// What rests on the knowledge ends with it. A chain of formulas may be longer than the stack allows calls, so those
// that are notified wait in a list.
void RDFormulaFieldDefinitionBase::forget()
{
    static thread_local std::unique_ptr<Knowledge>* waiting = nullptr;
    if (!m_knowledge)
        return;
    if (waiting) {
        m_knowledge->next = std::exchange(*waiting, nullptr);
        *waiting = std::move(m_knowledge);
        return;
    }
    std::unique_ptr<Knowledge> open = std::move(m_knowledge);
    waiting = &open;
    while (open) {
        const std::unique_ptr<Knowledge> ended = std::move(open); // notifies its dependents
        open = std::move(ended->next);
    }
    waiting = nullptr;
}

RDFormulaFieldDefinitionBase::~RDFormulaFieldDefinitionBase()
{
    forget();
    Compiling::forget(*this);
    releaseAll();
}

KTCode RDFormulaFieldDefinitionBase::check()
{
    if (isCheckDeferred()) {
        discardCompiledState();
        return success;
    }
    const Guard guard(*this); // fields that are compiled on the way may notify the owner, which then releases it
    m_mustBeChecked = false;
    KTCode code;
    KTErrorChain errors;
    {
        Compiling compiling;
        compiling.beginCheck(*this);
        code = compile();
        errors = GetKTErrorChain();
        if (compiling.endCheck() && code.succeeded())
            releaseAll(); // now, or the formulas that it refers to would be compiled for it
        if (code.failed()) {
            holdFieldsOfText();
            // An error stays with its formula: the users compile without its code, as they do when a report is opened.
            if (std::exchange(m_hasWaitingUsers, true) && Compiling::isFirstFailure(*this))
                changed(KTChange::compiledAgain);
        }
        m_hasFailedByRing = code == codes::runningTotalUsesFormula;
        compiling.checkWaiting();
    }
    checkRunningTotalRings(getFieldManager());
    m_hasNewParameters = false;
    if (code.failed()) // those of formulas that waited come after it
        SetKTErrorChain(errors);
    return code;
}

// The result is not needed: a formula that fails has no code.
void RDFormulaFieldDefinitionBase::checkAgain()
{
    m_mustBeChecked = true;
    if (!Compiling::addWaiting(*this))
        (void)check();
}

void RDFormulaFieldDefinitionBase::updateType()
{
    if (m_isCompiled || m_knowledge || Compiling::isAskedAgain(*this))
        return;
    const KTErrorChain errors = GetKTErrorChain();
    (void)check(); // an error stays with the formula
    SetKTErrorChain(errors);
}

void RDFormulaFieldDefinitionBase::doWithCode(
    std::span<RDFormulaFieldDefinition* const> formulas, const std::function<void()>& action)
{
    Compiling compiling;
    const KTErrorChain errors = GetKTErrorChain();
    for (RDFormulaFieldDefinition* formula : formulas) {
        if (!formula->getCompiled())
            (void)formula->check(); // an error stays with the formula
    }
    action();
    compiling.checkWaiting();
    SetKTErrorChain(errors);
}

bool RDFormulaFieldDefinitionBase::isInRunningTotalRing()
{
    auto closesRing = [&](const RDFieldHold<>& field) { return field->dependsOn(*this); };
    return std::ranges::any_of(getFieldsOfText(), closesRing);
}

void RDFormulaFieldDefinitionBase::checkRunningTotalRings(RDFieldManager* manager)
{
    if (!manager || Compiling::isActive() || manager->getFields(RDFieldKind::runningTotal).empty()
        || manager->isCheckDeferred() || manager->isClosing())
        return;
    Compiling compiling;
    const KTErrorChain errors = GetKTErrorChain();
    manager->forEachField(RDFieldKind::formula, RDFieldManager::Which::used, [](RDFieldDefinition& field) {
        auto& formula = static_cast<RDFormulaFieldDefinitionBase&>(field);
        const bool readsTotals = formula.m_hasFound ? formula.dependsOnRunningTotals() : formula.m_hasFailedByRing;
        if (readsTotals && formula.isInRunningTotalRing() == formula.m_hasFound) {
            formula.discardCompiledState();
            formula.tellUsers(KTChange::codeLost);
            formula.checkAgain();
        }
        return true;
    });
    compiling.checkWaiting();
    SetKTErrorChain(errors);
}

KTCode RDFormulaFieldDefinitionBase::compile()
{
    FLReportInterface& formulaInterface = *getFormulaInterface();
    const RDPrintMoment moment = getReport()->getMainReport().getPrintMoment();
    formulaInterface.setPrintDateTime(moment.date, moment.time);
    m_compiledFor = {moment.date, moment.time, getReport()->isCaseSensitive()};
    alertFields.clear();

    FLFormulaCompiler& compiler = formulaInterface.getCompiler();
    switch (rowOf(m_purpose.kind).result) {
    case Result::free:
        return compiler.compile(*this);
    case Result::ownType:
        return compiler.compileWithResultType(*this, getValueType());
    case Result::number:
        return compiler.compileWithResultType(*this, RDValueType::number);
    case Result::condition:
        break;
    }
    return compiler.compileSelection(*this);
}

bool RDFormulaFieldDefinitionBase::isCompiledForOtherRun() const
{
    const auto isForOtherMoment = [this] {
        const RDPrintMoment moment = getReport()->getMainReport().getPrintMoment();
        return moment.date != m_compiledFor.date || moment.time != m_compiledFor.time;
    };
    return (has(FLDependency::currentDate) && isForOtherMoment())
        || (comparesStringValues() && getReport()->isCaseSensitive() != m_compiledFor.isCaseSensitive);
}

const FLCompiledFormula* RDFormulaFieldDefinitionBase::getKnown() const
{
    return m_hasFound || (m_knowledge && Compiling::isOnlyCheck()) ? &m_found : nullptr;
}

// True when only a change of one of these fields can change the formula's type and dependencies.
bool RDFormulaFieldDefinitionBase::dependsOnPlainFields() const
{
    auto isPlain = [](const RDFieldDefinition* field) {
        if (const RDFormulaFieldDefinitionBase* formula = castTo<RDFormulaFieldDefinition>(field))
            return formula->m_knowledge != nullptr;
        return isA<RDDatabaseFieldDefinition>(*field) || isA<RDPromptingVarFieldDefinition>(*field);
    };
    return hasNoSpecialDependencies() && m_found.alerts.empty() && std::ranges::all_of(getReferencedFields(), isPlain);
}

void RDFormulaFieldDefinitionBase::setCompiled(FLCompiledFormula compiled)
{
    if (!isUsed() && !Compiling::addWaiting(*this))
        return;

    const Guard guard(*this);
    // What is used before and after never becomes unused meanwhile.
    for (const FLFieldUse& field : compiled.fields)
        static_cast<RDFieldDefinition&>(*field).addDependent(*this);
    countUses(compiled, true);
    discardCompiledState();
    FLCompiledFormula former = std::exchange(m_found, std::move(compiled));
    m_hasFound = true;
    m_isCompiled = true;
    followAlerts(true);
    releaseFields(std::move(former.fields));
    releaseHeldFields();

    setValueType(m_found.valueType, m_found.valueSize);
    if (const FLFieldTime oldTime = former.getEvaluationTime(); oldTime != getEvaluationTime())
        changed(EvaluationTimeChanged {oldTime});
    if (std::exchange(m_hasWaitingUsers, false))
        changed(KTChange::compiledAgain);
    forget(); // others may have found something else
    if (dependsOnPlainFields())
        m_knowledge = std::make_unique<Knowledge>(*this);
}

void RDFormulaFieldDefinitionBase::discardCompiledState()
{
    m_isCompiled = false;
    m_fixedResult.reset();
    if (!std::exchange(m_hasFound, false))
        return;
    followAlerts(false);
    countUses(m_found, false);
    m_found.code = {};
    m_found.variables.clear();
    m_found.userFunctions.clear();
    m_found.alerts.clear();
    m_found.prototype.reset();
}

void RDFormulaFieldDefinitionBase::countUses(const FLCompiledFormula& compiled, bool more)
{
    static constexpr void (FLFormulaVariable::*adjustUses[])(bool) = {&FLFormulaVariable::adjustBeforeReadingUseCount,
        &FLFormulaVariable::adjustReadingUseCount, &FLFormulaVariable::adjustPrintTimeUseCount};
    for (FLFormulaVariable* variable : compiled.variables) {
        (variable->*adjustUses[static_cast<int>(compiled.getEvaluationTime())])(more);
        if (more)
            variable->addUse();
        else
            variable->releaseUse();
    }

    FLReportInterface* formulaInterface = getFormulaInterface();
    if (!formulaInterface)
        return;
    FLUserFunctionManager& functions = formulaInterface->getUserFunctions();
    for (const std::uint16_t function : compiled.userFunctions) {
        if (more)
            functions.useFunction(function);
        else
            functions.releaseFunction(function);
    }
    if (compiled.has(FLDependency::spelledOutNumbers))
        functions.useSpelledOutNumbers(more);
}

void RDFormulaFieldDefinitionBase::followAlerts(bool isOn)
{
    for (const KTRef<FLAlert>& alert : m_found.alerts) {
        auto* sender = dynamic_cast<KTObjectWithDependencies*>(alert.get());
        if (sender && isOn)
            sender->addDependent(*this);
        else if (sender)
            sender->removeDependent(*this);
    }
}

bool RDFormulaFieldDefinitionBase::hasNoSpecialDependencies() const
{
    return !usesNonLocalVariables() && !has(FLDependency::adjacentRecords)
        && !has(FLDependency::recordTimeUserFunctions) && !has(FLDependency::randomNumbers)
        && m_found.userFunctions.empty();
}

// --- Being used

void RDFormulaFieldDefinitionBase::onUse(bool isUsed)
{
    if (isUsed) {
        if (!isCheckDeferred() && !Compiling::addWaiting(*this))
            (void)check();
        return;
    }
    if (!Compiling::addWaiting(*this)) { // another one in the same formula may need it
        Compiling compiling; // the formulas that it releases wait, so that a long row doesn't exhaust the stack
        releaseAll();
        compiling.checkWaiting();
    }
    if (getHoldCount() > 0 && livesByUsers() && !isCheckDeferred())
        changed(KTChange::goingAway); // its holders release it
}

bool RDFormulaFieldDefinitionBase::livesByUsers() const { return rowOf(m_purpose.kind).standing == Standing::ofUsers; }

// --- Referenced fields

std::vector<RDFieldDefinition*> RDFormulaFieldDefinitionBase::getReferencedFields() const
{
    std::vector<RDFieldDefinition*> fields;
    fields.reserve(m_found.fields.size());
    for (const FLFieldUse& field : m_found.fields)
        fields.push_back(static_cast<RDFieldDefinition*>(field.get()));
    return fields;
}

void RDFormulaFieldDefinitionBase::releaseFields(std::vector<FLFieldUse> fields)
{
    for (const FLFieldUse& field : fields)
        static_cast<RDFieldDefinition&>(*field).removeDependent(*this);
}

void RDFormulaFieldDefinitionBase::releaseAll()
{
    discardCompiledState();
    releaseFields(std::exchange(m_found.fields, {}));
    releaseHeldFields();
}

// That destroys some of them, which notifies others.
void RDFormulaFieldDefinitionBase::releaseHeldFields() { auto released = std::exchange(m_heldFields, {}); }

// Returns none for a text that can't be parsed.
static std::vector<RDFieldHold<>> parseFieldsOfText(FLFormulaInterface& formulaInterface, FLFormula& formula)
{
    std::vector<RDFieldHold<>> fields;
    KTResult<FLNodePtr> tree = parseFormula(formulaInterface, formula);
    std::vector<const FLNode*> open {tree.succeeded() ? tree->get() : nullptr};
    while (!open.empty()) {
        const FLNode* node = open.back();
        open.pop_back();
        if (!node)
            continue;
        if (node->field && node->field.get() != &formula.asField())
            fields.emplace_back(static_cast<RDFieldDefinition*>(node->field.get()));
        open.insert(open.end(), {node->first.get(), node->second.get()});
    }
    return fields;
}

std::vector<RDFieldHold<>> RDFormulaFieldDefinitionBase::getFieldsOfText()
{
    std::vector<RDFieldHold<>> fields;
    if (m_hasFound || isCheckDeferred()) {
        for (RDFieldDefinition* field : getReferencedFields())
            fields.emplace_back(field);
        return fields;
    }
    Compiling compiling; // parsing uses the fields for a moment
    const KTErrorChain errors = GetKTErrorChain();
    fields = parseFieldsOfText(*getFormulaInterface(), *this);
    compiling.checkWaiting();
    SetKTErrorChain(errors);
    return fields;
}

// Formulas that are only held are unused and pass no changes on, so the fields that they name are held too.
void RDFormulaFieldDefinitionBase::holdFieldsOfText()
{
    std::vector<RDFieldHold<>> fields;
    std::unordered_set<const RDFieldDefinition*> visited {this};
    auto holdFieldsOf = [&](RDFormulaFieldDefinitionBase& formula) {
        for (const RDFieldHold<>& field : parseFieldsOfText(*getFormulaInterface(), formula)) {
            if (visited.insert(field.get()).second)
                fields.emplace_back(*this, field.get());
        }
    };
    if (isUsed())
        holdFieldsOf(*this);
    for (std::size_t i = 0; i < fields.size(); ++i) {
        if (auto* formula = castTo<RDFormulaFieldDefinitionBase>(fields[i].get()))
            holdFieldsOf(*formula);
    }
    m_heldFields.swap(fields);
    releaseFields(std::exchange(m_found.fields, {}));
}

void RDFormulaFieldDefinitionBase::dropField(const RDFieldDefinition& dropped)
{
    discardCompiledState();
    // Each is released once the list is in order again. That needs no memory, since the field may be dying.
    std::vector<FLFieldUse>& fields = m_found.fields;
    for (std::size_t index = fields.size(); index-- > 0; index = std::min(index, fields.size())) {
        if (fields[index].get() != static_cast<const FLField*>(&dropped))
            continue;
        const FLFieldUse released = std::move(fields[index]);
        fields.erase(fields.begin() + static_cast<std::ptrdiff_t>(index));
        static_cast<RDFieldDefinition&>(*released).removeDependent(*this);
    }
    std::erase_if(m_heldFields, [&](const auto& field) { return field.get() == &dropped; });
}

bool RDFormulaFieldDefinitionBase::isAnyBehind(const std::function<bool(RDFieldDefinition&)>& test) const
{
    std::unordered_set<const RDFieldDefinition*> visited;
    std::vector<const RDFormulaFieldDefinitionBase*> open {this};
    while (!open.empty()) {
        const RDFormulaFieldDefinitionBase* formula = open.back();
        open.pop_back();
        for (RDFieldDefinition* field : formula->getReferencedFields()) {
            if (!visited.insert(field).second)
                continue;
            if (test(*field))
                return true;
            if (const auto* used = castTo<RDFormulaFieldDefinition>(field))
                open.push_back(used);
            else if (const auto* function = castTo<RDCustomFunctionFieldDefinition>(field))
                open.push_back(function);
        }
    }
    return false;
}

bool RDFormulaFieldDefinitionBase::dependsOnAny(std::span<RDFieldDefinition* const> fields)
{
    auto isListed = [&](RDFieldDefinition& field) { return std::ranges::find(fields, &field) != fields.end(); };
    return isListed(*this) || isAnyBehind(isListed);
}

bool RDFormulaFieldDefinitionBase::isSingleUseField() const
{
    return isAnyBehind([](RDFieldDefinition& field) {
        return !isA<RDFormulaFieldDefinition>(field) && !isA<RDCustomFunctionFieldDefinition>(field)
            && field.isSingleUseField();
    });
}

// A chain of formulas may be longer than the stack allows calls.
void RDFormulaFieldDefinitionBase::visitFields(RDFieldVisit& visit)
{
    std::vector<RDFieldDefinition*> open; // the next one last
    auto addLater = [&open](FLField* field) {
        if (field)
            open.push_back(static_cast<RDFieldDefinition*>(field));
    };
    auto enter = [&](RDFormulaFieldDefinitionBase& formula) {
        if ((formula.isFormattingFormula() && !visit.withFormattingFormulas) || !visit.enter(formula))
            return;
        for (const KTRef<FLAlert>& alert : std::views::reverse(formula.m_found.alerts)) {
            addLater(alert->getMessageFormula());
            addLater(alert->getConditionFormula());
        }
        for (const FLFieldUse& field : std::views::reverse(formula.m_found.fields))
            addLater(field.get());
    };
    enter(*this);
    while (!open.empty()) {
        RDFieldDefinition* field = open.back();
        open.pop_back();
        if (auto* formula = castTo<RDFormulaFieldDefinition>(field))
            enter(*formula);
        else if (auto* function = castTo<RDCustomFunctionFieldDefinition>(field))
            enter(*function);
        else
            field->visitFields(visit);
    }
}

void RDFormulaFieldDefinitionBase::dependeeChanged(KTObject& sender, const KTChange& change)
{
    RDFieldDefinition::dependeeChanged(sender, change);
    auto* field = castTo<RDFieldDefinition>(&sender);
    if (!field)
        return;

    if (change.code == KTChange::goingAway && field == m_purpose.formattedField)
        m_purpose.formattedField = nullptr;
    auto isSender = [&](const auto& reference) { return reference.get() == field; };
    const bool isReferenced =
        std::ranges::any_of(m_found.fields, isSender) || std::ranges::any_of(m_heldFields, isSender);
    if (!isReferenced)
        return;

    if (change.code == KTChange::goingAway)
        dropField(*field);
    const bool searches = m_purpose.kind == FLFormulaKind::recordSearch || m_purpose.kind == FLFormulaKind::groupSearch;
    if (searches && (change.code == KTChange::goingAway || change.code == KTChange::fieldRemoved)) {
        setFormulaText({}, FLSyntax::vortane);
        return checkAgain();
    }
    if (change.code == KTChange::goingAway)
        return;

    const bool hadCode = m_isCompiled; // its users are notified once, also when formulas refer to each other
    if (isCheckDeferred()) {
        discardCompiledState();
        if (hadCode)
            changed(KTChange::invalidated);
    } else if (change.code == KTChange::textChanged || change.code == KTChange::codeLost) {
        // It gets its code back when the other formula has been compiled.
        const bool passesTextOn =
            isA<RDCustomFunctionFieldDefinition>(*this) || m_purpose.kind == FLFormulaKind::groupSortOrder;
        discardCompiledState();
        if (hadCode)
            tellUsers(passesTextOn ? change : KTChange::codeLost);
    } else if (change.code != KTChange::renamed) {
        m_hasNewParameters |= change.code == KTChange::promptingChanged;
        checkAgain();
    }
    if (m_purpose.kind == FLFormulaKind::alertCondition || m_purpose.kind == FLFormulaKind::alertMessage)
        changed(change);
}

// --- Formulas that are no functions

RDFormulaFieldDefinition* RDFormulaFieldDefinition::clone(const RDFormulaFieldDefinition* formula)
{
    if (!formula || !formula->getFieldManager())
        return nullptr;
    RDFormulaPurpose purpose = formula->getPurpose();
    purpose.formattingKind = RDFormattingKind::none; // the name is there
    RDFormulaFieldDefinition& copy = formula->getFieldManager()->createFormulaField(formula->getName(), purpose);
    copy.setFormulaText(formula->getText(), formula->getSyntax());
    copy.setFormulaOption(formula->getFormulaOption());
    copy.setLinkedField(formula->getLinkedField());
    return &copy;
}

bool RDFormulaFieldDefinition::isTemplateField() const
{
    return getText().find(u"Vortane Report Template Field") > 0; // behind the mark of a comment
}

void RDFormulaFieldDefinition::onUse(bool isUsed)
{
    if (!isUsed)
        m_linkedField.set(nullptr);
    RDFormulaFieldDefinitionBase::onUse(isUsed);
}

void RDFormulaFieldDefinition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    if (change.code == KTChange::alertRenamed)
        return checkAgain();
    if (change.code == KTChange::goingAway && m_linkedField.getField() == &sender)
        m_linkedField.set(nullptr);
    RDFormulaFieldDefinitionBase::dependeeChanged(sender, change);
}
