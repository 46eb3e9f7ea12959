#include "print/selection/PFAppliedSelection.h"

#include "formulas/base/FLFormula.h"
#include "formulas/base/FLFunctionId.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "main/MD5.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"

static KTString digestOf(const KTString& text) { return md5Text(std::as_bytes(std::span(text.view()))); }

namespace {

using Node = PFSelectionNode;

// Returns the ranges of values that both accept as a text, or nothing when they have no common form.
std::optional<KTString> describeCommonValues(const PFFieldValueCondition& a, PFFieldValueCondition b)
{
    // Restricting any value by a condition gives the ranges that it accepts, also when it excludes others.
    PFFieldValueCondition common(a.getField(), PFFieldValueCondition::Test::inRanges, {PFValueRange()});
    for (PFFieldValueCondition condition : {a, std::move(b)}) {
        if (!common.andWith(condition))
            return {};
    }
    return common.dump();
}

// A condition lies within another one if restricting it by that changes nothing.
bool implies(const PFFieldValueCondition& narrow, const PFFieldValueCondition& wide)
{
    if (narrow.dump() == wide.dump())
        return true;
    const std::optional<KTString> common = describeCommonValues(narrow, wide);
    return common && common == describeCommonValues(narrow, narrow);
}

bool implies(const Node& narrow, const Node& wide)
{
    auto impliesWide = [&](const Node& part) { return implies(part, wide); };
    auto isImplied = [&](const Node& part) { return implies(narrow, part); };
    if (narrow.kind == Node::Kind::alwaysFalse || wide.kind == Node::Kind::alwaysTrue)
        return true;
    if (wide.kind == Node::Kind::all)
        return std::ranges::all_of(wide.children, isImplied);
    if (narrow.kind == Node::Kind::any)
        return std::ranges::all_of(narrow.children, impliesWide);
    if (narrow.kind == Node::Kind::condition && wide.kind == Node::Kind::condition)
        return implies(*narrow.condition, *wide.condition);
    return (narrow.kind == Node::Kind::all && std::ranges::any_of(narrow.children, impliesWide))
        || (wide.kind == Node::Kind::any && std::ranges::any_of(wide.children, isImplied));
}

// Whether a step may give another value for the same record in another locale.
static bool followsLocale(const FLInstruction& step)
{
    using enum FLFunctionId;
    if (step.opcode != FLOpcode::CallFunction)
        return step.opcode == FLOpcode::ConcatText;
    const auto id = static_cast<FLFunctionId>(step.number);
    auto isBetween = [=](FLFunctionId first, FLFunctionId last) { return first <= id && id <= last; };
    return !(isBetween(Remainder, DistinctCount) || isBetween(DateSerial, TimeSerial) || isBetween(Hour, Second)
        || isBetween(Year, Day) || isBetween(Length, ProperCase) || isBetween(ReplicateString, Val) || id == ChrW
        || id == AscW); // Chr and Asc use the code page of the locale.
}

// The formulas that selections refer to.
class FormulasBehind {
public:
    void addThoseOf(RDFormulaFieldDefinition& selection)
    {
        RDFieldVisit visit;
        selection.visitFields(visit);
        addConstantsOf(selection);
        for (const RDFieldDefinition* field : visit.fields) {
            const auto* formula = castTo<RDFormulaFieldDefinition>(field);
            if (!formula || formula == &selection)
                continue;
            m_texts +=
                formula->getFormulaForm() + (formula->convertsNulls() ? u"=" : u"?") + formula->getText() + u"\n";
            m_seeClock |= formula->has(FLDependency::currentDate);
            addConstantsOf(*formula);
        }
    }

    bool seeClock() const { return m_seeClock; }

    KTString makeDigest() const { return digestOf(m_texts); }
    // Is the same in two locales in which the selections accept the same records.
    KTString makeDigestOfConstants() const
    {
        return digestOf(m_followLocale ? m_constants + KTString::fromInteger(GetLocaleID()) : m_constants);
    }

private:
    // Dates and numbers in texts have become constants.
    void addConstantsOf(const RDFormulaFieldDefinition& formula)
    {
        if (!formula.hasCode())
            return;
        for (const FLInstruction& step : formula.getCompiled()->code.instructions) {
            if (const auto* constant = std::get_if<FLFormulaValue>(&step.operand))
                m_constants += constant->toLiteral() + u"\n";
            m_followLocale |= followsLocale(step);
        }
    }

    KTString m_texts;
    KTString m_constants;
    bool m_followLocale = false;
    bool m_seeClock = false;
};

// Lets formulas be compiled as they were at another time.
class FormerMoment {
public:
    FormerMoment(RDReportDocument& document, KTDate date, KTTime time)
        : m_document(document)
        , m_date(document.getPrintDate())
        , m_time(document.getPrintTime())
        , m_timeZone(document.getTimeZoneText())
    {
        if (date != noDate)
            put(date, time);
    }
    FormerMoment(const FormerMoment&) = delete;
    FormerMoment& operator=(const FormerMoment&) = delete;
    ~FormerMoment() { put(m_date, m_time); }

    bool isOther() const { return m_document.getPrintDate() != m_date || m_document.getPrintTime() != m_time; }

private:
    // The destructor calls this. Each setter first puts its value, and then may lack memory for the time zone's text.
    void put(KTDate date, KTTime time) const
    {
        const auto fixed = RDReportDocument::Fixed {m_document.isPrintDateTimeFixed()};
        KTDoIfPossible([&] { m_document.setPrintDate(date, fixed); });
        KTDoIfPossible([&] { m_document.setPrintTime(time, fixed); });
        KTDoIfPossible([&] { m_document.setTimeZoneText(m_timeZone); });
        m_document.getFormulaInterface().setPrintDateTime(
            static_cast<std::uint32_t>(date), static_cast<std::uint32_t>(time)); // what is evaluated at once sees this
    }

    RDReportDocument& m_document;
    const KTDate m_date;
    const KTTime m_time;
    const KTString m_timeZone;
};

} // namespace

PFAppliedSelection PFAppliedSelection::of(const RDReportDefinition& report)
{
    PFAppliedSelection applied {.textCase = report.getStringCompare()};
    FormulasBehind formulas;
    bool seesClock = false;
    auto copy = [&](RDFormulaFieldDefinition& formula) {
        if (formula.getText().isEmpty())
            return Formula {{}, formula.getSyntax()};
        formulas.addThoseOf(formula);
        seesClock |= formula.has(FLDependency::currentDate);
        return Formula {formula.getText(), formula.getSyntax()};
    };
    applied.ofReport = copy(report.getRecordSelectionFormula());
    applied.ofView = copy(report.getExtraSelectionFormula());
    applied.formulasBehind = formulas.makeDigest();
    applied.locale = GetLocaleID();
    applied.constants = formulas.makeDigestOfConstants();
    if (seesClock || formulas.seeClock()) {
        applied.date = report.getReportDocument().getPrintDate();
        applied.time = report.getReportDocument().getPrintTime();
    }
    return applied;
}

bool PFAppliedSelection::isSameInThisLocale(const RDReportDefinition& report) const
{
    return locale != 0 && of(report).constants == constants;
}

bool PFAppliedSelection::covers(RDReportDefinition& report, const PFSelectionOptions& options) const
{
    const KTErrorChain errors = GetKTErrorChain();
    PFSelectionTerms presentTerms;
    PFSelectionOptions presentOptions = options;
    presentOptions.terms = &presentTerms;
    PFSelectionTree present;
    buildSelectionFromFormula(report.getRecordSelectionFormula(), presentOptions, present);
    buildSelectionFromFormula(report.getExtraSelectionFormula(), presentOptions, present);

    PFSelectionTree applied;
    FormulasBehind formulas;
    std::optional<FormerMoment> formerMoment(std::in_place, report.getReportDocument(), date, time);
    for (const Formula& former : {ofReport, ofView}) {
        if (former.text.isEmpty())
            continue;
        RDFieldManager& fields = report.getFieldManager();
        RDFormulaFieldDefinition& formula = fields.createFormulaField({}, {.kind = FLFormulaKind::recordSelection});
        formula.setFormulaText(former.text, former.syntax);
        if (formula.check().succeeded() && (textCase == report.getStringCompare() || !formula.comparesStringValues())) {
            const RDFieldUse<> keepsItsCode(&formula);
            formulas.addThoseOf(formula);
            // A term that stands in both selections is met, whatever it computes, unless it had another value then.
            PFSelectionOptions formerOptions = options;
            if (!formula.has(FLDependency::currentDate) || !formerMoment->isOther())
                formerOptions.knownTerms = &presentTerms;
            buildSelectionFromFormula(formula, formerOptions, applied);
        } else {
            applied.markInexact(); // It reads a field that is gone, or compared texts by another rule.
        }
        fields.removeField(formula);
    }
    SetKTErrorChain(errors);
    const bool haveOtherValues = (formulas.seeClock() && formerMoment->isOther())
        || (locale != 0 && locale != GetLocaleID() && formulas.makeDigestOfConstants() != constants);
    formerMoment.reset();
    if (haveOtherValues || formulas.makeDigest() != formulasBehind)
        return false; // What they selected can't be told any more.

    return applied.isExact() && implies(present.getRoot(), applied.getRoot());
}
