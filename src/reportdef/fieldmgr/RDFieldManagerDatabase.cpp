// Fields of the database, and what follows its changes.
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDFieldNames.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

// A column's own name alone doesn't do: another table may have one like it.
RDDatabaseFieldDefinition* RDFieldManager::findFieldOfColumn(const KTString& formulaName) const
{
    // The list of this kind holds only database fields, which makes the unchecked cast valid; null
    // stays null.
    return static_cast<RDDatabaseFieldDefinition*>(findByName(RDFieldKind::database, formulaName));
}

RDDatabaseFieldDefinition* RDFieldManager::findDatabaseField(const RDColumn& column) const
{
    return findFieldOfColumn(column.getFormulaName());
}

// The column must not be null. If its field exists, that field keeps the column it has and the one
// passed in is dropped.
RDDatabaseFieldDefinition& RDFieldManager::getOrCreateDatabaseField(RDColumnPtr column)
{
    if (RDDatabaseFieldDefinition* existing = findDatabaseField(*column))
        return *existing;
    return add(std::make_unique<RDDatabaseFieldDefinition>(this, std::move(column)));
}

// Tells two failures apart: a lookup that failed is reported with its code as the cause, while a
// lookup that worked but found no column is reported with the name.
KTResult<RDDatabaseFieldDefinition*> RDFieldManager::getOrCreateFoundColumn(
    const KTString& name, KTResult<RDColumnPtr> found)
{
    if (found.failed())
        return KTRStoreError(codes::databaseFieldTypeUnknown, found.code());
    RDColumnPtr column = found.take();
    if (!column)
        return KTRStoreError(codes::databaseFieldUnknown, {}, name);
    return &getOrCreateDatabaseField(std::move(column));
}

KTResult<RDDatabaseFieldDefinition*> RDFieldManager::getOrCreateDatabaseField(
    const KTString& table, const KTString& column)
{
    // Builds the name as formulas write it: " Orders " and "Amount" give "Orders.Amount". A field
    // found by that name saves asking the source.
    KTString name = table;
    name.trim();
    name += u"." + column;
    if (RDDatabaseFieldDefinition* existing = findFieldOfColumn(name))
        return existing;
    RDColumnSource* source = getColumnSource();
    // Without a database the null column leads to the error for an unknown field.
    return getOrCreateFoundColumn(name, source ? source->findColumn(table, column) : RDColumnPtr());
}

KTResult<RDDatabaseFieldDefinition*> RDFieldManager::getOrCreateDatabaseFieldByName(const KTString& formulaName)
{
    KTString name = formulaName;
    name.trim();
    // A name of blanks is empty after trimming. The error shows the name as it was passed in.
    if (name.isEmpty())
        return KTRStoreError(codes::databaseFieldUnknown, {}, formulaName);
    if (RDDatabaseFieldDefinition* existing = findFieldOfColumn(name))
        return existing;
    RDColumnSource* source = getColumnSource();
    return getOrCreateFoundColumn(name, source ? source->findColumn(name) : RDColumnPtr());
}

// A stored procedure asks for its parameters as long as some column of its table is read.
void RDFieldManager::databaseFieldUseChanged(RDDatabaseFieldDefinition& field, bool isUsed)
{
    RDColumnSource* source = getColumnSource();
    // Counts that are missed while checks are deferred are set anew by updateDatabaseFields, which
    // counts the tables in use from scratch.
    if (!source || isCheckDeferred())
        return;
    // Only the first column of a table to be used, or the last to be released, matters. If one
    // column of a procedure is in use and a second one joins it, nothing changes. The field itself
    // is left out, since the answer must not depend on whether its own state has been updated yet.
    for (auto* other : getFields<RDDatabaseFieldDefinition>()) {
        if (other != &field && other->isUsed() && other->getTableName() == field.getTableName())
            return;
    }
    KTResult<std::vector<RDDatabaseParameter>> parameters = source->getParametersOfTable(field.getTableName());
    if (parameters.failed())
        return;
    for (const RDDatabaseParameter& parameter : parameters.take()) {
        // Matched by the creation name and without regard to case, since the field's present name
        // can differ from the one the database knows.
        for (auto* asked : getFields<RDPromptingVarFieldDefinition>()) {
            if (asked->parameterType != vxStoreProcedureParameter
                || !asked->getCreationName().equalsNoCase(parameter.name))
                continue;
            // The count is the number of tables that ask. With two procedures asking for the same
            // parameter it is 2, and releasing one of them leaves 1. A count of 0 is not lowered
            // further.
            if (isUsed)
                asked->setDatabaseUses(asked->getDatabaseUses() + 1);
            else if (asked->getDatabaseUses() > 0)
                asked->setDatabaseUses(asked->getDatabaseUses() - 1);
        }
    }
}

// --- Other columns in place of those that are there

KTCode RDFieldManager::remapDatabaseField(const RDColumn& from, RDColumnPtr to, bool byFormulaName)
{
    RDDatabaseFieldDefinition* found = findDatabaseField(from);
    if (!found)
        return success;
    RDDatabaseFieldDefinition& field = *found;
    using enum RDRenaming::What;
    // Both names are taken now, because the new column is moved into the field further down and
    // can't be asked after that.
    const RDRenaming renaming {columnInFormulas, from.getFormulaName(), to->getFormulaName()};
    // This comes before any change to the field, so an error here leaves the field with its old
    // column.
    if (byFormulaName)
        TRY(m_report.renameInItems(
            {column, from.getQualifiedName({.withTable = true}), to->getQualifiedName({.withTable = true})}));

    // Type, size and name follow the column, so they are noted before it is replaced and compared
    // afterwards.
    const RDValueType oldType = field.getValueType();
    const std::uint32_t oldSize = field.getValueSize();
    const KTString oldName = field.getName();
    const bool isOfOtherTable = field.isUsed() && to->getTableName() != field.getTableName();
    // The table is read from the field, so the release has to run with the old column and the new
    // use with the new one. If this was the last used column of its procedure, that procedure's
    // parameters lose one use here, and those of the new table can gain one below.
    if (isOfOtherTable)
        databaseFieldUseChanged(field, false);
    field.setColumn(std::move(to));
    if (isOfOtherTable)
        databaseFieldUseChanged(field, true);
    // The field would otherwise go on under the formula name of the old column while the formulas
    // are renamed.
    field.forgetFormulaName();
    // A failure is kept and returned at the end. The column is already replaced, so the dependents
    // must hear of it and the formulas must be checked in either case.
    KTCode renamed = renameInFormulas(renaming);

    // At most one of these two is sent. A text that grows from 20 to 50 reports its size; a text
    // that becomes a number reports only its type. A new name is reported in addition to either.
    if (field.getValueType() != oldType)
        field.changed(ValueTypeChanged {oldType});
    else if (field.getValueSize() != oldSize)
        field.changed(ValueSizeChanged {oldSize});
    if (const KTString newName = field.getName(); newName != oldName)
        field.changed(ColumnRenamed {newName});
    // The formulas are compiled only now that the field has its new column and name. During a
    // change of structure this is left to whoever makes that change.
    if (!isCheckDeferred())
        checkUsedFormulas();
    return renamed;
}

bool RDFieldManager::deleteDatabaseField(const RDColumn& column)
{
    RDDatabaseFieldDefinition* field = findDatabaseField(column);
    if (!field)
        return false;
    // The field goes even while it is in use; removeField notifies the dependents.
    removeField(*field);
    return true;
}

// --- Columns that offer values for parameters

bool RDFieldManager::isLinkedToParameter(const RDColumn& column) const
{
    // Links are kept as formula names without braces, so they are compared with the column's
    // formula name.
    return std::ranges::any_of(getFields<RDPromptingVarFieldDefinition>(),
        [&](const auto* parameter) { return parameter->getLinkedFieldName() == column.getFormulaName(); });
}

void RDFieldManager::clearParameterLinksToField(const RDColumn& column)
{
    for (auto* parameter : getFields<RDPromptingVarFieldDefinition>()) {
        if (parameter->getLinkedFieldName() == column.getFormulaName())
            parameter->setLinkedFieldName({});
    }
}

// Parameters name the column as formulas do.
void RDFieldManager::renameLinkedFields(const RDRenaming& renaming)
{
    for (auto* parameter : getFields<RDPromptingVarFieldDefinition>()) {
        const KTString name = parameter->getLinkedFieldName();
        // The braces make the name look like a reference in a formula text, which renameInText can
        // handle, and they are cut off again afterwards. From "{Sales.Id}", with 10 characters,
        // mid(1, 8) leaves "Sales.Id". No value means that the renaming doesn't concern this
        // parameter.
        std::optional<KTString> renamed = renameInText(u"{" + name + u"}", renaming);
        if (renamed)
            parameter->setLinkedFieldName(renamed->mid(1, renamed->getCharCount() - 2));
    }
}

void RDFieldManager::revalidateLinkedParameters()
{
    for (auto* parameter : getFields<RDPromptingVarFieldDefinition>()) {
        const KTString name = parameter->getLinkedFieldName();
        if (name.isEmpty())
            continue;
        const KTErrorChain errors = GetKTErrorChain(); // a column that was dropped is no error
        // This can create the field of a column that exists. Any failure drops the link, and the
        // error chain goes back to what it was before the attempt.
        if (getOrCreateDatabaseFieldByName(name).failed()) {
            SetKTErrorChain(errors);
            parameter->setLinkedFieldName({});
        }
    }
}

// --- Parameters that the database asks for

KTCode RDFieldManager::updateDatabaseFields(bool revalidateLinks)
{
    if (revalidateLinks)
        revalidateLinkedParameters();
    return updateDatabaseParameterFields();
}

// The predicate refers to the name and doesn't copy it, so it must not outlive the string passed
// in.
static auto hasName(const KTString& name)
{
    return [&](const RDDatabaseParameter& parameter) { return parameter.name.equalsNoCase(name); };
}

static std::size_t countOf(const std::vector<RDDatabaseParameter>& parameters, const KTString& name)
{
    return static_cast<std::size_t>(std::ranges::count_if(parameters, hasName(name)));
}

// The result points into the vector and is valid only as long as the vector is neither changed nor
// destroyed.
static const RDDatabaseParameter* findParameter(
    const std::vector<RDDatabaseParameter>& parameters, const KTString& name)
{
    auto found = std::ranges::find_if(parameters, hasName(name));
    return found == parameters.end() ? nullptr : &*found;
}

// Where the driver doesn't report the type, the value is given as a text.
static std::vector<RDDatabaseParameter> withTypes(std::vector<RDDatabaseParameter> parameters)
{
    for (RDDatabaseParameter& parameter : parameters) {
        if (parameter.valueType == RDValueType::sameAsInput)
            parameter.valueType = RDValueType::string;
    }
    return parameters;
}

// What the database asks for comes either from a stored procedure or from a connection, and the
// parameter type tells which.
static bool isAskedByConnection(const RDPromptingVarFieldDefinition* field)
{
    return field->isAskedByDatabase() && field->parameterType != vxStoreProcedureParameter;
}

static KTCode update(RDPromptingVarFieldDefinition& field, const RDDatabaseParameter& asked, RDColumnSource& source)
{
    // A parameter that the report defined itself only passes its value on, so the database doesn't
    // change its definition.
    if (field.isReportsOwn)
        return success;
    field.setAllowNullValue(asked.allowsNull);
    if (asked.valueType != field.getValueType()) {
        // The source is told while the field still has its old type.
        source.parameterTypeWillChange(field);
        TRY(field.setValueType(asked.valueType));
    }
    // An empty text from the database leaves the present prompt as it is.
    if (!asked.promptText.isEmpty())
        field.setPromptText(asked.promptText);
    field.vendorCode = asked.vendorCode;
    return success;
}

// Returns a parameter once for each table that asks for it and has a column in use.
static KTResult<std::vector<RDDatabaseParameter>> getParametersOfUsedTables(
    const RDFieldManager& manager, RDColumnSource& source)
{
    std::vector<RDDatabaseParameter> parameters;
    std::unordered_set<std::u16string> tables;
    for (auto* field : manager.getFields<RDDatabaseFieldDefinition>()) {
        // The insertion succeeds once for a table, so several used columns don't repeat its
        // parameters. If two procedures both ask for "Region", it is in the result twice, and
        // countOf turns that into 2 uses.
        if (field->isUsed() && tables.insert(field->getTableName().string()).second)
            std::ranges::move(
                withTypes(TRY(source.getParametersOfTable(field->getTableName()))), std::back_inserter(parameters));
    }
    return parameters;
}

// Those that the database still asks for follow what it says now; the others are removed unless the report uses them.
KTResult<std::vector<RDPromptingVarFieldDefinition*>> RDFieldManager::updateAskedParameters(RDColumnSource& source,
    const std::vector<RDDatabaseParameter>& ofAllTables, const std::vector<RDDatabaseParameter>& ofUsedTables)
{
    std::vector<RDDatabaseParameter> ofConnections;
    // The connections are asked only if some field came from one.
    if (std::ranges::any_of(getFields<RDPromptingVarFieldDefinition>(), &isAskedByConnection))
        ofConnections = withTypes(TRY(source.getParametersOfConnections()));

    std::vector<RDPromptingVarFieldDefinition*> kept;
    // The callback can only say whether to go on, so an error is carried out of the walk in this
    // variable.
    KTCode failure;
    forEachField(RDFieldKind::promptingVar, Which::all, [&](RDFieldDefinition& candidate) {
        auto& field = static_cast<RDPromptingVarFieldDefinition&>(candidate);
        if (!field.isAskedByDatabase())
            return true;
        const std::vector<RDDatabaseParameter>& inUse = isAskedByConnection(&field) ? ofConnections : ofUsedTables;
        const RDDatabaseParameter* asked = findParameter(inUse, field.getCreationName());
        // Set even when nothing in use asks for the parameter; the count is then 0, and isUsed
        // below is read after that.
        field.setDatabaseUses(countOf(inUse, field.getCreationName()));
        if (asked) {
            failure = update(field, *asked, source);
            kept.push_back(&field);
            return failure.succeeded();
        }
        // A parameter asked for only by tables without a used column is still in ofAllTables. It
        // stays, with 0 uses, but isn't added to kept.
        if (!findParameter(ofAllTables, field.getCreationName())) {
            // Becomes an ordinary report parameter, so whatever refers to it keeps a valid field.
            if (field.isUsed() || field.isReportsOwn) { // formulas go on with it
                field.parameterType = vxReportParameter;
                return true;
            }
            // The source has to let go of the field while it still exists, since removeField may
            // destroy it. The field must not be touched after that.
            source.dropParameterField(field);
            removeField(field);
            sendParameterChange(RDChange::parameterRemoved);
        }
        return true;
    });
    if (failure.failed())
        return failure;
    return kept;
}

// Those that came with the definition of a table. One that was there before takes over what they say.
KTCode RDFieldManager::takeMadeParameters(RDColumnSource& source, std::vector<RDPromptingVarFieldDefinition*>& kept)
{
    for (std::unique_ptr<RDPromptingVarFieldDefinition>& made : source.takeParameterFields()) {
        if (!made)
            return KTRStoreError(codes::notSupported);
        auto sameName = std::ranges::find_if(
            kept, [&](auto* field) { return field->getCreationName().equalsNoCase(made->getCreationName()); });
        // The older field stays, and with it the references to it. The new one is destroyed
        // together with the list it came in.
        if (sameName != kept.end()) {
            (*sameName)->copyDefinitionFrom(*made);
            continue;
        }
        made->setDatabaseUses(1);
        // Added to kept at once, so a later one in the same batch with the same creation name is
        // merged into it.
        kept.push_back(&add(std::move(made)));
    }
    return success;
}

// The order matters: existing fields are brought up to date first, then fields made along with a
// table are taken over, and only parameters that still have no field get a new one.
KTCode RDFieldManager::updateDatabaseParameterFields()
{
    RDColumnSource* source = getColumnSource();
    if (!source)
        return success;
    const std::vector<RDDatabaseParameter> parameters = withTypes(TRY(source->getParameters()));
    const std::vector<RDDatabaseParameter> ofUsedTables = TRY(getParametersOfUsedTables(*this, *source));
    std::vector<RDPromptingVarFieldDefinition*> kept = TRY(updateAskedParameters(*source, parameters, ofUsedTables));
    // Counted after the removals, so they can't hide additions. If one of 3 parameters was removed
    // and another is added, the count goes from 2 to 3 and the addition is reported.
    const std::size_t before = getFields(RDFieldKind::promptingVar).size();
    TRY(takeMadeParameters(*source, kept));
    for (const RDDatabaseParameter& asked : parameters) {
        // Searched anew for each parameter, because earlier rounds may have added fields or turned
        // the report's own into procedure parameters.
        const bool isThere = std::ranges::any_of(getFields<RDPromptingVarFieldDefinition>(), [&](auto* field) {
            return field->parameterType == vxStoreProcedureParameter
                && field->getCreationName().equalsNoCase(asked.name);
        });
        if (isThere)
            continue;
        const std::size_t uses = countOf(ofUsedTables, asked.name);
        RDPromptingVarFieldDefinition* own = findPromptingVarFieldByName(asked.name);
        // A field of this name that the database asked for can't be shared, so a new one is made,
        // and addAskedParameter deals with equal names. A parameter of the report itself is used
        // for the procedure instead.
        if (!own || own->isAskedByDatabase()) {
            TRY(addAskedParameter(asked, kept, uses));
            continue;
        }
        // This mark keeps update from changing the definition, and makes updateAskedParameters
        // turn the parameter back into a report parameter, not remove it, when the procedure no
        // longer asks for it.
        own->isReportsOwn = true; // It passes its value on.
        own->parameterType = vxStoreProcedureParameter;
        own->setDatabaseUses(uses);
    }
    // One hint covers all the fields that were added.
    if (getFields(RDFieldKind::promptingVar).size() > before)
        sendParameterChange(RDChange::parametersAdded);
    return m_report.updateReportParameters();
}

KTCode RDFieldManager::addAskedParameter(
    const RDDatabaseParameter& asked, std::span<RDPromptingVarFieldDefinition* const> kept, std::size_t uses)
{
    // The field is handed to the manager only at the end, so an error on the way destroys it and
    // leaves the lists as they were.
    auto field = TRY(RDPromptingVarFieldDefinition::createFromDatabaseParameter(*this, asked));
    if (!asked.defaultValue.empty())
        TRY(field->addDefaultValue({.value = asked.defaultValue, .description = {}}, false));
    field->vendorCode = asked.vendorCode;
    field->setDisallowEditing(!asked.allowsEditing);
    // The id makes the name differ from those in kept: a second "Region" with the id 7 becomes
    // "Region7". This is done before the field is in the list.
    if (std::ranges::any_of(kept, [&](auto* other) { return other->getName() == field->getName(); })) {
        KTString id;
        id.formatInt16u(field->getParameterId());
        field->setName(field->getName() + id);
    }
    add(std::move(field)).setDatabaseUses(uses);
    return success;
}

// The report also counts as modified, since its set of parameters is no longer the one that was
// stored.
void RDFieldManager::sendParameterChange(RDChange::Code code)
{
    m_report.sendChangeHint(code);
    m_report.setModified();
}
