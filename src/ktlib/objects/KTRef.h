#pragma once

#include "platform/com/Unknown.h"

// Holds one use of a shared object that counts its own uses with addRef() and release().
template <typename T>
using KTRef = plat::Ref<T>;

// The base of a class that counts like this. An object is destroyed with its last use:
//
//   class DSReportState final : public KTCounted<DSReportState> { … };
//
// A class with an interface that declares the two functions names it too: KTCounted<RDReportAlert, FLAlert>.
template <typename Object, typename... Interface>
class KTCounted : public Interface... {
public:
    void addRef() { ++m_references; }
    void release()
    {
        if (--m_references == 0)
            delete static_cast<Object*>(this);
    }

protected:
    ~KTCounted() = default;

private:
    std::uint32_t m_references = 0;
};
