/*
 * Makes the shared state of a chart or map, either for a new key or from stored records. The
 * report object's type chooses the subclass for a new instance, the type of the next record for a
 * stored one. A stored instance starts with an empty key, and loadKey fills it in.
 */
#include "print/analysis/DSObjectInstance.h"
#include "charts/object/RDChartObject.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "print/analysis/DSAnalysisRecordType.h"
#include "print/analysis/DSChartInstance.h"
#include "print/analysis/DSMapInstance.h"
#include "reportdef/map/RDMapObject.h"

// The definition is read through m_key because key has been moved from. That relies on m_key being
// declared first.
DSObjectInstance::DSObjectInstance(DSObjectInstanceKey key)
    : m_key(std::move(key))
    , m_definition(m_key.reportObject ? m_key.reportObject->getDefinition() : nullptr)
{
}

DSObjectInstance::~DSObjectInstance() = default;

KTResult<std::shared_ptr<DSObjectInstance>> DSObjectInstance::create(DSObjectInstanceKey key)
{
    std::shared_ptr<DSObjectInstance> instance;
    if (isA<RDChartObject>(*key.reportObject))
        instance = std::make_shared<DSChartInstance>(std::move(key));
    else if (isA<RDMapObject>(*key.reportObject))
        instance = std::make_shared<DSMapInstance>(std::move(key));
    else
        return KTRStoreError(codes::notSupported);
    return instance;
}

KTResult<std::shared_ptr<DSObjectInstance>> DSObjectInstance::loadInstance(KTRecordArchive& archive)
{
    std::shared_ptr<DSObjectInstance> instance;
    if (archive.isTSLVRecordOfType(DSAnalysisRecordType::chartInstance))
        instance = std::make_shared<DSChartInstance>();
    else if (archive.isTSLVRecordOfType(DSAnalysisRecordType::mapInstance))
        instance = std::make_shared<DSMapInstance>();
    else
        return KTRStoreError(codes::notSupported);
    TRY(instance->load(archive));
    return instance;
}

KTCode DSObjectInstance::loadKey(KTRecordArchive& archive)
{
    m_key = TRY(DSObjectInstanceKey::loadNew(archive));
    // No null check is needed, since loadNew fails for an object without a definition.
    m_definition = m_key.reportObject->getDefinition();
    storable = true;
    return success;
}

bool DSObjectInstance::keepsOwnStyle() const
{
    // Group level 0 means the whole report and gives false; level 2, or no value grid, gives true.
    const RDValueGridDefinitionBase* values = m_definition ? m_definition->getValueGridDefinition() : nullptr;
    return !values || values->getGroupLevel() > 0;
}

void DSObjectInstance::dependeeChanged(KTObject& sender, const KTChange& change)
{
    // The virtual setter is used so that an override sees the loss too.
    if (change.code == KTChange::goingAway && m_grid.is(sender))
        setValueGrid(nullptr);
}
