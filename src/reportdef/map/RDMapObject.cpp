/*
 * Stores, loads and dumps maps in a report. A map object writes its own record and then its
 * components, among them the definition, which in turn writes a head record, the base data, the
 * style and an end record. Loading follows the same order. A map may lack a definition, and the
 * code recordNotFound carries that news from the definition's load to the object, which accepts
 * it.
 */
#include "reportdef/map/RDMapObject.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "messages/maps.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/reportobj/RDReportObjectRecords.h"
#include "reportdef/reportobj/sections/RDSection.h"

// --- The definition

static constexpr KTRecordLayout endOfMapDefinition {
    .type = RecordType::endOfMapDefinition, .level = 4, .stopType = RecordType::endOfMapObject};

RDMapDefinition::RDMapDefinition(RDReportDefinition& report, std::unique_ptr<RDValueGridDefinitionBase> valueGrid)
    : RDAnalysisObjectDefinition(report, std::move(valueGrid))
    , m_style(std::make_shared<RDMapStyle>())
{
}

RDMapDefinition::~RDMapDefinition() = default;

void RDMapDefinition::setStyle(std::shared_ptr<RDMapStyle> style)
{
    // A null style is replaced at once, because getStyle, store and dump dereference m_style
    // without a check.
    m_style = style ? std::move(style) : std::make_shared<RDMapStyle>();
}

void RDMapDefinition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    // The field is dropped when it goes away, so that getValueField doesn't return a dangling
    // pointer.
    if (change.code == KTChange::goingAway && &sender == m_field.get())
        m_field.set(nullptr);
}

KTRecordLayout RDMapDefinition::headLayout()
{
    // Storing, loading and dumping share this layout, so a change here affects all three.
    static constexpr KTRecordField fields[] = {fieldReference<&RDMapDefinition::m_field>("field")};
    return {.type = RecordType::mapDefinition, .level = 4, .fields = fields, .stopType = RecordType::endOfMapObject};
}

KTCode RDMapDefinition::store(KTRecordArchive& archive)
{
    TRY(storeRecord(archive, headLayout(), this));
    TRY(RDAnalysisObjectDefinition::store(archive));
    TRY(m_style->store(archive));
    return storeRecord(archive, endOfMapDefinition, nullptr);
}

KTCode RDMapDefinition::load(KTRecordArchive& archive)
{
    TRY(loadRecord(archive, headLayout(), this));
    auto loadRest = [&] {
        TRY(RDAnalysisObjectDefinition::load(archive));
        // The style is filled in place, so anyone who shares it sees the loaded values.
        TRY(m_style->load(archive));
        return loadRecord(archive, endOfMapDefinition, nullptr);
    };
    const KTCode code = loadRest();
    // Once the head record is read, a missing record means a broken definition, not an absent one.
    // The code is therefore changed to notSupported; otherwise loadComponents would take it for a
    // map without a definition.
    return code == codes::recordNotFound ? KTRStoreError(codes::notSupported, KTRStoreError(code)) : code;
}

KTString RDMapDefinition::dump() const
{
    KTString out = RDAnalysisObjectDefinition::dump();
    dumpRecord(out, headLayout(), this);
    return out + m_style->dump();
}

// --- The object

void registerMapObject()
{
    // The object starts out without a section or definition; loading supplies its contents.
    registerReportObjectMaker(
        RecordType::mapObject, []() -> std::unique_ptr<RDReportObject> { return std::make_unique<RDMapObject>(); });
}

RDMapObject::RDMapObject(RDSection& section, std::shared_ptr<RDMapDefinition> definition)
    : RDAnalysisObject(&section)
{
    setDefinition(std::move(definition));
    setAreaPair(&section.getAreaPair());
}

KTString RDMapObject::getDefaultToolTip() const { return KTString::fromStringTable(codes::mapToolTip); }

KTRecordLayout RDMapObject::layout()
{
    static constexpr KTRecordField fields[] = {
        baseRecord<RDMapObject, RDAnalysisObject>("analysis"), stored<&RDMapObject::m_mapSize>("mapSize")};
    return objectLayout(RecordType::mapObject, 4, fields, RecordType::endOfMapObject);
}

KTCode RDMapObject::storeComponents(KTRecordArchive& archive) const
{
    TRY(RDAnalysisObject::storeComponents(archive));
    return getDefinition() ? getDefinition()->store(archive) : success;
}

KTCode RDMapObject::loadComponents(KTRecordArchive& archive)
{
    TRY(RDAnalysisObject::loadComponents(archive));
    // The definition's constructor needs a report, so the object must belong to one before it is
    // loaded.
    if (!getReport())
        return KTRStoreError(codes::notSupported);
    auto definition = std::make_shared<RDMapDefinition>(*getReport());
    const KTCode code = definition->load(archive);
    // The definition is attached only after it has loaded completely, so a failure leaves no
    // half-filled one behind.
    if (code.succeeded())
        setDefinition(std::move(definition));
    return code == codes::recordNotFound ? success : code;
}

void RDMapObject::dumpComponents(KTString& out) const
{
    RDAnalysisObject::dumpComponents(out);
    if (getDefinition())
        out += getDefinition()->dump();
}
