/*
 * Ties an object in a section to a child document of the report, which holds the subreport itself.
 * The child is known only by its id and looked up at each use, so questions about name, contents
 * or dependencies get an empty answer once it is gone. An object enters its report at the end of
 * construction or after loading, and only from then on does its destructor delete the child.
 * Storing and loading go through the same steps in the same order: the fields of layout(), then
 * the base's components, the font colour and the links.
 */
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/documents/KTDoc.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/format/RDSectionOptions.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"

RDSubreportObject::RDSubreportObject() = default;

RDSubreportObject::RDSubreportObject(
    RDSection& section, LogicalFont* font, std::uint32_t colour, std::uint32_t childDocumentId)
    : RDReportObject(&section)
    , m_childDocumentId(childDocumentId)
    , m_fontColour(font, colour)
{
    // Without a report the object gets no default format or name here and isn't entered, so its
    // destructor will leave the child document alone.
    if (!getReport())
        return;
    m_objectFormat.change().canGrow = true;
    m_objectFormat.change().horizontalAlignment = vxLeftAlign;
    getName(); // assigns the default name now
    enterReport(); // last: if the constructor throws, the destructor doesn't remove the object from the report
}

RDSubreportObject::~RDSubreportObject()
{
    m_links.reset(); // they lead into the subreport
    RDReportDefinition* report = getReport();
    // An object that was never entered, for example because loading ended before onLoaded(),
    // doesn't own the child document yet.
    if (!report || !m_isInReport)
        return;
    report->removeSubreportObject(*this);
    // Null if prepareForRemoval() has already removed it.
    KTDoc* subreport = getSubreportDocument();
    if (subreport && !report->isClosing()) // a document that closes keeps its subreports in the file
        KTDoIfPossible([&] { report->getDocument()->deleteChild(*subreport); });
}

void RDSubreportObject::enterReport()
{
    getReport()->addSubreportObject(*this);
    m_isInReport = true;
}

// The constructor for loading doesn't enter the report, so it is done here, once the object is
// loaded.
void RDSubreportObject::onLoaded()
{
    if (getReport())
        enterReport();
}

// --- The subreport

static RDReportDefinition* getReportOf(KTDoc* document)
{
    auto* subreport = castTo<RDReportDocument>(document);
    return subreport ? &subreport->getDefinition() : nullptr;
}

// Null as well if the child with this id is no report document. A result that isn't null implies
// that the report and its document exist, which prepareForRemoval() relies on.
KTDoc* RDSubreportObject::getSubreportDocument() const
{
    RDReportDefinition* report = getReport();
    KTDoc* document = report ? report->getDocument() : nullptr;
    KTDoc* subreport = document ? document->childFromID(m_childDocumentId) : nullptr;
    return getReportOf(subreport) ? subreport : nullptr;
}

RDReportDefinition* RDSubreportObject::getSubreportDefinition() const { return getReportOf(getSubreportDocument()); }

KTString RDSubreportObject::getSubreportName() const
{
    RDReportDefinition* definition = getSubreportDefinition();
    return definition ? definition->getSubreportName() : KTString();
}

// Empty when the subreport is gone, so the callers that pass a call on to each object then do
// nothing. An object inside can be a subreport object too, and passes the call on to its own
// contents.
std::vector<RDReportObject*> RDSubreportObject::getObjectsInside() const
{
    const RDReportDefinition* definition = getSubreportDefinition();
    return definition ? getObjectsOf(definition->getSections()) : std::vector<RDReportObject*>();
}

void RDSubreportObject::propagateRefresh()
{
    for (RDReportObject* object : getObjectsInside())
        object->propagateRefresh();
}

void RDSubreportObject::applySystemDefaultFormats()
{
    for (RDReportObject* object : getObjectsInside())
        object->applySystemDefaultFormats();
}

bool RDSubreportObject::hasSecondarySpecialDependency() const
{
    return std::ranges::any_of(getObjectsInside(), &RDReportObject::hasSecondarySpecialDependency);
}

bool RDSubreportObject::prepareForRemoval()
{
    RDReportDefinition* report = getReport();
    KTDoc* subreport = getSubreportDocument();
    if (!subreport)
        return true;
    // The links lead into the subreport, so they go while it still exists.
    m_links.reset();
    // A listener may remove the object, and the document with it.
    KTDoc& document = *report->getDocument();
    // Copied because this object may no longer exist after the hint. Nothing below may use a
    // member.
    const std::uint32_t childDocumentId = m_childDocumentId;
    report->sendChangeHint(RDChange::subreportRemoved, {.object = this, .subreport = subreport});
    // Looked up again, since a listener may have removed the child and left the old pointer
    // dangling. If it is gone, the removal counts as done.
    subreport = document.childFromID(childDocumentId);
    return !subreport || document.removeChild(*subreport).succeeded();
}

// --- What it depends on

bool RDSubreportObject::showsCube() const
{
    const RDReportDefinition* definition = getSubreportDefinition();
    return definition && !definition->olapGrids.empty();
}

bool RDSubreportObject::hasDataDependentContent() const
{
    return hasLinkToField() || isSuppressibleByFormula() || showsCube();
}

// Values that are known only when the page is formatted.
static bool isOfPage(const RDFieldDefinition* field)
{
    // Summaries and running totals don't count, even if they are evaluated at print time.
    if (!field->isPrintTime() || isA<RDSummaryFieldDefinition>(*field) || isA<RDRunningTotalFieldDefinition>(*field))
        return false;
    const auto* formula = castTo<RDFormulaFieldDefinition>(field);
    // A print-time field that is no formula counts at once. A formula counts only if it has
    // special dependencies or depends on print time.
    return !formula || !formula->hasNoSpecialDependencies() || formula->has(FLDependency::printTime);
}

bool RDSubreportObject::isInPageArea() const
{
    return RDReportObject::isInPageArea() || isSuppressibleByFormula() || showsCube()
        || std::ranges::any_of(getLinkedFields(), &isOfPage);
}

bool RDSubreportObject::isActiveForRecord(std::optional<bool> isRecordShown) const
{
    RDSection* section = getSection();
    if (!section)
        return false;
    const bool isHidden =
        !section->getAreaOptions()->visible && !section->getSectionOptions()->visible && !m_objectFormat->visible;
    // A visible subreport that no formula can suppress is active whatever the record is.
    if (!isHidden && !isSuppressibleByFormula())
        return true;
    // A hidden or suppressible one is active if it is on demand, or if the record is shown and a
    // link has a field that isn't constant. An unknown state of the record counts as not shown.
    return isOnDemand || (isRecordShown.value_or(false) && hasLinkNeedingRecord());
}

KTString RDSubreportObject::getDefaultToolTip() const
{
    const KTCode kind = isOnDemand ? codes::onDemandSubreport : codes::subreportObject;
    return KTString::fromStringTable(kind) + u":" + getSubreportName();
}

// --- Conditions

RDFormulaFieldDefinition* RDSubreportObject::getConditionFormula(RDFormattingKind kind)
{
    // The caption and the tab text are kept here, all other kinds in the base class.
    // setConditionFormula() must divide them in the same way.
    if (kind == RDFormattingKind::onDemandCaption)
        return m_onDemandFormula.get();
    return kind == RDFormattingKind::subreportTabText ? m_tabTextFormula.get()
                                                      : RDReportObject::getConditionFormula(kind);
}

void RDSubreportObject::setConditionFormula(RDFormattingKind kind, RDFormulaFieldDefinition* formula)
{
    if (kind == RDFormattingKind::onDemandCaption)
        m_onDemandFormula.set(formula);
    else if (kind == RDFormattingKind::subreportTabText)
        m_tabTextFormula.set(formula);
    else
        RDReportObject::setConditionFormula(kind, formula);
}

KTCode RDSubreportObject::setConditionFormulaText(RDConditionFormulaType type, const KTString& text, FLSyntax syntax)
{
    const RDConditionFormulaRow* row = findConditionFormulaRow(type);
    // Checked before the report, so an ignored type succeeds even for an object without one.
    if (!row || (row->kind != RDFormattingKind::onDemandCaption && row->kind != RDFormattingKind::subreportTabText))
        return success;
    RDReportDefinition* report = getReport();
    if (!report)
        return KTRStoreError(codes::notSupported);
    // Null if there is no formula yet. Whichever formula comes back is set, be it this one or
    // another.
    RDFormulaFieldDefinition* present = getConditionFormula(row->kind);
    setConditionFormula(row->kind, &giveConditionFormulaText(*row, present, text, syntax, report->getFieldManager()));
    return success;
}

void RDSubreportObject::visitConditionFormulas(RDFieldVisit& visit) const
{
    RDReportObject::visitConditionFormulas(visit);
    m_fontColour.visitConditionFormulas(visit);
    // These belong to the main report and are reached through the links. A field that two links
    // share is visited twice.
    for (RDFieldDefinition* field : getLinkedFields())
        field->visitFields(visit);
    for (const RDFieldUse<RDFormulaFieldDefinition>* formula : {&m_onDemandFormula, &m_tabTextFormula}) {
        if (*formula)
            (*formula)->visitFields(visit);
    }
}

KTResult<KTString> RDSubreportObject::evaluateText(
    const RDEvaluation& evaluation, RDFormattingKind kind, const KTString& fallback)
{
    RDFormulaFieldDefinition* formula = getConditionFormula(kind);
    // Starts as the fallback and stays so if there is no formula or it has no code.
    std::u16string_view text = fallback;
    if (formula && formula->hasCode())
        TRY(formula->evaluateText(evaluation, text));
    // Copied, because the view can point into the fallback, which is a temporary in
    // evaluateCaption().
    return KTString(text);
}

KTResult<KTString> RDSubreportObject::evaluateCaption(const RDEvaluation& evaluation)
{
    return evaluateText(evaluation, RDFormattingKind::onDemandCaption, getSubreportName());
}

// --- Storage

KTRecordLayout RDSubreportObject::layout()
{
    using Object = RDSubreportObject;
    // "hasLinks" is written from m_links but read into m_hasStoredLinks, as the links themselves
    // come later. loadComponents() needs the flag to know whether to read them.
    static constexpr KTRecordField fields[] = {
        baseRecord<Object, RDReportObject>("object"),
        stored<&Object::m_childDocumentId>("childDocumentId"),
        exchanged<&Object::hasLinks, &Object::setHasLinks>("hasLinks"),
        stored<&Object::isOnDemand>("isOnDemand"),
        fieldReference<&Object::m_onDemandFormula>("onDemandFormula"),
        fieldReference<&Object::m_tabTextFormula>("tabTextFormula"),
        stored<&Object::isBlankWithoutRecords>("isBlankWithoutRecords"),
    };
    return objectLayout(RecordType::subreportObject, 1, fields, RecordType::endOfSubreportObject);
}

std::optional<KTRecordLayout> RDSubreportObject::getPageLayout() const
{
    // The child document's id and the formulas aren't among these; layout() has them.
    static constexpr KTRecordField fields[] = {
        boundsField(),
        written<&RDSubreportObject::getSubreportName>("subreportName"),
        written<&RDSubreportObject::getPageToolTip>("toolTip"),
        written<&RDSubreportObject::getPageName>("name"),
    };
    return KTRecordLayout {.type = PageRecordType::subreportObject, .version = 0x0550, .level = 2, .fields = fields};
}

KTCode RDSubreportObject::storeComponents(KTRecordArchive& archive) const
{
    TRY(RDReportObject::storeComponents(archive));
    TRY(m_fontColour.store(archive));
    // Nothing is written without links. A link object without items is still stored, since
    // hasLinks() asks only whether the object exists.
    return m_links ? m_links->store(archive) : success;
}

KTCode RDSubreportObject::loadComponents(KTRecordArchive& archive)
{
    // Only formulas of formats; others would be renamed.
    auto setUp = [](RDFieldUse<RDFormulaFieldDefinition>& formula, RDFormattingKind kind) {
        if (formula && formula->isFormattingFormula())
            formula->setNameFromFormattingFormulaKind(kind);
        else
            formula.set(nullptr);
    };
    // The formula references come from the fields of layout(), so they must have been read before
    // this.
    setUp(m_onDemandFormula, RDFormattingKind::onDemandCaption);
    setUp(m_tabTextFormula, RDFormattingKind::subreportTabText);

    // Must read in the order in which storeComponents() writes.
    TRY(RDReportObject::loadComponents(archive));
    TRY(m_fontColour.load(archive));
    if (!m_hasStoredLinks)
        return success;
    m_links = std::make_unique<RDSubreportPromptingVarLinkObject>();
    return m_links->load(archive);
}

void RDSubreportObject::dumpComponents(KTString& out) const
{
    RDReportObject::dumpComponents(out);
    m_fontColour.dump(out);
    // Gives a line for each link, also for one that getLinkedFields() leaves out.
    for (std::size_t i = 0; m_links && i < m_links->getItems().size(); ++i) {
        out += u"link from ";
        dumpFieldRef(out, m_links->getItems()[i]->getMainReportField());
        out += u'\n';
    }
}
