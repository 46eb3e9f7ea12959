#pragma once

#include "formulas/base/FLFormulaValue.h"
#include "ktlib/objects/KTObjectWithDependencies.h"
#include "ktlib/objects/KTRef.h"

class FLFormula;
class FLFormulaInterface;
class FLFormulaVariableManager;
struct KTRecordLayout;

// The declaration of a variable and how much it is used.
class FLFormulaVariable final : public KTObjectWithDependencies {
public:
    FLFormulaVariable(FLFormulaVariableManager&, KTString name, FLType, FLScope, const FLFormula* owner);
    ~FLFormulaVariable() override;

    const KTString& getName() const { return m_name; }
    void setName(KTString);
    FLType getType() const { return m_type; }
    FLScope getScope() const { return m_scope; }
    const FLFormula* getOwner() const { return m_owner; } // of a local variable

    // How many formulas use it in each phase of a run.
    void adjustBeforeReadingUseCount(bool more);
    void adjustReadingUseCount(bool more);
    void adjustPrintTimeUseCount(bool more);
    bool isUsedBeforeReading() const { return m_beforeReadingUses != 0; }
    bool isUsedWhileReading() const { return m_readingUses != 0; }
    bool isUsedWhilePrinting() const { return m_printingUses != 0; }

    // The variable is destroyed when its last use and its last hold are released. A hold only keeps it alive.
    void addUse() { ++m_uses; }
    void releaseUse();
    void hold() { ++m_holds; }
    void releaseHold();
    bool isInUse() const { return m_uses != 0; }

    static KTRecordLayout layout(); // without its owner, as local variables are never stored

private:
    friend class FLFormulaVariableValueSet;

    void leaveWhenUnused();

    FLFormulaVariableManager& m_manager;
    KTString m_name;
    FLType m_type;
    FLScope m_scope;
    const FLFormula* m_owner;
    std::uint32_t m_beforeReadingUses = 0;
    std::uint32_t m_readingUses = 0;
    std::uint32_t m_printingUses = 0;
    std::uint32_t m_uses = 0;
    std::uint32_t m_holds = 0;
    mutable std::uint32_t m_place = 0; // a hint: its index in the value set that looked it up last
};

// The variables of a report. Those of scope shared live in the manager of the main report.
class FLFormulaVariableManager final : public KTObject {
public:
    explicit FLFormulaVariableManager(FLFormulaInterface&);
    ~FLFormulaVariableManager() override;

    // Names are compared without case. `owner` counts for local variables only.
    FLFormulaVariable* findVariable(std::u16string_view name, FLScope, const FLFormula* owner) const;
    FLFormulaVariable* addVariable(KTString name, FLType, FLScope, const FLFormula* owner);
    void removeVariable(FLFormulaVariable&); // destroys it

    bool hasSharedVariableNamed(std::u16string_view) const;
    bool isGlobalOrSharedName(std::u16string_view) const;

    static constexpr std::uint16_t noIndex = 0xFFFF;
    std::uint16_t getVariableIndex(const FLFormulaVariable&, bool nonLocalOnly) const;
    std::uint16_t getVariableCount(bool nonLocalOnly) const;
    FLFormulaVariable* getNthVariable(std::uint16_t index, bool nonLocalOnly) const;

    KTCode storeVariables(KTRecordArchive&) const; // global and shared ones
    KTCode loadVariables(KTRecordArchive&);

private:
    friend class FLFormulaVariable; // reports its renaming

    FLFormulaVariableManager& getManagerOf(FLScope) const;
    FLFormulaVariable& add(std::unique_ptr<FLFormulaVariable>);
    void forgetName(const FLFormulaVariable&);
    template <typename Condition>
    FLFormulaVariable* findByName(std::u16string_view name, Condition) const;

    FLFormulaInterface& m_interface;
    std::vector<std::unique_ptr<FLFormulaVariable>> m_variables;
    std::unordered_multimap<std::u16string, FLFormulaVariable*> m_byName; // keys without case
};

// The saved state of one user-function library.
struct FLUserFunctionLibraryState {
    KTString library;
    std::vector<std::byte> bytes;

    static KTRecordLayout layout();
};

// The values of variables in one phase of a run. Sets share values and copy them when one writes. Local variables live
// in the evaluator.
class FLFormulaVariableValueSet final : public KTObject, public KTCounted<FLFormulaVariableValueSet> {
public:
    enum class Kind : std::int32_t { any = 0, reading = 1, printing = 2, shared = 3, interfaceDefault = 4 };

    explicit FLFormulaVariableValueSet(Kind);
    ~FLFormulaVariableValueSet() override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    Kind getKind() const { return m_kind; }
    FLFormulaInterface* getOwner() const { return m_owner; }
    void setOwner(FLFormulaInterface* owner) { m_owner = owner; }

    // Returns null if the variable was never assigned. Shared variables are looked up in the main report's set.
    const FLFormulaValue* findValue(const FLFormulaVariable&) const;
    // Returns the value for writing. A value shared with another set is copied first; a missing one gets its default.
    FLFormulaValue& getWritableValue(FLFormulaVariable&);
    // This count rises whenever, in any set, a value from getWritableValue may have been destroyed or become shared.
    static std::uint64_t getChangeCount() { return changeCount.load(std::memory_order_relaxed); }

    void removeAllValues();

    bool hasValues() const { return !m_entries.empty(); }
    bool hasValuesFor(std::span<FLFormulaVariable* const>) const;
    bool hasEqualValues(const FLFormulaVariableValueSet&) const;

    // Creates a set that shares the source's values as far as its kind needs them, optionally only the listed ones.
    static KTRef<FLFormulaVariableValueSet> create(
        const FLFormulaVariableValueSet& source, Kind, const std::vector<FLFormulaVariable*>* only = nullptr);
    void refreshFrom(const FLFormulaVariableValueSet* source); // null: forgets all

    std::vector<std::shared_ptr<const FLUserFunctionLibraryState>> libraryStates;

    KTCode store(KTRecordArchive&) override;
    // `lacksValues`: an old record had no values although some variable carries them from one phase to the next.
    KTCode load(KTRecordArchive&, const FLFormulaVariableManager&, bool& lacksValues);

private:
    struct Entry {
        FLFormulaVariable* variable;
        std::shared_ptr<FLFormulaValue> value;
    };

    const FLFormulaVariableValueSet& getSetOf(const FLFormulaVariable&) const;
    const Entry* findEntry(const FLFormulaVariable&) const;
    void add(FLFormulaVariable&, std::shared_ptr<FLFormulaValue>);
    template <typename Condition>
    void removeIf(Condition);
    KTCode storeValue(KTRecordArchive&, const Entry&) const;
    KTCode loadValue(KTRecordArchive&, const FLFormulaVariableManager&);

    static std::atomic<std::uint64_t> changeCount;

    Kind m_kind;
    FLFormulaInterface* m_owner = nullptr;
    std::vector<Entry> m_entries;
};
