#include "reportdef/fieldmgr/RDFieldManagerInterface.h"

#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLFunctionNames.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDCustomFunctionFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupNameFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"

// --- By kind

RDFieldDefinition* RDFieldManagerInterface::getField(RDFieldKind kind, std::size_t index) const
{
    auto fields = getFields(kind);
    return index < fields.size() ? fields[index] : nullptr;
}

bool RDFieldManagerInterface::forEachField(
    RDFieldKind kind, Which which, const std::function<bool(RDFieldDefinition&)>& callback) const
{
    for (std::size_t i = getFields(kind).size(); i > 0;) {
        RDFieldDefinition& field = *getFields(kind)[--i];
        if ((which == Which::all || field.isUsed()) && !callback(field))
            return false;
        i = std::min(i, getFields(kind).size());
    }
    return true;
}

std::vector<RDFormulaFieldDefinition*> RDFieldManagerInterface::getFormulaFields(bool withReadingFormulas) const
{
    std::vector<RDFormulaFieldDefinition*> result;
    for (auto* formula : getFields<RDFormulaFieldDefinition>()) {
        const FLFormulaKind kind = formula->getFormulaKind();
        if (kind == FLFormulaKind::formulaField || (withReadingFormulas && kind == FLFormulaKind::whileReading))
            result.push_back(formula);
    }
    return result;
}

std::vector<RDPromptingVarFieldDefinition*> RDFieldManagerInterface::getParametersInUse(
    bool withDatabaseParameters) const
{
    std::vector<RDPromptingVarFieldDefinition*> result;
    for (auto* parameter : getFields<RDPromptingVarFieldDefinition>()) {
        if (parameter->isUsed() || (withDatabaseParameters && parameter->isAskedByDatabase()))
            result.push_back(parameter);
    }
    return result;
}

std::vector<RDSummaryFieldDefinition*> RDFieldManagerInterface::getGroupSummaryFields() const
{
    std::vector<RDSummaryFieldDefinition*> result;
    for (auto* summary : getFields<RDSummaryFieldDefinition>()) {
        if (!summary->getCrossTab())
            result.push_back(summary);
    }
    return result;
}

// --- By name

static std::u16string getNameKey(const RDFieldDefinition& field)
{
    return makeNameKey(isA<RDDatabaseFieldDefinition>(field) ? field.getFormulaName() : field.getLookupName());
}

// Formatting formulas are called after the property that they decide, and don't conflict with a formula of that name.
static bool hasOwnName(const RDFieldDefinition& field)
{
    const auto* formula = castTo<RDFormulaFieldDefinition>(&field);
    return !formula || !formula->isFormattingFormula();
}

// Names of parameters begin with a question mark, and these don't.
static KTString getNameOfParameterId(std::uint16_t id)
{
    KTString number;
    number.formatInt16u(id);
    return u"id " + number;
}
static KTString getNameOfPromptKey(const KTString& key) { return u"key " + key; }

// A database field is also found by the names that it has stored, which its column may have lost, and a parameter by
// its number and its key.
static void addFurtherNames(auto& names, RDFieldDefinition& field)
{
    auto add = [&](const KTString& name) { names.try_emplace(makeNameKey(name), &field); };
    if (const auto* column = castTo<RDDatabaseFieldDefinition>(&field)) {
        KTString name = column->getTableName();
        name += u'.';
        name += column->getName();
        add(name);
    } else if (const auto* parameter = castTo<RDPromptingVarFieldDefinition>(&field)) {
        add(getNameOfParameterId(parameter->getParameterId()));
        add(getNameOfPromptKey(parameter->getPromptManagerKey()));
    }
}

RDFieldDefinition* RDFieldManagerInterface::findByName(RDFieldKind kind, std::u16string_view name) const
{
    if (getFields(kind).empty())
        return nullptr;
    Names& names = getNames(kind);
    if (names.empty()) {
        Names all; // There may not be enough memory for them.
        for (RDFieldDefinition* field : getFields(kind)) {
            if (hasOwnName(*field))
                all.try_emplace(getNameKey(*field), field); // the first of equal names counts
        }
        for (RDFieldDefinition* field : getFields(kind))
            addFurtherNames(all, *field);
        names = std::move(all);
    }
    auto found = names.find(makeNameKey(name));
    return found == names.end() ? nullptr : found->second;
}

template <typename T>
T* RDFieldManagerInterface::findWhere(auto condition) const
{
    const auto fields = getFields<T>();
    const auto found = std::ranges::find_if(fields, [&](T* field) { return condition(*field); });
    return found == fields.end() ? nullptr : *found;
}

RDDatabaseFieldDefinition* RDFieldManagerInterface::findDatabaseFieldByName(const KTString& name) const
{
    KTString trimmed = name;
    trimmed.trim();
    if (RDFieldDefinition* field = findByName(RDFieldKind::database, trimmed))
        return static_cast<RDDatabaseFieldDefinition*>(field);
    return findWhere<RDDatabaseFieldDefinition>([&](auto& field) { return field.getName().equalsNoCase(name); });
}

RDFormulaFieldDefinition* RDFieldManagerInterface::findFormulaFieldByName(const KTString& name) const
{
    return static_cast<RDFormulaFieldDefinition*>(findByName(RDFieldKind::formula, u"@" + name));
}

RDCustomFunctionFieldDefinition* RDFieldManagerInterface::findCustomFunctionField(const KTString& name) const
{
    return static_cast<RDCustomFunctionFieldDefinition*>(findByName(RDFieldKind::customFunction, name));
}

RDPromptingVarFieldDefinition* RDFieldManagerInterface::findPromptingVarFieldByName(const KTString& name) const
{
    RDFieldDefinition* field = name.isEmpty() ? nullptr : findByName(RDFieldKind::promptingVar, u"?" + name);
    return static_cast<RDPromptingVarFieldDefinition*>(field);
}

RDSQLExpressionFieldDefinition* RDFieldManagerInterface::findSQLExpressionFieldByName(const KTString& name) const
{
    return static_cast<RDSQLExpressionFieldDefinition*>(findByName(RDFieldKind::sqlExpression, u"%" + name));
}

RDRunningTotalFieldDefinition* RDFieldManagerInterface::findRunningTotalFieldByName(const KTString& name) const
{
    return findWhere<RDRunningTotalFieldDefinition>([&](auto& total) { return total.getName() == name; });
}

bool RDFieldManagerInterface::isNameOfKind(const KTString& name, RDFieldKind kind) const
{
    switch (kind) {
    case RDFieldKind::formula:
    case RDFieldKind::promptingVar:
    case RDFieldKind::runningTotal:
    case RDFieldKind::sqlExpression:
    case RDFieldKind::customFunction:
        return std::ranges::any_of(getFields(kind),
            [&](RDFieldDefinition* field) { return hasOwnName(*field) && field->getName().equalsNoCase(name); });
    default:
        return false;
    }
}

// --- By what they represent

RDSpecialVarFieldDefinition* RDFieldManagerInterface::findSpecialVarField(std::int32_t kind) const
{
    return findWhere<RDSpecialVarFieldDefinition>([=](auto& field) { return field.getSpecialVariableKind() == kind; });
}

RDGroupNameFieldDefinition* RDFieldManagerInterface::findGroupNameField(
    RDGroupKind groupKind, std::uint16_t groupNumber) const
{
    return findWhere<RDGroupNameFieldDefinition>(
        [=](auto& field) { return field.getGroupKind() == groupKind && field.getGroupNumber() == groupNumber; });
}

RDPromptingVarFieldDefinition* RDFieldManagerInterface::findPromptingVarFieldByParameterID(std::uint16_t id) const
{
    return static_cast<RDPromptingVarFieldDefinition*>(findByName(RDFieldKind::promptingVar, getNameOfParameterId(id)));
}

RDPromptingVarFieldDefinition* RDFieldManagerInterface::findPromptingVarFieldByKey(const KTString& key) const
{
    return static_cast<RDPromptingVarFieldDefinition*>(findByName(RDFieldKind::promptingVar, getNameOfPromptKey(key)));
}

std::vector<FLFormulaVariable*> RDFieldManagerInterface::getSharedVariables() const
{
    std::vector<FLFormulaVariable*> result;
    for (auto* formula : getFields<RDFormulaFieldDefinition>()) {
        const FLCompiledFormula* compiled = formula->getCompiled(); // only while it is used
        if (!compiled || !compiled->usesSharedVariables)
            continue;
        for (FLFormulaVariable* variable : compiled->variables) {
            if (variable->getScope() == FLScope::shared && std::ranges::find(result, variable) == result.end())
                result.push_back(variable);
        }
    }
    return result;
}

// --- Lists and names

void RDFieldManagerInterface::addToList(RDFieldDefinition& field)
{
    const RDFieldKind kind = field.getFieldKindCode();
    getList(kind).push_back(&field);
    if (!getNames(kind).empty() && hasOwnName(field))
        addToNames(field);
}

// A report may have thousands of parameters, so the other names stay.
void RDFieldManagerInterface::parameterIdChanged(RDPromptingVarFieldDefinition& parameter, std::uint16_t former)
{
    Names& names = getNames(RDFieldKind::promptingVar);
    const auto found = names.find(makeNameKey(getNameOfParameterId(former)));
    if (found == names.end() || found->second != &parameter)
        return;
    names.erase(found);
    addToNames(parameter);
}

void RDFieldManagerInterface::addToNames(RDFieldDefinition& field)
{
    Names& names = getNames(field.getFieldKindCode());
    try {
        names.try_emplace(getNameKey(field), &field);
        addFurtherNames(names, field);
    } catch (const std::bad_alloc&) { // The next search makes them anew.
        names.clear();
    }
}

void RDFieldManagerInterface::removeFromList(RDFieldDefinition& field)
{
    const RDFieldKind kind = field.getFieldKindCode();
    auto& fields = getList(kind);
    // When a report is destroyed, the newest fields are removed first.
    auto found = std::find(fields.rbegin(), fields.rend(), &field);
    if (found == fields.rend())
        return;
    fields.erase(std::next(found).base());
    getNames(kind).clear();
}

void RDFieldManagerInterface::setList(RDFieldKind kind, std::vector<RDFieldDefinition*> fields)
{
    getList(kind) = std::move(fields);
    getNames(kind).clear();
}

void RDFieldManagerInterface::removeAllFromLists()
{
    for (auto& fields : m_fields)
        fields.clear();
    for (Names& names : m_names)
        names.clear();
}
