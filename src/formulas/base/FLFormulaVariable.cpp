/*
 * Keeps the variables that formulas declare, the values they take during a run, and the records
 * that store both. A manager owns its variables in the order they were added and finds them by
 * name key; a value set maps variables to values and registers as a dependent of each, so that it
 * hears when one is destroyed. Uses of a shared variable are passed outwards to the main report's
 * manager or value set. Sets made by create() share value objects with their source until
 * getWritableValue() separates them, and refreshFrom() copies such a snapshot back. In records, a
 * value names its variable by its position among the non-local ones, so writer and reader need the
 * same variables in the same order.
 */
#include "formulas/base/FLFormulaVariable.h"

#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLFunctionNames.h"
#include "formulas/base/FLTypes.h"
#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

// --- Declarations

FLFormulaVariable::FLFormulaVariable(
    FLFormulaVariableManager& manager, KTString name, FLType type, FLScope scope, const FLFormula* owner)
    : m_manager(manager)
    , m_name(std::move(name))
    , m_type(type)
    , m_scope(scope)
    , m_owner(scope == FLScope::local ? owner : nullptr)
{
}

// Value sets answer this notice in dependeeChanged() by dropping their entries, which hold plain
// pointers to the variable.
FLFormulaVariable::~FLFormulaVariable() { changed(KTChange::goingAway); }

// The variable stays at its place in the manager's list, so indexes don't change; only the name
// index is updated.
void FLFormulaVariable::setName(KTString name)
{
    // This must come before the assignment, because forgetName() computes the key from the name
    // that the variable has at that moment.
    m_manager.forgetName(*this);
    m_name = std::move(name);
    m_manager.m_byName.emplace(makeNameKey(m_name), this);
}

static void adjust(std::uint32_t& count, bool more)
{
    // A decrement at 0 is ignored. The count is unsigned and would wrap to its largest value, so
    // that the variable would look used for good.
    if (more)
        ++count;
    else if (count > 0)
        --count;
}

void FLFormulaVariable::adjustBeforeReadingUseCount(bool more) { adjust(m_beforeReadingUses, more); }

void FLFormulaVariable::adjustReadingUseCount(bool more) { adjust(m_readingUses, more); }

void FLFormulaVariable::adjustPrintTimeUseCount(bool more) { adjust(m_printingUses, more); }

// This may destroy the variable, so the caller must not touch it afterwards unless it knows of
// another use or hold.
void FLFormulaVariable::releaseUse()
{
    adjust(m_uses, false);
    leaveWhenUnused();
}

void FLFormulaVariable::releaseHold()
{
    adjust(m_holds, false);
    leaveWhenUnused();
}

// Uses and holds are counted apart, and either keeps the variable alive. When both are 0, the
// manager deletes this object, so no member may be accessed after the call.
void FLFormulaVariable::leaveWhenUnused()
{
    if (m_uses == 0 && m_holds == 0)
        m_manager.removeVariable(*this);
}

// The owner isn't among the fields. That is enough because storeVariables() leaves out local
// variables, the only ones that have an owner.
KTRecordLayout FLFormulaVariable::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&FLFormulaVariable::m_name>("name"),
        stored<&FLFormulaVariable::m_type>("type"),
        stored<&FLFormulaVariable::m_scope>("scope"),
    };
    return {.type = RecordType::formulaVariable,
        .level = 1,
        .fields = fields,
        .stopType = RecordType::endOfFormulaVariables};
}

// --- The variables of a report

FLFormulaVariableManager::FLFormulaVariableManager(FLFormulaInterface& interface)
    : m_interface(interface)
{
}

FLFormulaVariableManager::~FLFormulaVariableManager() = default;

static bool isLocal(const FLFormulaVariable& variable) { return variable.getScope() == FLScope::local; }

// Shared variables belong to the main report.
FLFormulaVariableManager& FLFormulaVariableManager::getManagerOf(FLScope scope) const
{
    // The cast lets const lookups and addVariable() share this search.
    auto* manager = const_cast<FLFormulaVariableManager*>(this);
    while (scope == FLScope::shared) {
        FLFormulaVariableManager* outer = manager->m_interface.getSharedVariableManager();
        // The search ends at a manager that has no outer one or that names itself; without the
        // second test, the latter would loop forever.
        if (!outer || outer == manager)
            break;
        manager = outer;
    }
    return *manager;
}

// Several variables can have the same key, such as locals of different formulas, so the condition
// chooses among all entries of the key. Returns nullptr if none meets it.
template <typename Condition>
FLFormulaVariable* FLFormulaVariableManager::findByName(std::u16string_view name, Condition condition) const
{
    auto [first, last] = m_byName.equal_range(makeNameKey(name));
    auto found = std::find_if(first, last, [&](const auto& entry) { return condition(*entry.second); });
    return found == last ? nullptr : found->second;
}

// The owner counts only for local variables. For other scopes the constructor drops it, so
// comparing it would miss them.
FLFormulaVariable* FLFormulaVariableManager::findVariable(
    std::u16string_view name, FLScope scope, const FLFormula* owner) const
{
    return getManagerOf(scope).findByName(name, [=](const FLFormulaVariable& variable) {
        return variable.getScope() == scope && (scope != FLScope::local || variable.getOwner() == owner);
    });
}

FLFormulaVariable& FLFormulaVariableManager::add(std::unique_ptr<FLFormulaVariable> variable)
{
    // The index is filled first because `variable` is empty once moved. Its plain pointer stays
    // valid when the list grows, since only the unique_ptrs move, not the variables.
    m_byName.emplace(makeNameKey(variable->getName()), variable.get());
    return *m_variables.emplace_back(std::move(variable));
}

void FLFormulaVariableManager::forgetName(const FLFormulaVariable& variable)
{
    auto [first, last] = m_byName.equal_range(makeNameKey(variable.getName()));
    // The entry is matched by address, not by name, so that another variable with the same key
    // keeps its entry.
    auto found = std::find_if(first, last, [&](const auto& entry) { return entry.second == &variable; });
    if (found != last)
        m_byName.erase(found);
}

// Doesn't look for an existing variable of that name. The new one gets the manager that really
// owns it as its own, so that a later rename or removal reaches the right list and index.
FLFormulaVariable* FLFormulaVariableManager::addVariable(
    KTString name, FLType type, FLScope scope, const FLFormula* owner)
{
    FLFormulaVariableManager& manager = getManagerOf(scope);
    return &manager.add(std::make_unique<FLFormulaVariable>(manager, std::move(name), type, scope, owner));
}

void FLFormulaVariableManager::removeVariable(FLFormulaVariable& variable)
{
    auto found = std::ranges::find(m_variables, &variable, &std::unique_ptr<FLFormulaVariable>::get);
    if (found == m_variables.end())
        return;
    forgetName(variable);
    // Variables may be looked up during its destruction.
    const std::unique_ptr<FLFormulaVariable> removed = std::move(*found);
    // The move left a null pointer in this slot, and the loops over the list dereference each
    // element. The slot must therefore be gone before `removed` destroys the variable at the end
    // of the function.
    m_variables.erase(found);
}

bool FLFormulaVariableManager::hasSharedVariableNamed(std::u16string_view name) const
{
    return findByName(name, [](const FLFormulaVariable& variable) { return variable.getScope() == FLScope::shared; });
}

bool FLFormulaVariableManager::isGlobalOrSharedName(std::u16string_view name) const
{
    if (const FLFormulaVariableManager* main = m_interface.getSharedVariableManager())
        return main->hasSharedVariableNamed(name);
    return findByName(name, [](const FLFormulaVariable& variable) { return !isLocal(variable); });
}

// With the list local A, global B, shared C, the index of C is 1 if only non-local variables count
// and 2 otherwise, while A has noIndex in the first case. getNthVariable() is the inverse and must
// count in the same way.
std::uint16_t FLFormulaVariableManager::getVariableIndex(const FLFormulaVariable& wanted, bool nonLocalOnly) const
{
    std::uint16_t index = 0;
    for (const auto& variable : m_variables) {
        if (variable.get() == &wanted)
            return nonLocalOnly && isLocal(wanted) ? noIndex : index;
        if (!nonLocalOnly || !isLocal(*variable))
            ++index;
    }
    return noIndex;
}

std::uint16_t FLFormulaVariableManager::getVariableCount(bool nonLocalOnly) const
{
    auto counts = [=](const auto& variable) { return !nonLocalOnly || !isLocal(*variable); };
    return static_cast<std::uint16_t>(std::ranges::count_if(m_variables, counts));
}

FLFormulaVariable* FLFormulaVariableManager::getNthVariable(std::uint16_t index, bool nonLocalOnly) const
{
    for (const auto& variable : m_variables) {
        if (nonLocalOnly && isLocal(*variable))
            continue;
        // The index counts down over the variables that qualify: for 1, the first one lowers it to
        // 0 and the second is returned. An index past the end gives nullptr, which loadValue()
        // relies on.
        if (index-- == 0)
            return variable.get();
    }
    return nullptr;
}

static KTCode storeEmptyRecord(KTRecordArchive& archive, KTRecordType type, std::uint16_t version)
{
    TRY(archive.startRecord(type, version, 0));
    return archive.endRecord();
}

// Bytes that the end record may contain are skipped, not rejected.
static KTCode loadRecordEnd(KTRecordArchive& archive, KTRecordType type, std::uint16_t version)
{
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(type, version, RecordType::endOfDocument, length));
    return archive.skipRestOfRecord();
}

KTCode FLFormulaVariableManager::storeVariables(KTRecordArchive& archive) const
{
    TRY(archive.startRecord(RecordType::formulaVariables, 0x0700, 1));
    // The count uses the same test as the loop below. They must agree, because loadVariables()
    // reads exactly this number of records.
    TRY(archive.store(getVariableCount(true)));
    TRY(archive.endRecord());
    for (const auto& variable : m_variables) {
        if (!isLocal(*variable))
            TRY(storeRecord(archive, *variable));
    }
    return storeEmptyRecord(archive, RecordType::endOfFormulaVariables, 0x0700);
}

// Adds to the variables that are already there. After a failure, those loaded so far remain.
KTCode FLFormulaVariableManager::loadVariables(KTRecordArchive& archive)
{
    std::uint16_t version = 0x0700;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(RecordType::formulaVariables, version, RecordType::endOfDocument, length));
    std::uint16_t count = 0;
    TRY(archive.loadCountOfRecords(count));
    TRY(archive.skipRestOfRecord());
    for (; count > 0; --count) {
        // Type and scope are placeholders that loadRecord() replaces by the stored fields.
        auto variable = std::make_unique<FLFormulaVariable>(*this, KTString(), FLType::none, FLScope::global, nullptr);
        TRY(loadRecord(archive, *variable));
        const bool hasType =
            isScalarType(variable->getType()) || isRangeType(variable->getType()) || isArrayType(variable->getType());
        // A local scope is rejected, too: records name no owner, so findVariable() could never
        // match such a variable to its formula.
        if (!hasType || (variable->getScope() != FLScope::global && variable->getScope() != FLScope::shared))
            return KTRStoreError(codes::invalidTaggedRecord);
        // The variable goes into this manager whatever its scope, unlike in addVariable(), which
        // would pass a shared one outwards.
        add(std::move(variable));
    }
    return loadRecordEnd(archive, RecordType::endOfFormulaVariables, 0x0700);
}

// --- Values

std::atomic<std::uint64_t> FLFormulaVariableValueSet::changeCount;

FLFormulaVariableValueSet::FLFormulaVariableValueSet(Kind kind)
    : m_kind(kind)
{
}

// Removing the values also takes the set off the dependents of its variables, which would
// otherwise notify a destroyed object.
FLFormulaVariableValueSet::~FLFormulaVariableValueSet() { removeAllValues(); }

// The whole set is emptied when any of its variables goes away, not just the entry of that
// variable.
void FLFormulaVariableValueSet::dependeeChanged(KTObject&, const KTChange& change)
{
    if (change.code == KTChange::goingAway)
        removeAllValues();
}

// Shared variables are kept by the run of the main report.
const FLFormulaVariableValueSet& FLFormulaVariableValueSet::getSetOf(const FLFormulaVariable& variable) const
{
    const FLFormulaVariableValueSet* set = this;
    // For variables that aren't shared, the loop doesn't run and the set itself is the answer.
    while (variable.getScope() == FLScope::shared && set->m_owner) {
        const FLFormulaVariableValueSet* outer = set->m_owner->getEvaluationOwner();
        if (!outer || outer == set)
            break;
        set = outer;
    }
    return *set;
}

const FLFormulaVariableValueSet::Entry* FLFormulaVariableValueSet::findEntry(const FLFormulaVariable& variable) const
{
    // The place is only a hint, kept in the variable and common to all sets. A variable may be at
    // 3 in one set and at 0 in another, and erasing shifts entries, so the pointer is checked
    // before the hint is used. If it fails, a linear search corrects it.
    if (variable.m_place < m_entries.size() && m_entries[variable.m_place].variable == &variable)
        return &m_entries[variable.m_place];
    auto found = std::ranges::find(m_entries, &variable, &Entry::variable);
    if (found == m_entries.end())
        return nullptr;
    variable.m_place = static_cast<std::uint32_t>(found - m_entries.begin());
    return &*found;
}

// Returns nullptr for a variable without a value. Unlike getWritableValue(), this adds no entry.
const FLFormulaValue* FLFormulaVariableValueSet::findValue(const FLFormulaVariable& variable) const
{
    const Entry* entry = getSetOf(variable).findEntry(variable);
    return entry ? entry->value.get() : nullptr;
}

// Doesn't check for an existing entry; a second one for the same variable would be hidden behind
// the first.
void FLFormulaVariableValueSet::add(FLFormulaVariable& variable, std::shared_ptr<FLFormulaValue> value)
{
    variable.addDependent(*this);
    m_entries.push_back({&variable, std::move(value)});
    // The counter is common to all sets. It grows when an entry is added or its value object is
    // replaced, and with each removal pass, but not when a value is changed in place.
    ++changeCount;
}

// A missing value is created with the default of its type. The reference outlives growth of the
// entry list, because each value has its own allocation.
FLFormulaValue& FLFormulaVariableValueSet::getWritableValue(FLFormulaVariable& variable)
{
    auto& set = const_cast<FLFormulaVariableValueSet&>(getSetOf(variable));
    auto* entry = const_cast<Entry*>(set.findEntry(variable));
    if (!entry) {
        set.add(variable, std::make_shared<FLFormulaValue>(defaultValueOf(variable.getType())));
        return *set.m_entries.back().value;
    }
    // Another holder, such as a snapshot from create(), has the same object. Writing to a deep
    // copy leaves the snapshot as it was.
    if (entry->value.use_count() > 1) {
        entry->value = std::make_shared<FLFormulaValue>(*entry->value);
        ++changeCount;
    }
    return *entry->value;
}

template <typename Condition>
void FLFormulaVariableValueSet::removeIf(Condition condition)
{
    std::erase_if(m_entries, [&](const Entry& entry) {
        if (!condition(*entry.variable))
            return false;
        entry.variable->removeDependent(*this);
        return true;
    });
    // This counts even if no entry met the condition.
    ++changeCount;
}

void FLFormulaVariableValueSet::removeAllValues()
{
    removeIf([](const FLFormulaVariable&) { return true; });
}

// Shared variables are looked up in the main report's set. If `variables` is empty, hasValues()
// alone decides.
bool FLFormulaVariableValueSet::hasValuesFor(std::span<FLFormulaVariable* const> variables) const
{
    return hasValues()
        && std::ranges::all_of(variables, [this](const FLFormulaVariable* variable) { return findValue(*variable); });
}

// Compares just the members that the kind gives a meaning, since reused value objects may hold
// leftovers in the others.
static bool haveEqualContent(const FLFormulaValue& a, const FLFormulaValue& b)
{
    if (a.kind != b.kind)
        return false;
    switch (a.kind) {
    case FLValueKind::none:
        return true;
    case FLValueKind::number:
    case FLValueKind::currency:
        return a.number == b.number;
    case FLValueKind::integer:
        return a.integer == b.integer;
    case FLValueKind::boolean:
        return a.boolean == b.boolean;
    case FLValueKind::date:
        return a.date == b.date;
    case FLValueKind::time:
        return a.time == b.time;
    case FLValueKind::dateTime:
        return a.date == b.date && a.time == b.time;
    case FLValueKind::string:
        return a.text == b.text;
    case FLValueKind::range:
        if (a.parts->flags != b.parts->flags)
            return false;
        [[fallthrough]];
    case FLValueKind::array:
        // Arrays of different length differ. Two empty arrays are equal whatever their element
        // kinds.
        return std::ranges::equal(a.elements(), b.elements(), haveEqualContent);
    }
    return false;
}

// Equal sizes and a counterpart for each entry are enough, so the order of entries doesn't matter.
// Library states aren't compared.
bool FLFormulaVariableValueSet::hasEqualValues(const FLFormulaVariableValueSet& other) const
{
    return m_kind == other.m_kind && m_entries.size() == other.m_entries.size()
        && std::ranges::all_of(m_entries, [&](const Entry& entry) {
               const Entry* counterpart = other.findEntry(*entry.variable);
               return counterpart && haveEqualContent(*entry.value, *counterpart->value);
           });
}

// Decides which variables create() copies when it gets no explicit list.
static bool wants(FLFormulaVariableValueSet::Kind kind, const FLFormulaVariable& variable)
{
    using enum FLFormulaVariableValueSet::Kind;
    switch (kind) {
    case reading:
        return variable.isUsedBeforeReading() || variable.isUsedWhileReading();
    case printing:
        return variable.isUsedWhilePrinting();
    case shared:
        return variable.getScope() == FLScope::shared;
    case any:
    case interfaceDefault:
        break;
    }
    return true;
}

// Copies pointers, not values, so a snapshot is cheap; whichever side writes first makes its own
// copy in getWritableValue().
KTRef<FLFormulaVariableValueSet> FLFormulaVariableValueSet::create(
    const FLFormulaVariableValueSet& source, Kind kind, const std::vector<FLFormulaVariable*>* only)
{
    KTRef<FLFormulaVariableValueSet> set(new FLFormulaVariableValueSet(kind));
    set->m_owner = source.m_owner;
    if (only) {
        // An explicit list replaces the filter by kind. Shared variables are taken from the main
        // report's set, and variables without a value are left out.
        for (FLFormulaVariable* variable : *only) {
            if (const Entry* entry = source.getSetOf(*variable).findEntry(*variable))
                set->add(*variable, entry->value);
        }
    } else {
        for (const Entry& entry : source.m_entries) {
            if (wants(kind, *entry.variable))
                set->add(*entry.variable, entry.value);
        }
        const FLFormulaVariableValueSet* main = source.m_owner ? source.m_owner->getEvaluationOwner() : nullptr;
        // A snapshot for printing also takes the main report's shared variables, whether or not
        // printing uses them. refreshFrom() depends on this when it clears them there.
        if (kind == Kind::printing && main && main != &source) {
            for (const Entry& entry : main->m_entries) {
                // Without the second test, a variable already copied from the source would get two
                // entries.
                if (entry.variable->getScope() == FLScope::shared && !set->findEntry(*entry.variable))
                    set->add(*entry.variable, entry.value);
            }
        }
    }
    if (kind != Kind::shared)
        set->libraryStates = source.libraryStates;
    return set;
}

// Without a source, this just empties the set. A shared source only overwrites the values it has;
// a printing source first removes the values used while printing, and other kinds remove all.
void FLFormulaVariableValueSet::refreshFrom(const FLFormulaVariableValueSet* source)
{
    // Otherwise the set would clear its own values before copying them.
    if (source == this)
        return;
    if (!source || source->m_kind != Kind::shared) {
        const bool printingOnly = source && source->m_kind == Kind::printing;
        // Variables that the source lacks had no value when it was made, so overwriting alone
        // would leave later values behind. With a printing source, variables that printing doesn't
        // use keep theirs.
        removeIf([=](const FLFormulaVariable& variable) { return !printingOnly || variable.isUsedWhilePrinting(); });
        // The copy has all shared variables of the main report. Those that it lacks weren't assigned then.
        FLFormulaVariableValueSet* const main = printingOnly && m_owner ? m_owner->getEvaluationOwner() : nullptr;
        if (main && main != this)
            main->removeIf([](const FLFormulaVariable& variable) { return variable.getScope() == FLScope::shared; });
        libraryStates = source ? source->libraryStates : decltype(libraryStates)();
    }
    if (source) {
        // Copies the content instead of sharing the object, so the source can serve again. Shared
        // variables are written to the main report's set.
        for (const Entry& entry : source->m_entries)
            getWritableValue(*entry.variable) = *entry.value;
    }
}

// --- Records of values

// The state of formulas travels between pages in records with a numbering of their own.
enum class StateRecordType : std::uint16_t { variableSet = 55, endOfVariableSet = 56, value = 57, libraryState = 58 };

KTRecordLayout FLUserFunctionLibraryState::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&FLUserFunctionLibraryState::library>("library"),
        stored<&FLUserFunctionLibraryState::bytes, std::uint32_t>("bytes"),
    };
    return {.type = StateRecordType::libraryState,
        .version = 0x0701,
        .level = 1,
        .fields = fields,
        .stopType = StateRecordType::endOfVariableSet};
}

// Calls `exchange`, which stores or loads, for each part of a value.
template <typename Value>
static KTCode exchangeSingle(Value& value, auto exchange)
{
    // Storing and loading both run through this switch, which keeps the order of parts the same,
    // such as date before time. Integers, ranges, arrays and empty values have no single form and
    // give an error.
    switch (value.kind) {
    case FLValueKind::number:
    case FLValueKind::currency:
        return exchange(value.number);
    case FLValueKind::boolean:
        return exchange(value.boolean);
    case FLValueKind::date:
        return exchange(value.date);
    case FLValueKind::time:
        return exchange(value.time);
    case FLValueKind::dateTime:
        TRY(exchange(value.date));
        return exchange(value.time);
    case FLValueKind::string:
        return exchange(value.text);
    default:
        return KTRStoreError(codes::notSupported);
    }
}

static KTCode storeSingle(KTRecordArchive& archive, const FLFormulaValue& value)
{
    return exchangeSingle(value, [&](const auto& part) { return archive.store(part); });
}

// The kind isn't in the record. It must be set beforehand, because it decides what is read.
static KTCode loadSingle(KTRecordArchive& archive, FLFormulaValue& value)
{
    return exchangeSingle(value, [&](auto& part) { return archive.load(part); });
}

// The ends of all ranges come first, their flags afterwards.
static KTCode storeRanges(KTRecordArchive& archive, std::span<const FLFormulaValue> ranges)
{
    for (const FLFormulaValue& range : ranges) {
        TRY(storeSingle(archive, range.low()));
        TRY(storeSingle(archive, range.high()));
    }
    // Two ranges are thus written as low, high, low, high, flags, flags.
    for (const FLFormulaValue& range : ranges)
        TRY(archive.store(range.parts->flags));
    return success;
}

static KTCode loadRanges(KTRecordArchive& archive, std::span<FLFormulaValue> ranges)
{
    for (FLFormulaValue& range : ranges) {
        TRY(loadSingle(archive, range.low()));
        TRY(loadSingle(archive, range.high()));
        range.parts->flags = rangeFlags::bothIncluded; // where the record ends early
    }
    for (FLFormulaValue& range : ranges) {
        // Checked for each range, since the record may end before or among the flags; the
        // remaining ranges keep bothIncluded.
        if (archive.getNBytesLeftInRecord() > 0)
            TRY(archive.load(range.parts->flags));
    }
    return success;
}

// A nominal size: a text counts as 4 whatever its length. An array of three number ranges has 3 *
// (2 * 8 + 1) = 51.
static std::size_t sizeOfBlock(FLType type, std::size_t count)
{
    using enum FLType;
    const FLType base = baseTypeOf(type);
    const std::size_t single = base == boolean ? 2 : base == date || base == time || base == string ? 4 : 8;
    return count * (isRangeType(type) ? 2 * single + 1 : single);
}

KTCode FLFormulaVariableValueSet::storeValue(KTRecordArchive& archive, const Entry& entry) const
{
    const FLFormulaValue& value = *entry.value;
    const FLType type = entry.variable->getType();
    // An empty array gives a count and size of 0, which loadValue() turns back into the default
    // value.
    const std::size_t count = value.kind == FLValueKind::array ? value.elements().size() : 1;
    // Readers take 0 for "no value", so a size that doesn't fit is written as the largest.
    const std::size_t size = std::min<std::size_t>(sizeOfBlock(type, count), UINT16_MAX);
    const std::uint16_t index = entry.variable->m_manager.getVariableIndex(*entry.variable, true);

    TRY(archive.startRecord(StateRecordType::value, 0x0700, 4));
    TRY(archive.store(index));
    TRY(archive.store(static_cast<std::uint16_t>(size)));
    TRY(archive.store(static_cast<std::uint16_t>(count)));
    if (isRangeType(type)) {
        // A lone range is passed as a span of one, so that it has the same layout as an array of
        // ranges.
        TRY(storeRanges(archive, isArrayType(type) ? std::span(value.elements()) : std::span(&value, 1)));
    } else if (isArrayType(type)) {
        for (const FLFormulaValue& element : value.elements())
            TRY(storeSingle(archive, element));
    } else {
        TRY(storeSingle(archive, value));
    }
    return archive.endRecord();
}

KTCode FLFormulaVariableValueSet::loadValue(KTRecordArchive& archive, const FLFormulaVariableManager& manager)
{
    std::uint16_t version = 0x0700;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(StateRecordType::value, version, StateRecordType::endOfVariableSet, length));
    std::uint16_t index = 0, size = 0, count = 0;
    TRY(archive.load(index));
    TRY(archive.load(size));
    TRY(archive.load(count));
    FLFormulaVariable* variable = manager.getNthVariable(index, true);
    // Called for its effect: it adds an entry with the default value if there is none.
    if (size == 0 && variable) // an empty array, or never assigned
        getWritableValue(*variable);
    if (size == 0 || !variable) // nobody asks for it any more
        return archive.skipRestOfRecord();

    const FLType type = variable->getType();
    // The default supplies the kinds, and for a range both ends, which the functions below need
    // before they read.
    FLFormulaValue value = defaultValueOf(type);
    if (isArrayType(type)) {
        // The flags may be missing, so a range counts without its last byte: 16 instead of 17 for
        // numbers.
        const std::size_t single = isRangeType(type) ? sizeOfBlock(type, 1) - 1 : sizeOfBlock(type, 1);
        // Checked before the resize, so that a damaged count fails here instead of allocating
        // elements that the record can't fill.
        if (count * single > archive.getNBytesLeftInRecord())
            return KTRStoreError(codes::invalidTaggedRecord);
        value.elements().resize(count, defaultValueOf(elementTypeOf(type)));
        if (isRangeType(type)) {
            TRY(loadRanges(archive, value.elements()));
        } else {
            for (FLFormulaValue& element : value.elements())
                TRY(loadSingle(archive, element));
        }
    } else if (isRangeType(type)) {
        TRY(loadRanges(archive, {&value, 1}));
    } else {
        TRY(loadSingle(archive, value));
    }
    // Assigned only after everything was read, so a record that fails midway leaves the variable's
    // value alone.
    getWritableValue(*variable) = std::move(value);
    return archive.skipRestOfRecord();
}

KTCode FLFormulaVariableValueSet::store(KTRecordArchive& archive)
{
    TRY(archive.startRecord(StateRecordType::variableSet, 0x0701, 1));
    TRY(archive.storeEnum(m_kind));
    TRY(storeCount(archive, m_entries.size(), UINT16_MAX));
    TRY(storeCount(archive, libraryStates.size(), UINT16_MAX));
    // load() reads this as isComplete: the indexes in the value records count non-local variables
    // only.
    TRY(archive.store(std::int16_t {1}));
    TRY(archive.endRecord());
    for (const Entry& entry : m_entries)
        TRY(storeValue(archive, entry));
    for (const auto& state : libraryStates)
        TRY(storeRecord(archive, *state));
    return storeEmptyRecord(archive, StateRecordType::endOfVariableSet, 0x0701);
}

// The old values and library states go first, so after an error the set may be empty or partly
// filled.
KTCode FLFormulaVariableValueSet::load(
    KTRecordArchive& archive, const FLFormulaVariableManager& manager, bool& lacksValues)
{
    refreshFrom(nullptr);
    lacksValues = false;
    std::uint16_t version = 0x0701;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(StateRecordType::variableSet, version, RecordType::endOfDocument, length));
    std::int32_t kind = 0;
    std::uint16_t valueCount = 0, stateCount = 0;
    std::int16_t isComplete = 0;
    TRY(archive.load(kind));
    TRY(archive.loadCountOfRecords(valueCount));
    TRY(archive.loadCountOfRecords(stateCount));
    // Records without this field leave isComplete at 0.
    if (archive.getNBytesLeftInRecord() > 0)
        TRY(archive.load(isComplete));
    TRY(archive.skipRestOfRecord());
    if (kind < 0 || kind > static_cast<std::int32_t>(Kind::interfaceDefault))
        return KTRStoreError(codes::invalidTaggedRecord);
    m_kind = static_cast<Kind>(kind);

    // Older writers counted local variables with the others, so that the indexes say nothing when there are both.
    const std::uint16_t nonLocal = manager.getVariableCount(true);
    // With 3 non-local variables out of 5, an index could follow either numbering. With 3 out of 3
    // both agree, and with none there is no value to assign.
    if (isComplete == 0 && nonLocal > 0 && nonLocal < manager.getVariableCount(false)) {
        for (std::uint16_t i = 0; i < nonLocal; ++i) {
            const FLFormulaVariable& variable = *manager.getNthVariable(i, true);
            // Reports a loss only if a variable is used while printing and also before or while
            // reading, so that printing could need a value set earlier.
            lacksValues |=
                variable.isUsedWhilePrinting() && (variable.isUsedWhileReading() || variable.isUsedBeforeReading());
        }
        // Neither values nor library states are taken over in this case, and the call still
        // succeeds if the end record is found.
        return loadRecordEnd(archive, StateRecordType::endOfVariableSet, 0x0701);
    }

    for (; valueCount > 0; --valueCount)
        TRY(loadValue(archive, manager));
    for (; stateCount > 0; --stateCount) {
        auto state = std::make_shared<FLUserFunctionLibraryState>();
        TRY(loadRecord(archive, *state));
        libraryStates.push_back(std::move(state));
    }
    return loadRecordEnd(archive, StateRecordType::endOfVariableSet, 0x0701);
}
