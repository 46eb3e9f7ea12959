/*
 * Gives virtual functions of the base classes defaults that do nothing or report success, and
 * reads class names from run-time type information.
 */
#include "ktlib/objects/KTObject.h"

#include "ktlib/objects/KTStatusSink.h"

#include <cxxabi.h>

void KTObject::dependeeChanged(KTObject&, const KTChange&) { }

KTCode KTObject::serialize(KTArchive&) { return success; }

KTCode KTObject::store(KTRecordArchive&) { return success; }

void KTStatusSink::showPercentage(std::uint32_t, std::uint32_t, std::uint32_t, KTCode) { }

KTString nameOfClass(const KTObject& object)
{
    // __cxa_demangle allocates its result with malloc, so it is released with std::free.
    const std::unique_ptr<char, decltype(&std::free)> name(
        abi::__cxa_demangle(typeid(object).name(), nullptr, nullptr, nullptr), &std::free);
    return KTString::fromUtf8(name.get());
}
