// The field set of the report file: how many fields of each kind there are, their records, and an empty one.
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldIndexes.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDFieldRecords.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

namespace {

struct StoredFieldSet {
    std::uint16_t& countOf(RDFieldKind kind) { return counts[static_cast<std::size_t>(kind)]; }

    std::int16_t option = 0;
    std::array<std::uint16_t, fieldKindCount> counts {};

    static KTRecordLayout layout();
};

} // namespace

template <RDFieldKind kind>
static constexpr KTRecordField countOfKind(const char* name)
{
    return {name, &storedKind<std::uint16_t, std::uint16_t>,
        [](void* set) -> void* { return &static_cast<StoredFieldSet*>(set)->countOf(kind); }};
}

static KTRecordLayout countsLayout()
{
    static constexpr KTRecordField fields[] = {
        stored<&StoredFieldSet::option>("option"),
        countOfKind<RDFieldKind::database>("database"),
        countOfKind<RDFieldKind::formula>("formulas"),
        countOfKind<RDFieldKind::specialVar>("specialVariables"),
        countOfKind<RDFieldKind::summary>("summaries"),
        countOfKind<RDFieldKind::groupName>("groupNames"),
        countOfKind<RDFieldKind::promptingVar>("parameters"),
        countOfKind<RDFieldKind::runningTotal>("runningTotals"),
        countOfKind<RDFieldKind::sqlExpression>("sqlExpressions"),
        countOfKind<RDFieldKind::customFunction>("customFunctions"),
    };
    return {.type = RecordType::fieldCounts, .level = 1, .fields = fields};
}

// Later versions only add counts.
static constexpr KTRecordKind countsKind {
    .store = [](KTRecordArchive& archive, const void* set) { return storeRecord(archive, countsLayout(), set); },
    .load =
        [](KTRecordArchive& archive, void* set) {
            KTRecordLayout readable = countsLayout();
            readable.version = 0x0950;
            return loadRecord(archive, readable, set);
        },
    .dump = [](KTString& out, const void* set) { dumpInnerRecord(out, countsLayout(), set); },
};

KTRecordLayout StoredFieldSet::layout()
{
    static constexpr KTRecordField fields[] = {
        {"counts", &countsKind, [](void* set) { return set; }},
        countOfKind<RDFieldKind::olapDimension>("olapDimensions"),
        countOfKind<RDFieldKind::olapGeneration>("olapGenerations"),
        countOfKind<RDFieldKind::olapGridSummary>("olapGridSummary"),
    };
    return {.type = RecordType::fieldSet, .level = 1, .fields = fields};
}

static constexpr KTRecordLayout endLayout {.type = RecordType::endOfFieldSet, .level = 0};

// --- Writing

bool RDFieldManager::isInFieldSet(const RDFieldDefinition& field)
{
    const RDFieldKind kind = field.getFieldKindCode();
    if (kind == RDFieldKind::database)
        return field.isNeeded();
    if (const auto* formula = castTo<RDFormulaFieldDefinition>(&field))
        return formula->getPurpose().isSaved;
    // Data that no longer fits the report may still hold a total that a formula has given up.
    return !isExtendedSpecialVarField(field) && !(isA<RDSummaryFieldDefinition>(field) && field.isAbandoned());
}

// They are counted nowhere: readers that know them look for them, others pass over them, and all make those that they
// don't find.
KTCode RDFieldManager::storeExtendedSpecialVarFields(KTRecordArchive& archive) const
{
    auto fields = getFields(RDFieldKind::specialVar);
    if (std::ranges::none_of(fields, [](auto* field) { return isExtendedSpecialVarField(*field) && field->isUsed(); }))
        return success;
    for (RDFieldDefinition* field : fields) {
        if (isExtendedSpecialVarField(*field))
            TRY(field->store(archive));
    }
    return success;
}

KTCode RDFieldManager::storeFieldSet(KTRecordArchive& archive)
{
    StoredFieldSet set {.option = m_fieldSetOption};
    for (const RDFieldRecordRow& row : getFieldRecordRows()) {
        auto count =
            std::ranges::count_if(getFields(row.kind), [](RDFieldDefinition* field) { return isInFieldSet(*field); });
        if (count > UINT16_MAX)
            return KTRStoreError(codes::fieldStorageFailed);
        set.countOf(row.kind) = static_cast<std::uint16_t>(count);
    }
    TRY(storeRecord(archive, set));

    const RDFieldIndexes indexes;
    for (const RDFieldRecordRow& row : getFieldRecordRows()) {
        for (RDFieldDefinition* field : getFields(row.kind)) {
            if (isInFieldSet(*field))
                TRY(field->store(archive));
        }
        if (row.kind == RDFieldKind::specialVar)
            TRY(storeExtendedSpecialVarFields(archive));
    }
    return storeRecord(archive, endLayout, this);
}

// --- Reading

KTCode RDFieldManager::loadFields(KTRecordArchive& archive)
{
    StoredFieldSet set;
    TRY(loadRecord(archive, set));
    m_fieldSetOption = set.option;
    std::uint16_t& hasOlapSummary = set.countOf(RDFieldKind::olapGridSummary); // a flag, which may be any number
    hasOlapSummary = hasOlapSummary != 0;
    for (const RDFieldRecordRow& row : getFieldRecordRows()) {
        for (std::uint16_t count = set.countOf(row.kind); count > 0; --count)
            addField(TRY(loadField(archive, row, *this)));
    }
    createAllSpecialVarFields();
    return loadRecord(archive, endLayout, this);
}

KTCode RDFieldManager::loadFieldSet(KTRecordArchive& archive)
{
    m_pending.emplace();
    const KTCode code = loadFields(archive);
    const std::vector<PendingReference> references = std::move(*m_pending);
    m_pending.reset();
    TRY(code);
    for (const PendingReference& reference : references)
        TRY(putReference(reference));
    return success;
}

KTCode RDFieldManager::resolveAfterLoad()
{
    for (auto* summary : getFields<RDSummaryFieldDefinition>())
        TRY(summary->resolveLocation());
    for (auto* total : getFields<RDRunningTotalFieldDefinition>())
        TRY(total->resolveConditions());
    for (const RDFieldRecordRow& row : getFieldRecordRows()) {
        for (RDFieldDefinition* field : getFields(row.kind))
            TRY(field->finishLoading());
    }
    return success;
}

KTString RDFieldManager::dump() const
{
    KTString out;
    for (const RDFieldRecordRow& row : getFieldRecordRows()) {
        for (const RDFieldDefinition* field : getFields(row.kind))
            out += field->dump() + u"\n";
    }
    return out;
}
