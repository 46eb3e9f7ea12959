/*
 * Keeps the parameter values of a report run, with one entry for each document, and applies
 * checks, updates and storage to all of them. An update first matches the entries to the documents
 * of the report, then lets each entry collect what it lacks, and asks for that last, if prompting
 * is wanted. The collected pointers lead into the entries, so the entries must not be replaced
 * before the prompting is over. Entries are found by their document and not by position.
 */
#include "print/parameters/DSReportParameters.h"

#include "ktlib/base/KTError.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "platform/system/UserInterface.h"
#include "print/parameters/DSParameterRecords.h"
#include "print/prompting/CHTMLPromptingDlg.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

DSReportParameters::DSReportParameters(RDReportDocument* document)
    : m_document(document)
{
}

// The entries are cloned, so that changes to the copy don't reach the original. The document is
// only pointed to and is the same for both.
DSReportParameters::DSReportParameters(const DSReportParameters& other)
    : KTObjectWithDependencies(other)
    , id(other.id)
    , m_document(other.m_document)
    , m_reserved(other.m_reserved)
{
    for (const auto& parameters : other.m_parameters)
        m_parameters.push_back(std::make_unique<DSDataSourceParameters>(*parameters));
}

// Sent from the body of the destructor, while the members still exist.
DSReportParameters::~DSReportParameters() { changed(KTChange::goingAway); }

DSDataSourceParameters* DSReportParameters::findDataSourceParameters(const RDReportDocument* document) const
{
    auto found = std::ranges::find(m_parameters, document, &DSDataSourceParameters::getReportDocument);
    return found == m_parameters.end() ? nullptr : found->get();
}

// Keeps the rule of one entry per document. A known entry is assigned to and stays at its address,
// but pointers to its single values become invalid.
void DSReportParameters::replaceParameters(const DSDataSourceParameters& parameters)
{
    if (DSDataSourceParameters* known = findDataSourceParameters(parameters.getReportDocument()))
        *known = parameters;
    else
        m_parameters.push_back(std::make_unique<DSDataSourceParameters>(parameters));
}

void DSReportParameters::removeParametersOf(const RDReportDocument* document)
{
    std::erase_if(m_parameters, [&](const auto& parameters) { return parameters->getReportDocument() == document; });
}

void DSReportParameters::forgetDefaultAnswers()
{
    for (const auto& parameters : m_parameters)
        parameters->forgetDefaultAnswers();
}

// The mark goes to the main report's entry even if this object belongs to a subreport. Without a
// document or such an entry nothing happens.
void DSReportParameters::markAlerts()
{
    if (DSDataSourceParameters* main = m_document ? findDataSourceParameters(&m_document->getMainReport()) : nullptr)
        main->markAlerts();
}

bool DSReportParameters::isEqual(const KTObject& object) const
{
    const auto* other = dynamic_cast<const DSReportParameters*>(&object);
    // Uses the other object without a check, which works because the return statement tests it
    // before it gets to the entries.
    auto isMatched = [&](const auto& parameters) {
        const DSDataSourceParameters* theirs = other->findDataSourceParameters(parameters->getReportDocument());
        return theirs && parameters->isEqual(*theirs);
    };
    // The order of the entries doesn't matter. As no document has two entries, equal sizes and a
    // match for each one mean that both hold the same documents. The id is not compared.
    return other && m_document == other->m_document && m_reserved == other->m_reserved
        && m_parameters.size() == other->m_parameters.size() && std::ranges::all_of(m_parameters, isMatched);
}

// --- Bringing the values up to date

bool DSReportParameters::isComplete(DSParameterRules rules) const
{
    if (!m_document)
        return false;
    // Replaces what the caller set. If the object belongs to a subreport, no main report hands
    // values down, and linked parameters must have their own.
    rules.usesLinks = !m_document->isSubreport();
    std::vector<RDReportDocument*> documents = m_document->getAllDocuments();
    // A main report with two subreports needs three entries. Any other number means that the
    // entries are out of date.
    if (documents.size() != m_parameters.size())
        return false;
    for (std::size_t i = 0; i < documents.size(); ++i) {
        const bool isInOrder = m_parameters[i]->getReportDocument() == documents[i]; // as nearly always
        const auto* parameters = isInOrder ? m_parameters[i].get() : findDataSourceParameters(documents[i]);
        if (!parameters || !parameters->isComplete(rules))
            return false;
    }
    return true;
}

// Entries of remaining documents are untouched, so their values survive. New ones go to the end,
// and the order may then differ from that of the documents.
void DSReportParameters::matchDocuments()
{
    std::vector<RDReportDocument*> documents = m_document->getAllDocuments();
    std::erase_if(
        m_parameters, [&](const auto& one) { return std::ranges::count(documents, one->getReportDocument()) == 0; });
    for (RDReportDocument* document : documents) {
        if (!findDataSourceParameters(document))
            m_parameters.push_back(std::make_unique<DSDataSourceParameters>(document));
    }
}

// Asks for the values that are missing. `held` are all values of the run.
static KTCode promptForValues(RDReportDocument& document, std::vector<DSPromptingVarValue*> missing,
    std::span<DSPromptingVarValue* const> held, bool isDatabaseOnly)
{
    auto isNeverPrompted = [](const DSPromptingVarValue* value) {
        constexpr std::int32_t neverPrompted = 1;
        return value->getPromptingVarField()->promptingKind == neverPrompted;
    };
    // Has to be found out before the block below shortens the list. It is also true for an empty
    // list.
    const bool needsNoAnswer = std::ranges::all_of(missing, isNeverPrompted);
    if (isDatabaseOnly) {
        std::erase_if(missing, [](const auto* value) { return !value->getPromptingVarField()->isAskedByDatabase(); });
        // Parameters that may be null and offer no default get an empty value here. They stay in
        // the list all the same.
        for (DSPromptingVarValue* value : missing) {
            const RDPromptingVarFieldDefinition& field = *value->getPromptingVarField();
            if (field.allowsNullValue() && field.getNDefaultValues() == 0)
                value->setValue({});
        }
    }
    if (needsNoAnswer || missing.empty())
        return success;
    // With nobody to answer, no dialog may open. Parameters that are never prompted are taken out
    // first, whereas the dialog below gets them along with the others.
    if (!plat::userInterface().isAttended()) {
        std::erase_if(missing, isNeverPrompted);
        return answerPromptsUnattended(missing);
    }
    CHTMLPromptingDlg dialog(held);
    // Only a prompt for the database is limited to the missing values. Otherwise the dialog works
    // on the whole document.
    return isDatabaseOnly ? dialog.runPrompting(missing) : dialog.runPrompting(document);
}

KTCode DSReportParameters::update(DSParameterUpdate update)
{
    if (!m_document)
        return KTRStoreError(codes::notSupported);
    matchDocuments();
    // Values are checked strictly only if the user can be asked. Links depend on the document that
    // is updated: for a subreport alone, linked parameters are treated like the others and need
    // their own values.
    const DSParameterRules rules {
        .isStrict = update.prompts,
        .usesLinks = !(update.onlyDocument ? update.onlyDocument : m_document)->isSubreport(),
        .withDatabaseParameters = update.withDatabaseParameters,
    };
    std::vector<DSPromptingVarValue*> missing;
    std::vector<DSPromptingVarValue*> held;
    for (const auto& parameters : m_parameters) {
        if (update.onlyDocument && update.onlyDocument != parameters->getReportDocument())
            continue;
        // Collecting comes before the values are gathered below, because it drops and adds entries
        // and would leave old pointers dangling.
        std::ranges::copy(parameters->collectPromptingValues(rules), std::back_inserter(missing));
        auto fields = parameters->getReportDocument()->getDefinition().getFieldManager().getParametersInUse(
            update.withDatabaseParameters);
        // Linked parameters are in use as well, but when links count their values have just been
        // dropped, so the search finds none and they are skipped.
        for (const RDPromptingVarFieldDefinition* field : fields) {
            if (DSPromptingVarValue* value = parameters->findPromptingVarValue(field->getParameterId()))
                held.push_back(value);
        }
    }
    // Without prompting, the values are brought up to date all the same, and what is still missing
    // is not reported.
    return update.prompts ? promptForValues(*m_document, std::move(missing), held, update.isDatabaseOnly) : success;
}

// --- Storage

KTCode DSReportParameters::store(KTRecordArchive& archive)
{
    TRY(archive.startRecord(DSParameterRecord::reportParameters, parameterRecordVersion, 1));
    TRY(archive.store(id));
    TRY(storeDocumentRef(archive, m_document));
    // The limit fits the 16-bit count that load reads.
    TRY(storeCount(archive, m_parameters.size(), UINT16_MAX));
    TRY(archive.store(m_reserved));
    TRY(archive.endRecord());
    // The entries follow as records of their own, after the header record is closed and before the
    // end record.
    for (const auto& parameters : m_parameters)
        TRY(parameters->store(archive));
    return storeEndRecord(archive, DSParameterRecord::endOfReportParameters);
}

// The log entry depends on the logging being enabled, the error is returned in either case.
static KTCode refuseId()
{
    constexpr KTCode reportParametersFailed = codes::analysisObjectFailed; // the two share a number
    DiagnosticLogger log;
    if (log.isLoggingEnabled()) {
        log.InitDiagnosticLogger(u"Load report parameters");
        log.addInformation(u"Discard saved data", u"The report parameters id is out of limit");
    }
    return KTRStoreError(reportParametersFailed);
}

KTCode DSReportParameters::load(KTRecordArchive& archive, const std::function<bool(std::uint16_t)>& reserveId)
{
    TRY(openParameterRecord(archive, DSParameterRecord::reportParameters));
    TRY(archive.load(id));
    // The caller decides whether the id can be used. If not, loading ends here and the entries
    // stay as they were.
    if (!reserveId(id))
        return refuseId();
    m_document = TRY(loadDocumentRef(archive));
    std::uint16_t count = 0;
    TRY(archive.loadCountOfRecords(count));
    // This item is the last in the record and may be absent. The member then keeps its value.
    if (archive.getNBytesLeftInRecord() > 0)
        TRY(archive.load(m_reserved));
    TRY(archive.skipRestOfRecord());

    m_parameters.clear();
    // Each entry is loaded into a temporary object and then filed by its document. If two of three
    // records belong to the same document, the later one wins and two entries remain.
    for (; count > 0; --count) {
        DSDataSourceParameters parameters;
        TRY(parameters.load(archive));
        replaceParameters(parameters);
    }
    // Comes after the loop because markAlerts needs the main report's entry, which may be anywhere
    // among the records.
    if (hasAlerts())
        markAlerts();
    return loadEndRecord(archive, DSParameterRecord::endOfReportParameters);
}
