#include "ktlib/objects/KTObject.h"

const KTRuntimeClass KTObject::runtimeClass {"KTObject", sizeof(KTObject), KTRuntimeClass::notArchived, nullptr, nullptr};

void KTObject::dependeeChanged(KTObject&, std::uint16_t, void*) { }

KTCode KTObject::serialize(KTArchive&) { return success; }

KTCode KTObject::store(KTRecordArchive&) const { return success; }
