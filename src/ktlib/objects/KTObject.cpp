#include "ktlib/objects/KTObject.h"

#include "ktlib/objects/KTAssociationItem.h"
#include "ktlib/objects/KTSortableObject.h"
#include "ktlib/objects/KTStatusSink.h"

const KTRuntimeClass KTObject::runtimeClass {
    "KTObject", sizeof(KTObject), KTRuntimeClass::notArchived, nullptr, nullptr};

const KTRuntimeClass KTSortableObject::runtimeClass {
    "KTSortableObject", sizeof(KTSortableObject), KTRuntimeClass::notArchived, &KTObject::runtimeClass, nullptr};

const KTRuntimeClass KTAssociationItem::runtimeClass {
    "KTAssociationItem", sizeof(KTAssociationItem), KTRuntimeClass::notArchived, &KTObject::runtimeClass, nullptr};

const KTRuntimeClass KTStatusSink::runtimeClass {
    "KTStatusSink", sizeof(KTStatusSink), KTRuntimeClass::notArchived, &KTObject::runtimeClass, nullptr};

void KTObject::dependeeChanged(KTObject&, const KTChange&) { }

KTCode KTObject::serialize(KTArchive&) { return success; }

KTCode KTObject::store(KTRecordArchive&) { return success; }

void KTStatusSink::showPercentage(std::uint32_t, std::uint32_t, std::uint32_t, KTCode) { }
