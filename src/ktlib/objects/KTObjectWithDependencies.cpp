#include "ktlib/objects/KTObjectWithDependencies.h"

// The sender points to the walks on the stack. They take themselves out again, which the compiler can't see.
#ifndef __clang__
#pragma GCC diagnostic ignored "-Wdangling-pointer"
#endif

// The places of a dependent in its senders' lists.
struct KTSenders::Registrations {
    struct Registration {
        KTObjectWithDependencies* sender;
        KTObjectWithDependencies::Place place;
    };
    // Most objects have one sender, or a few, but the main report's data has one for each subreport that was read.
    static constexpr std::size_t longestWithoutIndex = 32;
    std::size_t count = 0;
    Registration first;
    std::vector<Registration> others;
    using Index = std::unordered_map<const KTObjectWithDependencies*, std::size_t>;
    std::unique_ptr<Index> index; // of a long list

    Registration& at(std::size_t place) { return place == 0 ? first : others[place - 1]; }
    Registration* find(const KTObjectWithDependencies* sender)
    {
        if (index) {
            auto found = index->find(sender);
            return found == index->end() ? nullptr : &at(found->second);
        }
        if (count > 0 && first.sender == sender)
            return &first;
        auto found = std::ranges::find(others, sender, &Registration::sender);
        return found == others.end() ? nullptr : &*found;
    }
    void add(Registration added) // changes nothing when it throws
    {
        if (count > 0 && others.size() == others.capacity())
            others.reserve(2 * others.size() + 1);
        if (!index && count == longestWithoutIndex) {
            auto filled = std::make_unique<Index>();
            for (std::size_t place = 0; place < count; ++place)
                filled->emplace(at(place).sender, place);
            index = std::move(filled);
        }
        if (index)
            index->emplace(added.sender, count);
        if (count++ == 0)
            first = added;
        else
            others.push_back(added);
    }
    void remove(Registration& removed)
    {
        const auto place = static_cast<std::size_t>(&removed == &first ? 0 : &removed - others.data() + 1);
        if (index)
            index->erase(removed.sender);
        Registration& last = at(--count);
        if (&removed != &last) {
            removed = last;
            if (index)
                index->find(removed.sender)->second = place;
        }
        if (count > 0)
            others.pop_back();
    }
};

void KTSenders::LeaveAll::operator()(Registrations* registrations) const
{
    for (std::size_t place = 0; place < registrations->count; ++place)
        registrations->at(place).sender->drop(registrations->at(place).place);
    delete registrations;
}

// One run of `changed`. The sender knows it, so that it can continue past dependents that are dropped meanwhile.
class KTObjectWithDependencies::Walk {
public:
    explicit Walk(KTObjectWithDependencies& sender)
        : m_sender(&sender)
        , m_outer(std::exchange(sender.m_walk, this))
        , m_next(sender.m_dependents.begin())
        , m_end(sender.m_registrations)
    {
    }
    ~Walk()
    {
        if (m_sender)
            m_sender->m_walk = m_outer;
    }

    // The next dependent that was there when the walk began, or null.
    Dependent* next()
    {
        if (!m_sender || m_next == m_sender->m_dependents.end() || m_next->number >= m_end)
            return nullptr;
        return &*m_next++;
    }

    Walk* outer() const { return m_outer; }
    void dependentLeaves(Place place)
    {
        if (m_next == place)
            ++m_next;
    }
    void senderDies() { m_sender = nullptr; }

private:
    KTObjectWithDependencies* m_sender;
    Walk* m_outer;
    Place m_next;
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
        Walk walk(*this);
        while (Dependent* dependent = walk.next()) {
            if (!dependent->knowsOfEnd)
                dependent->object->dependeeChanged(*this, KTChange::goingAway);
        }
    }
    for (Walk* walk = m_walk; walk; walk = walk->outer())
        walk->senderDies();
    for (const Dependent& dependent : m_dependents) {
        KTSenders::Registrations& theirs = *dependent.object->m_senders.m_registrations;
        theirs.remove(*theirs.find(this));
    }
}

void KTObjectWithDependencies::addDependent(KTObject& object)
{
    auto& registrations = object.m_senders.m_registrations;
    if (!registrations)
        registrations.reset(new KTSenders::Registrations);
    if (auto* found = registrations->find(this)) {
        ++found->place->count;
        return;
    }
    // Moved over at the end, so that both lists know of each other or neither does.
    std::list<Dependent> added {{.object = &object, .number = m_registrations++}};
    registrations->add({this, added.begin()});
    m_dependents.splice(m_dependents.end(), added);
}

void KTObjectWithDependencies::removeDependent(KTObject& object)
{
    auto& registrations = object.m_senders.m_registrations;
    if (!registrations)
        return;
    auto* found = registrations->find(this);
    if (!found || --found->place->count > 0)
        return;
    drop(found->place);
    registrations->remove(*found);
}

void KTObjectWithDependencies::drop(Place place)
{
    for (Walk* walk = m_walk; walk; walk = walk->outer())
        walk->dependentLeaves(place);
    m_dependents.erase(place);
}

void KTObjectWithDependencies::changed(const KTChange& change)
{
    Walk walk(*this);
    while (Dependent* dependent = walk.next()) {
        dependent->knowsOfEnd |= change.code == KTChange::goingAway;
        dependent->object->dependeeChanged(*this, change);
    }
}
