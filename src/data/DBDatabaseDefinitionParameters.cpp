// The parameters of commands and stored procedures, and the report's parameter fields for them.
#include "data/DBDatabaseDefinition.h"
#include "data/DBErrors.h"
#include "data/tables/DBStructureChange.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

// Connects the input parameters of commands and procedures with the report's parameter fields,
// matching them by name. Engine parameters are described for the report, fields are created or
// brought into line with them, and conflicts of type or value can be refused beforehand. The
// values given for a table are kept in m_parameterValueSets, one set per table name, and refer to
// their fields by pointer. Fields must therefore exist before values are added, and values must be
// dropped before their field goes or changes type.
std::vector<QEParameter*> DBDatabaseDefinition::findTableParameters(const KTString& name) const
{
    KTString wanted = name;
    wanted.trim();
    std::vector<QEParameter*> parameters;
    for (const auto& table : m_tables) {
        QEParameter* parameter = table->getEngineTable().findParameter(wanted);
        if (!parameter || !parameter->isInput())
            continue;
        adoptType(*parameter);
        parameters.push_back(parameter);
    }
    return parameters;
}

// Appends to the list without looking for duplicates, so a name used by two tables is listed
// twice. Parameters that are not input are left out.
void DBDatabaseDefinition::addInputParameters(const QETable& table, std::vector<RDDatabaseParameter>& parameters) const
{
    for (QEParameter* parameter : table.getParameters()) {
        if (!parameter->isInput())
            continue;
        adoptType(*parameter);
        parameters.push_back(describeParameter(*parameter));
    }
}

// A command takes its parameter's type from the report field of the same name, while a procedure
// keeps its own. The engine parameter itself is changed, although this method is const, so callers
// run it before they describe or hand out a parameter.
void DBDatabaseDefinition::adoptType(QEParameter& parameter) const
{
    const auto* field = m_owner.getFieldManager().findPromptingVarFieldByName(parameter.getName());
    if (field && parameter.getTable().getKind() == QETableKind::command)
        parameter.setType(valueTypeToEngineType(field->getValueType()));
}

KTResult<std::vector<RDDatabaseParameter>> DBDatabaseDefinition::getParameters()
{
    std::vector<RDDatabaseParameter> parameters;
    for (const auto& table : m_tables)
        addInputParameters(table->getEngineTable(), parameters);
    return parameters;
}

// Tables are compared by address and links are followed in both directions. Two links between the
// same pair give one neighbour, which matters to getParametersOfTable, where the number of
// neighbours decides.
static std::vector<const QETable*> getNeighbours(const QETable& table, std::span<const DBTableLink> links)
{
    std::vector<const QETable*> neighbours;
    for (const DBTableLink& link : links) {
        const QETable* from = &link.getEngineLink().getFromTable();
        const QETable* to = &link.getEngineLink().getToTable();
        const QETable* other = from == &table ? to : to == &table ? from : nullptr;
        if (other && std::ranges::find(neighbours, other) == neighbours.end())
            neighbours.push_back(other);
    }
    return neighbours;
}

// A query also reads the tables on the link paths between those in use. Such a table may have no used field of its own,
// so its parameters are listed with those of each table from which a path leads through it.
KTResult<std::vector<RDDatabaseParameter>> DBDatabaseDefinition::getParametersOfTable(const KTString& name)
{
    std::vector<RDDatabaseParameter> parameters;
    const DBDatabaseTable* table = findTable(name);
    auto hasParameters = [](const auto& each) { return !each->getEngineTable().getParameters().empty(); };
    // An unknown table gives an empty list, not an error. The links are not walked at all if no
    // table has parameters.
    if (!table || std::ranges::none_of(m_tables, hasParameters))
        return parameters;
    std::vector<const QETable*> reached {&table->getEngineTable()};
    // The list grows while it is walked, so the loop goes by index; iterators would be invalidated
    // by push_back. A table enters the list once, which also ends the walk when the links form a
    // circle.
    for (std::size_t i = 0; i < reached.size(); ++i) {
        const std::vector<const QETable*> neighbours = getNeighbours(*reached[i], m_links);
        // A table other than the first counts only if a path can lead on through it. With links A
        // to B and B to C, asking for A lists the parameters of A and B; C has one neighbour and
        // is left out.
        if (i == 0 || neighbours.size() > 1)
            addInputParameters(*reached[i], parameters);
        for (const QETable* neighbour : neighbours) {
            if (std::ranges::find(reached, neighbour) == reached.end())
                reached.push_back(neighbour);
        }
    }
    return parameters;
}

// The query engine gives all parameters to tables, including those of a stored query.
KTResult<std::vector<RDDatabaseParameter>> DBDatabaseDefinition::getParametersOfConnections()
{
    return std::vector<RDDatabaseParameter>();
}

KTResult<bool> DBDatabaseDefinition::openAndRefreshParameterFields()
{
    TRY(logon.openConnections());
    DBStructureChange change;
    for (const auto& table : m_tables) {
        if (!table->isStoredProcedure())
            continue;
        // The database is read into a copy, so the report's own table is untouched while the
        // procedure is being located and its parameters fetched.
        const QERef<QETable> copy = table->getEngineTable().copy();
        // The copy has to be located first, because its place is what isThere is asked about.
        TRY(mapped(copy->locate()));
        // A procedure that no longer exists is left to the verification.
        if (!TRY(mapped(copy->getConnection().isThere(copy->getPlace()))))
            continue;
        if (TRY(mapped(copy->readParameters())) != 0)
            TRY(change.replace(*table, copy, DBStructureChange::Mapping::byName));
    }
    // Whether anything was replaced is noted before the commit, and the caller learns it only if
    // the commit succeeds.
    bool hasChanged = !change.isEmpty();
    TRY(change.commit());
    return hasChanged;
}

// --- Parameter fields

static KTCode addDefaultValues(RDPromptingVarFieldDefinition& field, const RDValueBytes& defaultValue)
{
    if (!defaultValue.empty())
        TRY(field.addDefaultValue({.value = defaultValue}, true));
    if (field.getValueType() != RDValueType::boolean)
        return success;
    // A yes-or-no field offers both answers, in addition to the default that the parameter brought
    // along.
    for (const std::int16_t value : {0, 1})
        TRY(field.addDefaultValue({.value = toValueBytes(value)}, true));
    return success;
}

KTCode DBDatabaseDefinition::refuseOtherParameters(const QETable& procedure) const
{
    for (const QEParameter* parameter : procedure.getParameters()) {
        const auto* field = m_owner.getFieldManager().findPromptingVarFieldByName(parameter->getName());
        // A name is taken if the field is the report's own or a present table already uses it.
        // Sharing is fine as long as the types agree: a text parameter is refused where such a
        // field holds a number. A database field that no table uses any more does not block, since
        // updateStoredProcedureParameterFields can change its type.
        const bool isTaken =
            field && (!field->isAskedByDatabase() || !findTableParameters(parameter->getName()).empty());
        if (parameter->isInput() && isTaken && field->getValueType() != describeParameter(*parameter).valueType)
            return KTRStoreError(codes::parameterNameTaken, {}, parameter->getName());
    }
    return success;
}

KTCode DBDatabaseDefinition::refuseOtherValues(std::span<const DBParameterInfo> given) const
{
    for (const DBParameterInfo& info : given) {
        // Only a name that a present table already uses can clash, and only if a value was given
        // for it.
        if (info.values.empty() || findTableParameters(info.name).empty())
            continue;
        const DSPromptingVarValue* present = findCurrentParameterValue(*this, info.name);
        // A value that was merely answered by default may be replaced. Otherwise the given values
        // are converted to the field's type first, so that both sides are compared in the same
        // form.
        if (present && !present->isAnsweredByDefault()
            && !TRY(makeParameterValue(*present->getPromptingVarField(), info))->hasSameValues(*present))
            return KTRStoreError(codes::parameterHasOtherValue, {}, info.name);
    }
    return success;
}

KTCode DBDatabaseDefinition::updateStoredProcedureParameterFields(const QETable& table)
{
    RDFieldManager& manager = m_owner.getFieldManager();
    std::vector<RDDatabaseParameter> parameters;
    addInputParameters(table, parameters);
    for (const RDDatabaseParameter& parameter : parameters) {
        RDPromptingVarFieldDefinition* field = manager.findPromptingVarFieldByName(parameter.name);
        if (!field) {
            const RDParameterSettings settings {.promptText = parameter.promptText, .valueType = parameter.valueType};
            field = &manager.add(TRY(RDPromptingVarFieldDefinition::create(manager, parameter.name, settings)));
        } else if (field->isReportsOwn || !field->isAskedByDatabase()) { // It passes its value on.
            // The report's own field keeps its type, prompt and limits; it is only marked as
            // feeding a procedure. The mark isReportsOwn makes later updates take this branch
            // again.
            field->isReportsOwn = true;
            field->parameterType = vxStoreProcedureParameter;
            continue;
        } else {
            if (field->getValueType() != parameter.valueType) {
                // Values kept under the old type have to go before the type changes, and the old
                // default values are cleared after it.
                parameterTypeWillChange(*field);
                TRY(field->setValueType(parameter.valueType));
                field->clearDefaultValues();
            }
            const bool repeatsName =
                parameter.promptText.equalsNoCase(field->getName()) && !field->getPromptText().isEmpty();
            field->setPromptText(repeatsName ? KTString() : parameter.promptText);
        }
        // New and updated fields both get here, so the parameter's limits replace those that a
        // database field had before.
        field->parameterType = vxStoreProcedureParameter;
        field->setAllowNullValue(parameter.allowsNull);
        field->setAllowMultipleValues(parameter.allowsMultipleValues);
        field->setAllowDiscreteValues(parameter.allowsDiscreteValues);
        field->setAllowRangeValues(parameter.allowsRangeValues);
        TRY(addDefaultValues(*field, parameter.defaultValue));
    }
    return success;
}

// Parameter fields are created only when a change is committed, and go straight to the field manager.
std::vector<std::unique_ptr<RDPromptingVarFieldDefinition>> DBDatabaseDefinition::takeParameterFields() { return {}; }

void DBDatabaseDefinition::parameterTypeWillChange(RDPromptingVarFieldDefinition& field) { dropParameterField(field); }

void DBDatabaseDefinition::dropParameterField(RDPromptingVarFieldDefinition& field)
{
    for (ParameterValueSet& set : m_parameterValueSets)
        std::erase_if(set.values, [&](const auto& value) { return value->getPromptingVarField() == &field; });
    // Removing values may leave a set with nothing in it. Such sets are dropped as well, in
    // keeping with addParameterValueSet, which stores no empty set.
    std::erase_if(m_parameterValueSets, [](const ParameterValueSet& set) { return set.values.empty(); });
}

// --- The values with which tables were added

KTResult<std::unique_ptr<DSPromptingVarValue>> DBDatabaseDefinition::makeParameterValue(
    RDPromptingVarFieldDefinition& field, const DBParameterInfo& given)
{
    auto made = std::make_unique<DSPromptingVarValue>(&field);
    for (const DBParameterInfo::Value& value : given.values) {
        // Each value is converted to the field's type. If one conversion fails, the error is
        // returned and the values made so far are discarded.
        const RDValueBytes start = TRY(variantToValue(value.start, field.getValueType()));
        // The bounds decide the kind of value: with them start and end form a range, without them
        // the end is ignored.
        if (value.rangeBounds)
            TRY(made->addRange(start, TRY(variantToValue(value.end, field.getValueType())), *value.rangeBounds));
        else
            made->addValue(start);
    }
    return made;
}

KTCode DBDatabaseDefinition::addParameterValueSet(const QETable& table, std::span<const DBParameterInfo> given)
{
    // The former set goes first, whatever follows. A table for which nothing usable is given, or
    // whose values fail to convert, ends up without a set.
    removeParameterValueSet(table.getName());
    ParameterValueSet set {.tableName = table.getName()};
    for (const DBParameterInfo& info : given) {
        RDPromptingVarFieldDefinition* field = m_owner.getFieldManager().findPromptingVarFieldByName(info.name);
        if (field && !info.values.empty())
            set.values.push_back(TRY(makeParameterValue(*field, info)));
    }
    if (!set.values.empty())
        m_parameterValueSets.push_back(std::move(set));
    return success;
}

void DBDatabaseDefinition::removeParameterValueSet(const KTString& tableName)
{
    std::erase_if(m_parameterValueSets, [&](const auto& set) { return set.tableName.equalsNoCase(tableName); });
}

void DBDatabaseDefinition::clearParameterValueSets() { m_parameterValueSets.clear(); }

// Returns the first match, or null if there is none. The set still owns the value, so the pointer
// is good only until that value is removed.
const DSPromptingVarValue* DBDatabaseDefinition::findParameterValueById(std::uint16_t parameterId) const
{
    for (const ParameterValueSet& set : m_parameterValueSets) {
        for (const auto& value : set.values) {
            if (value->matches(parameterId))
                return value.get();
        }
    }
    return nullptr;
}

KTCode DBDatabaseDefinition::bindParameterValueSets()
{
    // The flag is cleared before the work begins, so a converted report takes this path once, even
    // if adding its parameters fails. Later calls treat its sets like any others.
    if (std::exchange(m_isConverted, false))
        return addConvertedParameters();
    for (ParameterValueSet& set : m_parameterValueSets) {
        for (const auto& value : set.values) {
            TRY(value->resolvePendingValues(m_owner.getFieldManager()));
            // A set that has no table name yet takes the one of the first table with a matching
            // parameter. The remaining values are still resolved after that, but no longer change
            // the name.
            if (!set.tableName.isEmpty() || !value->getPromptingVarField())
                continue;
            std::vector<QEParameter*> parameters = findTableParameters(value->getPromptingVarField()->getName());
            if (!parameters.empty())
                set.tableName = parameters.front()->getTable().getName();
        }
    }
    return success;
}

// The value must have a field, which is used here without a test. If several tables share the
// parameter, each table's set receives its own copy.
void DBDatabaseDefinition::keepParameterValue(const DSPromptingVarValue& value)
{
    const RDPromptingVarFieldDefinition& field = *value.getPromptingVarField();
    for (const QEParameter* parameter : findTableParameters(field.getCreationName())) {
        const KTString& table = parameter->getTable().getName();
        auto found = std::ranges::find_if(
            m_parameterValueSets, [&](const ParameterValueSet& set) { return set.tableName.equalsNoCase(table); });
        // The reference is used up within this round, before another emplace_back could move the
        // sets.
        ParameterValueSet& set =
            found != m_parameterValueSets.end() ? *found : m_parameterValueSets.emplace_back(ParameterValueSet {table});
        // An earlier value for the same parameter is removed first, so that findParameterValueById
        // cannot come upon the outdated one in this set.
        std::erase_if(set.values, [&](const auto& kept) { return kept->matches(field.getParameterId()); });
        set.values.push_back(std::make_unique<DSPromptingVarValue>(value));
    }
}
