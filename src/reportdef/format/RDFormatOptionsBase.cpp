/*
 * Keeps the condition formulas of one format and stores them together with its plain values, which
 * a derived class holds and hands over as untyped pointers. The table of properties says which
 * kinds of formulas exist and what results they take; the format record says in which order their
 * references lie in a file. Callers get and set formulas only for kinds that isReachable admits,
 * while loading goes to m_formulas directly and checks each formula against its property.
 */
#include "reportdef/format/RDFormatOptionsBase.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/files/KTMemFile.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"

RDFormatOptionsBase::RDFormatOptionsBase(
    RDFormatFamily family, std::span<const RDFormatProperty> properties, const RDFormatRecord& record)
    : m_formulas(properties)
    , m_properties(properties)
    , m_record(record)
    , m_family(family)
    , m_mask(0)
{
    for (const RDFormatProperty& property : properties)
        m_mask |= property.bit | property.formula.bit;
}

void RDFormatOptionsBase::copyFormulas(const RDFormatOptionsBase& other)
{
    m_formulas.copyFrom(other.m_formulas);
    m_mask = other.m_mask;
}

void RDFormatOptionsBase::takeFormulas(RDFormatOptionsBase& other)
{
    m_formulas = std::move(other.m_formulas);
    m_mask = other.m_mask;
}

// --- Formulas by kind

bool RDFormatOptionsBase::isReachable(RDFormattingKind formattingKind) const
{
    using enum RDFormattingKind; // formulas for the width and the fill of a border only come from files
    // Such formulas can still be loaded and stored, since setLoadedFormula does not ask here. For
    // a caller, getConditionFormula gives null and setConditionFormula does nothing.
    if (describe(formattingKind).family != m_family || formattingKind == lineWidth || formattingKind == fillStyle)
        return false;
    return std::ranges::any_of(m_properties, [&](const RDFormatProperty& property) {
        return property.formula.kind == formattingKind && property.formula.bit != 0;
    });
}

RDFormulaFieldDefinition* RDFormatOptionsBase::getConditionFormula(RDFormattingKind formattingKind) const
{
    return isReachable(formattingKind) ? m_formulas.get(formattingKind) : nullptr;
}

void RDFormatOptionsBase::setConditionFormula(RDFormulaFieldDefinition* formula, RDFormattingKind formattingKind)
{
    if (isReachable(formattingKind))
        m_formulas.set(formattingKind, formula);
}

KTCode RDFormatOptionsBase::attachConditionFormulas(RDFieldDefinition* formattedField)
{
    return m_formulas.attach(formattedField);
}

KTCode RDFormatOptionsBase::attachConditionFormulasToObject(KTObject* owner, RDFieldDefinition* formattedField)
{
    return m_formulas.attachToObject(owner, formattedField);
}

void RDFormatOptionsBase::visitConditionFormulas(RDFieldVisit& visit) const { m_formulas.visitFields(visit); }

// --- Storage

static constexpr std::uint16_t recordVersion = 0x0700;

KTCode RDFormatOptionsBase::store(KTRecordArchive& archive) const { return storeWith(archive, getPlainValues()); }

// plainValues has to point to the type that m_record.values() describes; the compiler cannot check
// it.
KTCode RDFormatOptionsBase::storeWith(KTRecordArchive& archive, const void* plainValues) const
{
    TRY(archive.startRecord(m_record.type, recordVersion, m_record.level));
    TRY(storeRecord(archive, m_record.values(), plainValues));
    // Each kind gets a reference, even without a formula, because load tells them apart only by
    // position.
    for (const RDFormattingKind kind : m_record.references)
        TRY(storeFieldRef(archive, m_formulas.get(kind)));
    return archive.endRecord();
}

// Only formulas of formats that give what the property takes. Others would be renamed, or fail with every record.
static bool fits(const RDFormulaFieldDefinition& formula, const RDFormatProperty& property)
{
    const RDValueType type = formula.getValueType();
    // A numeric property with bounds 0 and 1 takes a boolean as well as a number, any other only a
    // number. Without getNumber the property is a text and takes a string.
    const bool isFlag = property.formula.lowest == 0 && property.formula.highest == 1;
    const bool isOfType = property.getNumber ? type == RDValueType::number || (type == RDValueType::boolean && isFlag)
                                             : type == RDValueType::string;
    return formula.isFormattingFormula() && isOfType;
}

KTCode RDFormatOptionsBase::load(KTRecordArchive& archive)
{
    std::uint16_t version = recordVersion;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(m_record.type, version, RecordType::endOfDocument, length));
    TRY(loadRecord(archive, m_record.values(), changePlainValues()));
    auto loadFormulas = [this](KTRecordArchive& source) -> KTCode {
        for (const RDFormattingKind kind : m_record.references) {
            if (source.getNBytesLeftInRecord() == 0)
                break; // an older file
            RDFieldUse<RDFormulaFieldDefinition> formula;
            TRY(loadFieldRef(source, formula, &isA<RDFormulaFieldDefinition>));
            // An empty reference matters only if formulas are present, for then it has to remove
            // the one of its kind.
            if (formula.get() || !m_formulas.isEmpty())
                setLoadedFormula(kind, formula.get());
        }
        return success;
    };
    // An object has some eighty properties, and hardly any has a formula.
    std::array<std::byte, 32 * leastFieldRefSize> buffer;
    const std::size_t size = m_record.references.size() * leastFieldRefSize;
    // The references are read as one block only when the rest of the record has exactly their
    // least size and there is no former formula to clear. A font has six, so six times
    // leastFieldRefSize must be left.
    if (archive.getNBytesLeftInRecord() != size || size > buffer.size() || !m_formulas.isEmpty()) {
        TRY(loadFormulas(archive));
    } else {
        const std::span references = std::span(buffer).first(size);
        TRY(archive.loadBlock(references.data(), size));
        if (!areEmptyFieldRefs(references)) {
            // The bytes are already consumed, so the references are loaded from a copy. It gets
            // the archive's version, data format and document so that they are read in the same
            // way.
            KTMemFile copy(std::vector(references.begin(), references.end()));
            KTRecordArchive source(copy, archive.getVersion(), archive.getSavedDataFormat(), archive.getDocument());
            TRY(loadFormulas(source));
        }
    }
    return archive.skipRestOfRecord();
}

void RDFormatOptionsBase::setLoadedFormula(RDFormattingKind kind, RDFormulaFieldDefinition* formula)
{
    auto property =
        std::ranges::find(m_properties, kind, [](const RDFormatProperty& candidate) { return candidate.formula.kind; });
    if (property == m_properties.end())
        return;
    // A formula that fits is renamed for its kind. One that does not is set as null, which also
    // clears a former formula of that kind.
    if (formula && fits(*formula, *property))
        formula->setNameFromFormattingFormulaKind(kind);
    else
        formula = nullptr;
    m_formulas.set(kind, formula);
}

void RDFormatOptionsBase::dump(KTString& out) const
{
    dumpRecord(out, m_record.values(), getPlainValues());
    m_formulas.dump(out);
}
