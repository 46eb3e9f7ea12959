/*
 * Brings custom functions from the shared repository into a report. loadForField finds a function
 * by name in the listing of the default folder, fetches it in full, checks it and then writes it
 * to the report's field manager. The connection and the listing are made on first need and kept in
 * the context, so one context should serve a batch and then be dropped, as a later change in the
 * repository's list isn't noticed. refreshRepositoryFunctions does this for all linked functions,
 * while resolveRepositoryIdentifier works without a context.
 */
#include "reportdef/designers/repository/FLRepositoryContext.h"

#include "formulas/base/FLCustomFunctionPrototype.h"
#include "ktlib/base/KTError.h"
#include "messages/formulas.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDCustomFunctionFieldDefinition.h"

static constexpr char16_t folderKind[] = u"VortaneEnterprise.Folder";
static constexpr char16_t functionKind[] = u"VortaneEnterprise.MetaData.MetaDataCustomFunction";
static constexpr char16_t folderDescription[] = u"Default folder for custom functions";

KTCode FLRepositoryContext::connect()
{
    // The name doubles as the sign of a finished connection. An empty name therefore counts as no
    // repository, and the next call tries again.
    if (!m_repositoryName.isEmpty())
        return success;
    m_repository = TRY(getRepositoryInterface());
    TRY(storeRepositoryError(m_repository->getName(m_repositoryName)));
    return m_repositoryName.isEmpty() ? KTRStoreError(codes::repositoryMissing) : success;
}

KTResult<KTString> FLRepositoryContext::findDefaultFolder()
{
    std::vector<RDRepositoryObject> objects;
    TRY(storeRepositoryError(m_repository->query(m_repositoryName, {}, objects)));
    for (const RDRepositoryObject& object : objects) {
        // The folder is known by its kind and its description, not by its name. The description
        // must stay equal to the one createFolder gets below, or each new context would create
        // another folder.
        if (object.kind == folderKind && object.description == folderDescription && !object.identifier.isEmpty())
            return object.identifier;
    }
    KTString identifier;
    TRY(storeRepositoryError(m_repository->createFolder(m_repositoryName, folderDescription, identifier)));
    if (identifier.isEmpty())
        return KTRStoreError(codes::repositoryMissing);
    return identifier;
}

KTCode FLRepositoryContext::listFunctions()
{
    // Tests whether a listing was made, not whether it has entries, so an empty folder is listed
    // only once.
    if (m_functions)
        return success;
    TRY(connect());
    std::vector<RDRepositoryObject> functions;
    TRY(storeRepositoryError(m_repository->query(TRY(findDefaultFolder()), functionKind, functions)));
    // Stored only after the query succeeded. A failed one leaves the member unset, and the next
    // call lists again.
    m_functions = std::move(functions);
    return success;
}

KTResult<RDRepositoryObject> FLRepositoryContext::fetchFunction(const KTString& name)
{
    // Callers see two codes: notImplemented if the listing can't be had, versionMismatch if the
    // function is absent or can't be fetched. The underlying code is handed on with them.
    if (const KTCode code = listFunctions(); code.failed())
        return KTRStoreError(codes::notImplemented, code);
    auto listed =
        std::ranges::find_if(*m_functions, [&](const auto& function) { return function.name.equalsNoCase(name); });
    if (listed == m_functions->end())
        return KTRStoreError(codes::versionMismatch);
    RDRepositoryObject function;
    if (const KTCode code = storeRepositoryError(m_repository->fetchObject(listed->identifier, function));
        code.failed())
        return KTRStoreError(codes::versionMismatch, code);
    return function;
}

KTResult<RDCustomFunctionFieldDefinition*> FLRepositoryContext::loadForField(
    RDReportDefinition& definition, const KTString& functionName)
{
    constexpr std::int32_t vortaneCode = 1;
    constexpr std::int32_t basicCode = 2;
    // Everything that can be refused is checked before getOrCreateCustomFunctionField, so a
    // refused function leaves no new field behind. The stored name is used from here on, as its
    // case may differ from functionName.
    const RDRepositoryObject stored = TRY(fetchFunction(functionName));
    RDFieldManager& fields = definition.getFieldManager();
    // Only a name new to the report is checked; a function that is already there is updated under
    // it.
    if (const KTCode code =
            fields.findCustomFunctionField(stored.name) ? success : fields.checkCustomFunctionName(stored.name);
        code.failed())
        return KTRStoreError(codes::notImplemented, code);
    std::optional<bool> isExposed = parseBooleanText(stored.exposedInExperts);
    if (!isExposed || (stored.syntaxCode != vortaneCode && stored.syntaxCode != basicCode))
        return KTRStoreError(codes::versionMismatch);

    RDCustomFunctionFieldDefinition& function = fields.getOrCreateCustomFunctionField(stored.name);
    definition.changeFormulaTextIfDifferent(
        function, stored.formulaText, stored.syntaxCode == basicCode ? FLSyntax::basic : FLSyntax::vortane);
    // The info's name holds the repository's identifier, not the function's visible name. The
    // whole info is replaced, so an edited mark on the report's function is cleared.
    RDCustomFunctionInfo info {
        .name = stored.identifier,
        .isExposedInExperts = *isExposed,
        .isLinked = true,
        .isEdited = false,
        .category = stored.category,
        .author = stored.author,
        .synopsis = stored.synopsis,
        .helpText = stored.helpText,
    };
    for (const RDRepositoryObject::Argument& argument : stored.arguments)
        info.arguments.push_back({argument.description, argument.defaultValues});
    function.setInfo(std::move(info));
    return &function;
}

KTResult<bool> refreshRepositoryFunctions(RDReportDefinition& definition)
{
    RDFieldManager& fields = definition.getFieldManager();
    // A report without custom functions returns before connecting, so it needs no repository.
    if (fields.getFields(RDFieldKind::customFunction).empty())
        return false;
    FLRepositoryContext context;
    TRY(context.connect());

    // The tuple holds values and not references, so the state taken before loading survives the
    // overwriting and can be compared with the new one.
    auto getState = [](const RDCustomFunctionFieldDefinition& function) {
        return std::tuple(function.getText(), function.getSyntax(), function.getInfo());
    };
    bool hasChanged = false;
    for (std::size_t i = 0; auto* function = fields.getField<RDCustomFunctionFieldDefinition>(i); ++i) {
        if (!function->getInfo().isLinked)
            continue;
        auto before = getState(*function);
        hasChanged |= getState(*TRY(context.loadForField(definition, function->getDisplayName()))) != before;
    }
    if (hasChanged) {
        fields.checkUsedFormulas();
        definition.setModified();
    }
    return hasChanged;
}

KTString resolveRepositoryIdentifier(const KTString& identifier)
{
    if (identifier.isEmpty())
        return {};
    KTResult<std::shared_ptr<RDRepository>> repository = getRepositoryInterface();
    // A missing repository is an expected case here, so the error that getRepositoryInterface
    // recorded is dropped again.
    if (repository.failed()) {
        KTRIgnoreError();
        return {};
    }
    KTString resolved;
    return plat::failed((*repository)->resolve(identifier, resolved)) ? KTString() : resolved;
}
