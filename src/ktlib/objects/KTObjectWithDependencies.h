#pragma once

#include "ktlib/objects/KTObject.h"

// An object that notifies other objects, its dependents, when it changes.
class KTObjectWithDependencies : public KTObject {
public:
    KTObjectWithDependencies() = default;
    KTObjectWithDependencies(const KTObjectWithDependencies&); // dependents belong to the original alone
    KTObjectWithDependencies& operator=(const KTObjectWithDependencies&);
    ~KTObjectWithDependencies() override; // sends goingAway to dependents that have not had it yet

    // Registrations are counted. A dependent is notified once per change, until it was removed as often as added.
    void addDependent(KTObject&);
    void removeDependent(KTObject&); // nothing happens when it isn't registered
    std::size_t getDependentCount() const { return m_count; }

    // Calls dependeeChanged of every dependent, in the order of registration. During the call dependents may register,
    // unregister, and destroy themselves, others or the sender. New dependents are not called.
    void changed(const KTChange&);

private:
    friend class KTSenders;

    struct Dependent;
    class Walk;

    void drop(Dependent&); // from the list only, not from the dependent's own

    Dependent* m_first = nullptr; // in the order of registration
    Dependent* m_last = nullptr;
    std::size_t m_count = 0;
    std::uint64_t m_registrations = 0;
    Walk* m_walk = nullptr; // the innermost `changed` that is running
};
