/*
 * Notifies dependents through a linked list whose links belong to the dependents, so that either
 * side can be destroyed first. addDependent creates a registration in the dependent and appends it
 * to the sender's list. A dying dependent takes its registrations out of the lists of its senders,
 * and a dying sender removes them from its dependents. Each run of `changed` is a Walk on the
 * stack that the sender can reach through m_walk, so drop can move the walk on before a
 * registration is freed.
 */
#include "ktlib/objects/KTObjectWithDependencies.h"

// The sender points to the walks on the stack. They take themselves out again, which the compiler can't see.
#ifndef __clang__
#pragma GCC diagnostic ignored "-Wdangling-pointer"
#endif

// One registration. The dependent owns it, and it is a link in the sender's list.
struct KTObjectWithDependencies::Dependent {
    KTObjectWithDependencies* sender = nullptr; // null while it is free
    KTObject* object = nullptr;
    Dependent* previous = nullptr;
    Dependent* next = nullptr;
    // The sender's list ascends by this number, so a walk can stop at the first one given out
    // after it began.
    std::uint64_t number = 0; // rises with each registration
    std::size_t place = 0; // among the others of the object
    std::uint32_t count = 1;
    // Set when `changed` has sent goingAway, so that the sender's destructor doesn't send it
    // again.
    bool knowsOfEnd = false;
};

struct KTSenders::Registrations {
    using Registration = KTObjectWithDependencies::Dependent;
    // Most objects have one sender, or a few, but the main report's data has one for each subreport that was read.
    static constexpr std::size_t longestWithoutIndex = 32;
    Registration first;
    // Allocated singly, because the sender's list and the index point to registrations, whose
    // addresses must survive growth of the vector.
    std::vector<std::unique_ptr<Registration>> others;
    using Index = std::unordered_map<const KTObjectWithDependencies*, Registration*>;
    std::unique_ptr<Index> index; // of a long list

    Registration* find(const KTObjectWithDependencies* sender)
    {
        if (index) {
            auto found = index->find(sender);
            return found == index->end() ? nullptr : found->second;
        }
        if (first.sender == sender)
            return &first;
        auto found = std::ranges::find(others, sender, [](const auto& other) { return other->sender; });
        return found == others.end() ? nullptr : found->get();
    }
    Registration& add(KTObjectWithDependencies& sender) // changes nothing when it throws
    {
        std::unique_ptr<Registration> other;
        if (first.sender) {
            other = std::make_unique<Registration>();
            // Reserving now means that push_back can't throw below, after the index has been
            // changed.
            if (others.size() == others.capacity())
                others.reserve(2 * others.size() + 1);
            // `first` and 32 others make 33 registrations, so the 34th sender brings the index. It
            // is then kept even if the list shrinks.
            if (!index && others.size() == longestWithoutIndex) {
                auto filled = std::make_unique<Index>();
                filled->emplace(first.sender, &first);
                for (const auto& known : others)
                    filled->emplace(known->sender, known.get());
                index = std::move(filled);
            }
        }
        Registration& added = other ? *other : first;
        if (index)
            index->emplace(&sender, &added);
        added.sender = &sender;
        added.place = others.size();
        if (other)
            others.push_back(std::move(other));
        return added;
    }
    void remove(Registration& removed)
    {
        if (index)
            index->erase(removed.sender);
        if (&removed == &first) {
            first = {};
            return;
        }
        // The last one fills the gap, which avoids a search and a shift. The order here doesn't
        // matter, as notifications follow the sender's list.
        const std::size_t place = removed.place;
        std::swap(others[place], others.back());
        others[place]->place = place;
        others.pop_back();
    }
};

// Runs when the dependent is destroyed. drop changes only the sender's side, so `others` stays as
// it is during the loop. `first` may be free, but the others have a sender as long as they exist.
void KTSenders::LeaveAll::operator()(Registrations* registrations) const
{
    if (registrations->first.sender)
        registrations->first.sender->drop(registrations->first);
    for (const auto& other : registrations->others)
        other->sender->drop(*other);
    delete registrations;
}

// One run of `changed`. The sender knows it, so that it can continue past dependents that are dropped meanwhile.
class KTObjectWithDependencies::Walk {
public:
    explicit Walk(KTObjectWithDependencies& sender)
        : m_sender(&sender)
        , m_outer(std::exchange(sender.m_walk, this))
        , m_next(sender.m_first)
        , m_end(sender.m_registrations)
    {
    }
    ~Walk()
    {
        // Walks on one sender end in reverse order of their start, so the outer one becomes the
        // innermost again. A sender that died must not be written to.
        if (m_sender)
            m_sender->m_walk = m_outer;
    }

    // The next dependent that was there when the walk began, or null.
    Dependent* next()
    {
        // With registrations 0, 1 and 2, m_end is 3. One that is added during the walk gets number
        // 3 and isn't reached.
        if (!m_sender || !m_next || m_next->number >= m_end)
            return nullptr;
        // Moves on before the dependent is called, because the call may free this registration.
        return std::exchange(m_next, m_next->next);
    }

    Walk* outer() const { return m_outer; }
    void dependentLeaves(const Dependent& dependent)
    {
        if (m_next == &dependent)
            m_next = dependent.next;
    }
    void senderDies() { m_sender = nullptr; }

private:
    KTObjectWithDependencies* m_sender;
    Walk* m_outer;
    Dependent* m_next;
    std::uint64_t m_end;
};

KTObjectWithDependencies::KTObjectWithDependencies(const KTObjectWithDependencies& other)
    : KTObject(other)
{
}

KTObjectWithDependencies& KTObjectWithDependencies::operator=(const KTObjectWithDependencies& other)
{
    KTObject::operator=(other);
    return *this;
}

KTObjectWithDependencies::~KTObjectWithDependencies()
{
    {
        // The block ends this walk before the loop below, which is meant for runs of `changed`
        // that are still on the stack because a dependent destroyed the sender.
        Walk walk(*this);
        while (Dependent* dependent = walk.next()) {
            if (!dependent->knowsOfEnd)
                dependent->object->dependeeChanged(*this, KTChange::goingAway);
        }
    }
    for (Walk* walk = m_walk; walk; walk = walk->outer())
        walk->senderDies();
    // Also catches dependents that registered during the last walk. m_first moves on first,
    // because remove frees or clears the registration.
    while (m_first) {
        Dependent& dependent = *std::exchange(m_first, m_first->next);
        dependent.object->m_senders.m_registrations->remove(dependent);
    }
}

void KTObjectWithDependencies::addDependent(KTObject& object)
{
    auto& registrations = object.m_senders.m_registrations;
    if (!registrations)
        registrations.reset(new KTSenders::Registrations);
    if (Dependent* found = registrations->find(this)) {
        ++found->count;
        return;
    }
    // The last step that can throw. A failure leaves the sender's list and count as they were.
    Dependent& added = registrations->add(*this);
    added.object = &object;
    added.number = m_registrations++;
    added.previous = std::exchange(m_last, &added);
    (added.previous ? added.previous->next : m_first) = &added;
    ++m_count;
}

void KTObjectWithDependencies::removeDependent(KTObject& object)
{
    auto& registrations = object.m_senders.m_registrations;
    if (!registrations)
        return;
    Dependent* found = registrations->find(this);
    // After two calls of addDependent, the first removal lowers the count to 1 and the dependent
    // stays registered.
    if (!found || --found->count > 0)
        return;
    // drop reads the links of the registration, so it must come before remove, which frees or
    // clears them.
    drop(*found);
    registrations->remove(*found);
}

void KTObjectWithDependencies::drop(Dependent& dependent)
{
    for (Walk* walk = m_walk; walk; walk = walk->outer())
        walk->dependentLeaves(dependent);
    (dependent.previous ? dependent.previous->next : m_first) = dependent.next;
    (dependent.next ? dependent.next->previous : m_last) = dependent.previous;
    --m_count;
}

void KTObjectWithDependencies::changed(const KTChange& change)
{
    Walk walk(*this);
    while (Dependent* dependent = walk.next()) {
        // Set before the call, during which the dependent may unregister and free the
        // registration.
        dependent->knowsOfEnd |= change.code == KTChange::goingAway;
        dependent->object->dependeeChanged(*this, change);
    }
}
