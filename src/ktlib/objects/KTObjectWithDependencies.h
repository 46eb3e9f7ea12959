#pragma once

#include "ktlib/objects/KTObject.h"

#include <list>

// Tells other objects when it changes. The library itself gives meaning to one code only.
class KTObjectWithDependencies : public KTObject {
public:
    static const KTRuntimeClass runtimeClass;
    // "The sender is going away." A class whose dependents ask for the sender's class sends this from its own
    // destructor, where the object is still whole.
    static constexpr std::uint16_t goingAway = 2;

    KTObjectWithDependencies() = default;
    KTObjectWithDependencies(const KTObjectWithDependencies&); // dependents belong to the original alone
    KTObjectWithDependencies& operator=(const KTObjectWithDependencies&);
    ~KTObjectWithDependencies() override; // tells `goingAway` to those that have not been told

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }

    // Registrations are counted: a dependent is told once for each change, until it was removed as often as added.
    void addDependent(KTObject&);
    void removeDependent(KTObject&); // nothing happens when it isn't registered
    bool hasDependents() const { return !m_dependents.empty(); }

    // Calls dependeeChanged of every dependent, in the order of their registration. Meanwhile dependents may come,
    // leave, and destroy themselves, others or the sender. Who comes meanwhile isn't called.
    void changed(std::uint16_t code, void* data = nullptr);

private:
    friend class KTSenders;

    struct Dependent {
        KTObject* object;
        std::uint64_t number; // rises with each registration
        std::uint32_t count = 1;
        bool knowsOfEnd = false;
    };
    using Place = std::list<Dependent>::iterator;
    class Walk;

    void drop(Place); // from the list only, not from the dependent's own

    std::list<Dependent> m_dependents;
    std::uint64_t m_registrations = 0;
    Walk* m_walk = nullptr; // the innermost `changed` that is running
};
