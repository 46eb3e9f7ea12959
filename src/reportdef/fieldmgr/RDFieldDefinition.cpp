/*
 * Implements what all kinds of fields share: value type, names, the counts of uses and holds,
 * removal and the common part of the stored record. The first use and the last release are
 * reported to the host and to the kind through onUse, and a field that lives by its users is then
 * handed to its manager for removal. Listeners may release the field while it notifies them, so
 * such operations take a Guard, and a field removed meanwhile lives on until the last Guard ends.
 * Changes reach the dependents only through the setters, while loading writes the members
 * directly.
 */
#include "reportdef/fieldmgr/RDFieldDefinition.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"
#include "reportdef/report/RDMakers.h"
#include "reportdef/report/RDRecordFields.h"

RDFieldDefinition::RDFieldDefinition(RDFieldManager* manager)
    : m_manager(manager)
    , m_valueSize(mostTextBytes)
{
}

// Fields of a manager have already notified their dependents. Others do it here.
RDFieldDefinition::~RDFieldDefinition()
{
    // Set before the notification, so that dependents which release their uses in response cause
    // no hints and no second removal.
    m_isRemoved = true;
    changed(KTChange::goingAway);
}

RDReportDefinition* RDFieldDefinition::getReport() const { return m_manager ? &m_manager->getReport() : nullptr; }

KTDoc* RDFieldDefinition::getDocument() const
{
    RDReportDefinition* report = getReport();
    return report ? report->getDocument() : nullptr;
}

Ref<KTProxy> RDFieldDefinition::createProxy() { return makeProxy(*this); }

// --- Value

void RDFieldDefinition::setValueType(RDValueType type, std::uint32_t size)
{
    // Both values are stored before anybody is notified, so listeners read the new ones from the
    // field and the old ones from the payload. Going from a text of 40 bytes to another type of 8
    // bytes sends the size change with 40, then the type change, then renamed. If only the size
    // differs, only the first is sent.
    const Guard guard(*this); // dependents may release it
    const RDValueType oldType = std::exchange(m_valueType, type);
    const std::uint32_t oldSize = std::exchange(m_valueSize, size);
    if (size != oldSize)
        changed(ValueSizeChanged {oldSize});
    if (type != oldType) {
        changed(ValueTypeChanged {oldType});
        changed(KTChange::renamed);
    }
}

// Constant goes before recurring. Whatever is neither counts as print time, without isPrintTime
// being asked; this includes custom functions.
FLFieldTime RDFieldDefinition::getEvaluationTime() const
{
    if (isConstant())
        return FLFieldTime::constant;
    return isRecurring() ? FLFieldTime::recurring : FLFieldTime::printTime;
}

void RDFieldDefinition::storeValueType(RDValueType type, std::uint32_t size)
{
    m_valueType = type;
    m_valueSize = size;
}

// --- Names

void RDFieldDefinition::setName(const KTString& name)
{
    if (name == m_name)
        return;
    m_name = name;
    // The manager hears of the new name first, so that dependents which look up fields in response
    // find it informed.
    if (m_manager)
        m_manager->nameChanged(*this);
    changed(KTChange::renamed);
}

KTString RDFieldDefinition::getFormulaName() const
{
    if (!m_formulaName.isEmpty())
        return m_formulaName;
    KTString name = getDisplayName();
    // Cached only in unique names mode. Later calls return the cached name without asking for the
    // mode, which is why setUniqueNamesMode clears it when the mode ends.
    if (m_manager && m_manager->getUniqueNamesMode())
        m_formulaName = name;
    return name;
}

KTString RDFieldDefinition::getFormulaForm() const
{
    const KTString name = getFormulaName();
    return name.isEmpty() ? name : u"{" + name + u"}";
}

KTString RDFieldDefinition::getTypedDescription(RDValueType& type) const
{
    type = getValueType();
    return getFormulaName();
}

// A name with the character of its kind counts as the plain name: "@Total" is no heading for a column.
KTString RDFieldDefinition::getHeadingText() const
{
    // For a database field a heading equal to the lookup name is shown as it stands, because the
    // default heading comes from the column and may differ from it.
    const bool isDefault =
        m_heading.isEmpty() || (!isA<RDDatabaseFieldDefinition>(*this) && m_heading == getLookupName());
    return isDefault ? getDefaultHeading() : m_heading;
}

// --- Uses and holds

void RDFieldDefinition::sendUseChange(bool isUsed)
{
    RDReportDefinition* report = getReport();
    // A report implies a manager, so m_manager needs no check of its own.
    if (report && !m_isRemoved && !m_manager->isClosing() && reportsUseChanges())
        report->sendChangeHint(isUsed ? RDChange::fieldUsed : RDChange::fieldUnused, {.field = this});
}

void RDFieldDefinition::addUse()
{
    // A listener may add and remove uses itself, and the removal of the last one could destroy the
    // field before onUse is called.
    const Guard guard(*this);
    m_wasUsed = true;
    if (++m_uses == 1) {
        sendUseChange(true);
        onUse(true);
    }
}

// Destructors release uses and holds, also when memory has run out.
void RDFieldDefinition::removeUse()
{
    // Going from 2 to 1 ends here, and so does a surplus call at 0. Only going from 1 to 0 has
    // consequences.
    if (m_uses == 0 || --m_uses > 0)
        return;
    const Guard guard(*this);
    KTDoIfPossible([this] { sendUseChange(false); });
    if (m_uses == 0 && !m_isRemoved) // and no listener has used it again meanwhile
        KTDoIfPossible([this] { onUse(false); });
    // Comes last and looks at the counts again, since a listener may have added a use or hold.
    // When the Guard ends, the field may be gone, so callers must not touch it afterwards.
    removeUnlessNeeded();
}

void RDFieldDefinition::addHold()
{
    const Guard guard(*this);
    if (++m_holds == 1)
        onHold(true);
}

void RDFieldDefinition::removeHold()
{
    if (m_holds == 0 || --m_holds > 0)
        return;
    const Guard guard(*this);
    KTDoIfPossible([this] { onHold(false); });
    removeUnlessNeeded();
}

void RDFieldDefinition::removeHoldAndKeep()
{
    // Without uses the field no longer counts as abandoned. The caller must have a hold, as the
    // count isn't checked for zero as in removeHold.
    m_wasUsed &= m_uses > 0;
    if (--m_holds == 0)
        onHold(false);
}

// While fields are loaded all stay, as references in files are by position. Saving removes the unneeded ones.
void RDFieldDefinition::removeUnlessNeeded()
{
    // Being removed already is checked because dependents release their uses during the removal,
    // which leads here again.
    if (!isNeeded() && !m_isRemoved && livesByUsers() && m_manager && !m_manager->isCheckDeferred())
        m_manager->removeField(*this);
}

void RDFieldDefinition::remove(std::unique_ptr<RDFieldDefinition> field)
{
    // Must precede the notification, or a dependent that releases the last use would ask the
    // manager to remove the field a second time.
    field->m_isRemoved = true;
    field->changed(KTChange::goingAway);
    // With a running Guard the field becomes its own owner, and the last Guard destroys it.
    // Without one it is destroyed when the parameter goes out of scope. The reference is needed
    // because the move empties the pointer through which the member would be reached.
    if (RDFieldDefinition& self = *field; self.m_guards > 0)
        self.m_remains = std::move(field);
}

// --- What it is built on

bool RDFieldVisit::enter(RDFieldDefinition& field)
{
    // Most walks meet few fields, which are found quickest in the list of them.
    constexpr std::size_t mostListed = 16;
    // The list can replace the set only while it holds every visited field, which isn't so when
    // onlyPrintTimeFormulas leaves some out. The first 16 fields are searched in the list; the
    // 17th copies them to the set, which is used from then on.
    if (m_visited.empty() && !onlyPrintTimeFormulas) {
        if (std::ranges::find(fields, &field) != fields.end())
            return false;
        if (fields.size() < mostListed) {
            fields.reserve(mostListed);
            fields.push_back(&field);
            return true;
        }
        m_visited.insert(fields.begin(), fields.end());
    }
    if (!m_visited.insert(&field).second)
        return false;
    // A field left out of the list still counts as visited and returns true, so the walk goes on
    // to what it is built on.
    if (!onlyPrintTimeFormulas || (isA<RDFormulaFieldDefinition>(field) && field.isPrintTime()))
        fields.push_back(&field);
    return true;
}

bool RDFieldDefinition::dependsOnAny(std::span<RDFieldDefinition* const> fields)
{
    return std::ranges::find(fields, this) != fields.end();
}

// --- Storage

// The size is stored twice: first in 8 bits, of texts as their number of characters, then as it is.
std::uint16_t RDFieldDefinition::getShortSize() const
{
    // A text of 40 bytes gives 20. One of 600 bytes has 300 characters and is cut to 255, so only
    // the second size tells its real length.
    const std::uint32_t size = m_valueType == RDValueType::string ? m_valueSize / sizeof(char16_t) : m_valueSize;
    return static_cast<std::uint16_t>(std::min<std::uint32_t>(size, UINT8_MAX));
}

void RDFieldDefinition::setShortSize(std::uint16_t size)
{
    setStoredSize(m_valueType == RDValueType::string ? size * sizeof(char16_t) : size);
}

void RDFieldDefinition::setStoredSize(std::uint32_t size) { m_valueSize = correctValueSize(m_valueType, size); }

KTRecordLayout RDFieldDefinition::layout()
{
    using Field = RDFieldDefinition;
    // The order matters for loading. Both sizes are interpreted by the value type, and the heading
    // is compared with the name, so type and name come first. The full size comes after the short
    // one and replaces it.
    static constexpr KTRecordField fields[] = {
        stored<&Field::m_name>("name"),
        stored<&Field::m_valueType>("valueType"),
        exchanged<&Field::getShortSize, &Field::setShortSize>("shortSize"),
        exchanged<&Field::getStoredHeading, &Field::setStoredHeading>("heading"),
        exchanged<&Field::getStoredSize, &Field::setStoredSize>("size"),
    };
    return {.type = RecordType::field, .level = 2, .fields = fields};
}

const KTRecordKind RDFieldDefinition::pageValuesKind {
    .store =
        [](KTRecordArchive& archive, const void* value) {
            // The untyped pointer must be that of the RDFieldDefinition itself, since pageValues
            // passes on the address of the record unchanged.
            const auto& field = *static_cast<const RDFieldDefinition*>(value);
            TRY(archive.store(field.getFormulaName()));
            TRY(archive.store(field.getLookupName()));
            TRY(archive.storeEnum(field.getValueType()));
            TRY(archive.storeCompressed(static_cast<std::int16_t>(field.getValueSize()))); // the low 16 bits
            return archive.store(field.getHeadingText());
        },
    .load = [](KTRecordArchive&, void*) { return KTRStoreError(codes::notSupported); },
    .dump = [](KTString& out,
                const void* value) { dumpValue(out, static_cast<const RDFieldDefinition*>(value)->getFormulaName()); },
};

KTRecordLayout RDFieldDefinition::plainPageLayout(PageRecordType type)
{
    static constexpr KTRecordField fields[] = {
        pageValues(),
        flagBits<RDFieldDefinition, &RDFieldDefinition::isUsed>("flags"),
    };
    return {.type = type, .version = 0x0550, .level = 2, .fields = fields};
}

KTCode RDFieldDefinition::store(KTRecordArchive& archive) { return storeRecord(archive, getLayout(), this); }

// Reads only the record. What needs other fields or groups is left to finishLoading, which has to
// be called separately.
KTCode RDFieldDefinition::load(KTRecordArchive& archive) { return loadRecord(archive, getLayout(), this); }

KTString RDFieldDefinition::dump() const
{
    KTString out = nameOfClass(*this) + u"\n";
    dumpRecord(out, getLayout(), this);
    return out;
}
