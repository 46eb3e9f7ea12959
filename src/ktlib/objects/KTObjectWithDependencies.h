#pragma once

#include "ktlib/objects/KTObject.h"

#include <vector>

// Tells other objects when it changes. The library itself gives meaning to one code only.
class KTObjectWithDependencies : public KTObject {
public:
    static const KTRuntimeClass runtimeClass;
    static constexpr std::uint16_t goingAway = 2;

    KTObjectWithDependencies() = default;
    KTObjectWithDependencies(const KTObjectWithDependencies&); // dependents belong to the original alone
    KTObjectWithDependencies& operator=(const KTObjectWithDependencies&);
    ~KTObjectWithDependencies() override; // sends `goingAway` unless somebody did

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }

    // Registrations are counted: a dependent is told once for each change, until it was removed as often as added.
    void addDependent(KTObject&);
    void removeDependent(KTObject&);

    // Calls dependeeChanged of every dependent, in the order of their registration. Meanwhile dependents may
    // come, leave, and destroy themselves or others.
    void changed(std::uint16_t code, void* data = nullptr);

private:
    struct Dependent {
        KTObject* object;
        std::uint32_t count;
    };
    std::vector<Dependent> m_dependents;
    std::uint16_t m_walks = 0;
    bool m_saidGoodbye = false;
};
