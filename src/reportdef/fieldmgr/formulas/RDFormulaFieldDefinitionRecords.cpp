// How formulas are stored.
#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/report/RDRecordFields.h"

// The referenced fields are stored for readers of the file. The formula finds its own when it is compiled.
KTCode RDFormulaFieldDefinitionBase::storeReferences(KTRecordArchive& archive) const
{
    // Each field comes once in this list, however often the text names it, so the count that is
    // written next is the number of different fields.
    const std::vector<RDFieldDefinition*> fields = getReferencedFields();
    // The count goes ahead of the references because loadReferences() needs it to know how many to
    // pass. It reads 16 bits, hence the limit of UINT16_MAX.
    TRY(storeCount(archive, fields.size(), UINT16_MAX));
    for (const RDFieldDefinition* field : fields)
        TRY(storeFieldRef(archive, field));
    return success;
}

// Steps over the references without keeping them. They still have to be read, since the text comes
// right after them in the record and would otherwise be read from the wrong place.
KTCode RDFormulaFieldDefinitionBase::loadReferences(KTRecordArchive& archive)
{
    std::uint16_t count = 0;
    TRY(archive.loadCount(count, leastFieldRefSize));
    for (; count > 0; --count)
        TRY(passFieldRef(archive));
    return success;
}

// Used while a record is loaded, so the dependents aren't notified here. A new formula counts as
// compiled, so the flag has to be cleared: until the formula is compiled, evaluate() then fails
// with badFormulaCode instead of running without code.
void RDFormulaFieldDefinitionBase::setStoredText(KTString text)
{
    m_text = std::move(text);
    m_isCompiled = false;
}

// The dependencies go straight into m_found when they are loaded, so the evaluation time is known
// before anything is compiled. m_hasFound isn't set by this, and getCompiled() still returns null
// for a formula that was only loaded.
KTRecordLayout RDFormulaFieldDefinitionBase::layout()
{
    using Base = RDFormulaFieldDefinitionBase;
    using enum FLDependency;
    static constexpr KTRecordField fields[] = {
        baseRecord<Base, RDFieldDefinition>("field"),
        byHand<&Base::storeReferences, &Base::loadReferences>("references"),
        exchanged<&Base::getFormulaText, &Base::setStoredText>("text"),
        exchanged<&Base::getFormulaKind, &Base::setFormulaKind>("kind"),
        exchanged<&Base::getResultKind, &Base::setResultKind>("resultKind"),
        exchanged<&Base::getDependency<recurring>, &Base::setDependency<recurring>>("dependsOnRecords"),
        exchanged<&Base::getDependency<summaries>, &Base::setDependency<summaries>>("dependsOnSummaries"),
        exchanged<&Base::getDependency<printTime>, &Base::setDependency<printTime>>("isPrintTime"),
        exchanged<&Base::getDependency<currentDate>, &Base::setDependency<currentDate>>("readsCurrentDate"),
        exchanged<&Base::getDependency<stringComparison>, &Base::setDependency<stringComparison>>("comparesTexts"),
        exchanged<&Base::usesNonLocalVariables, &Base::setUsesNonLocalVariables>("usesNonLocalVariables"),
        exchanged<&Base::getDependency<runningTotals>, &Base::setDependency<runningTotals>>("dependsOnRunningTotals"),
        stored<&Base::m_syntax>("syntax"),
        stored<&Base::m_option>("option"),
        exchanged<&Base::getDependency<groupLevels>, &Base::setDependency<groupLevels>>("readsGroupLevels"),
    };
    return {.type = RecordType::formulaFieldBase, .level = 4, .fields = fields};
}

// The two flags here belong to this record and not to that of the base, so a class that stores the
// base record alone doesn't keep them.
KTRecordLayout RDFormulaFieldDefinition::layout()
{
    using Formula = RDFormulaFieldDefinition;
    static constexpr KTRecordField fields[] = {
        baseRecord<Formula, RDFormulaFieldDefinitionBase>("formula"),
        exchanged<&Formula::getDependency<FLDependency::alerts>, &Formula::setDependency<FLDependency::alerts>>(
            "usesReportAlerts"),
        exchanged<&Formula::hasSecondarySpecialDependency, &Formula::setUsesSharedVariables>("usesSharedVariables"),
    };
    return {.type = RecordType::formulaField, .level = 4, .fields = fields};
}

// This layout has getters only and serves for writing. Three of the flags come from the one
// evaluation time, so at most one of them is set: a used formula that is computed for each record
// gives isUsed and isRecurring.
std::optional<KTRecordLayout> RDFormulaFieldDefinition::getPageLayout() const
{
    using Formula = RDFormulaFieldDefinition;
    static constexpr KTRecordField fields[] = {
        pageValues(),
        written<&Formula::getFormulaKind>("kind"),
        written<&Formula::getResultKind>("resultKind"),
        flagBits<Formula, &Formula::isUsed, &Formula::isRecurring, &Formula::isPrintTime, &Formula::isConstant>(
            "flags"),
    };
    return KTRecordLayout {.type = PageRecordType::formulaField, .version = 0x0550, .level = 2, .fields = fields};
}
