#pragma once

#include "formulas/base/FLField.h"
#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/PageRecordType.h"
#include "ktlib/automation/KTObjectWithProxy.h"
#include "reportdef/Forward.h"
#include "values/RDFormatBasis.h"

#include <unordered_set>

// The numbers are stored in field references.
enum class RDFieldKind : std::int32_t {
    database = 0,
    formula = 1,
    summary = 2,
    specialVar = 3,
    groupName = 4,
    promptingVar = 5, // a parameter
    olapDimension = 6,
    olapGeneration = 7,
    olapGridSummary = 8,
    runningTotal = 9,
    sqlExpression = 10,
    customFunction = 11,
};
inline constexpr std::size_t fieldKindCount = 12;

// The payloads of the changes that fields send to their dependents.
struct ValueTypeChanged {
    static constexpr auto changeCode = KTChange::valueTypeChanged;
    RDValueType oldType;
};
struct ValueSizeChanged {
    static constexpr auto changeCode = KTChange::valueSizeChanged;
    std::uint32_t oldSize;
};
struct TextChanged {
    static constexpr auto changeCode = KTChange::textChanged;
    const KTString& oldText;
};
struct EvaluationTimeChanged {
    static constexpr auto changeCode = KTChange::evaluationTimeChanged;
    FLFieldTime oldTime;
};
struct ColumnRenamed {
    static constexpr auto changeCode = KTChange::columnRenamed;
    const KTString& newName;
};

// The state of a walk over fields and all that they are built on. Each field is visited once.
struct RDFieldVisit {
    bool onlyPrintTimeFormulas = false; // of the fields that are met
    bool throughSummaries = false;
    bool withFormattingFormulas = false;
    std::vector<RDFieldDefinition*> fields; // what was found, in the order of the walk

    // Called by the fields themselves. Records one, and returns false when it was visited before.
    bool enter(RDFieldDefinition&);

private:
    std::unordered_set<const RDFieldDefinition*> m_visited;
};

// Something that has a value: a column, a formula, a summary, a parameter and so on. The field manager owns all fields
// of a report. Other objects refer to a field through an RDFieldUse or an RDFieldHold.
class RDFieldDefinition : public KTObjectWithProxy, public FLField {
public:
    explicit RDFieldDefinition(RDFieldManager*); // null for a field that belongs to no report
    RDFieldDefinition(const RDFieldDefinition&) = delete;
    RDFieldDefinition& operator=(const RDFieldDefinition&) = delete;
    ~RDFieldDefinition() override;

    RDFieldManager* getFieldManager() const { return m_manager; }
    RDReportDefinition* getReport() const;
    KTDoc* getDocument() const override;

    // --- Kind and value
    virtual RDFieldKind getFieldKindCode() const = 0;

    RDValueType getValueType() const override { return m_valueType; }
    std::uint32_t getValueSize() const override { return m_valueSize; }
    void setValueType(RDValueType, std::uint32_t size); // notifies the dependents
    virtual void recomputeValueType() { } // from what the field is built on, without notifying dependents
    virtual RDValueType getSourceValueType() const { return m_valueType; } // the type by which its values are formatted
    virtual RDFormatBasis::Unit getUnit() const { return RDFormatBasis::Unit::ofField; }

    // These say when the value is known. For custom functions, which have no value, all three return false.
    virtual bool isConstant() const { return false; } // before records are read; may change from run to run
    virtual bool isRecurring() const { return false; } // with each record
    virtual bool isPrintTime() const { return false; } // while pages are formatted
    FLFieldTime getEvaluationTime() const override;

    // --- Names
    const KTString& getName() const { return m_name; }
    virtual void setName(const KTString&); // notifies the dependents; a cached formula name is not changed
    virtual KTString getDisplayName() const { return m_name; }
    virtual KTString getLookupName() const { return m_name; } // the name by which it is found: "@Total"
    // Returns the name as written between the braces of a formula. While the manager asks for unique names, it is
    // unique in the report and cached.
    virtual KTString getFormulaName() const;
    void forgetFormulaName() { m_formulaName.clear(); }
    KTString getFormulaForm() const override; // {@Total}; empty for a field without a formula name
    virtual KTString getDescriptiveName() const { return getHeadingText(); } // as readers of a chart or a map know it
    virtual KTString getQualifiedName() const { return getFormulaName(); } // with the group of a summary

    // The caption above a column. A default one follows the field's name.
    KTString getHeadingText() const;
    void setHeadingText(const KTString& text) { m_heading = text == getDefaultHeading() ? KTString() : text; }
    virtual KTString getDefaultHeading() const { return getLookupName(); }

    // --- Uses and holds. They are normally counted by the handles of RDFieldUse.h.
    void addUse() final;
    void removeUse() final; // may destroy the field
    void addHold();
    void removeHold(); // may destroy the field
    void removeHoldAndKeep(); // leaves the field in its manager, even if nothing needs it
    std::uint32_t getUseCount() const { return m_uses; }
    std::uint32_t getHoldCount() const { return m_holds; }
    bool isUsed() const { return m_uses > 0; }
    bool isNeeded() const { return m_uses > 0 || m_holds > 0; }
    // It lost its last use, and exists only because something such as saved data still refers to it.
    bool isAbandoned() const { return m_uses == 0 && m_wasUsed; }

    // --- What it is built on
    virtual void visitFields(RDFieldVisit& visit) { visit.enter(*this); } // the field itself first
    virtual bool dependsOnAny(std::span<RDFieldDefinition* const>); // or is one of them
    virtual bool dependsOnRunningTotals() const { return false; }
    virtual bool comparesStringValues() const { return false; }
    virtual bool isSingleUseField() const { return false; } // no other field or object uses the column behind it
    virtual bool hasPrintTimeSpecialDependency() const { return false; }
    virtual bool hasSecondarySpecialDependency() const { return false; }
    virtual bool isTemplateField() const { return false; } // made by a report template; formats of its objects stay

    // --- Storage
    virtual KTRecordLayout getLayout() const = 0; // the whole record of the kind
    virtual std::optional<KTRecordLayout> getPageLayout() const { return {}; } // for readers of pages; none: unwritten
    KTCode store(KTRecordArchive&) override;
    KTCode load(KTRecordArchive&);
    virtual KTCode finishLoading() { return success; } // when all fields and groups are there
    KTString dump() const; // the class and all that is stored

    static KTRecordLayout layout(); // of the record that all kinds have inside theirs

    std::uint32_t displayWidth = 0; // in characters, where known

    // --- For designers
    virtual KTString getTypedDescription(RDValueType&) const; // for lists to choose from
    KTCode storeEncapsulated(KTRecordArchive&) const;

protected:
    // Keeps the field alive during an operation, even if the manager removes it meanwhile.
    class Guard {
    public:
        explicit Guard(RDFieldDefinition& field)
            : m_field(field)
        {
            ++field.m_guards;
        }
        Guard(const Guard&) = delete;
        Guard& operator=(const Guard&) = delete;
        ~Guard()
        {
            if (--m_field.m_guards == 0)
                const std::unique_ptr<RDFieldDefinition> remains = std::move(m_field.m_remains);
        }

    private:
        RDFieldDefinition& m_field;
    };

    // The five values that every record for pages begins with.
    static constexpr KTRecordField pageValues()
    {
        return {"field", &pageValuesKind, [](void* field) { return field; }};
    }
    static KTRecordLayout plainPageLayout(PageRecordType); // of a kind without further values

    Ref<KTProxy> createProxy() override;
    virtual bool reportsUseChanges() const { return true; } // to the host
    // Called when the first use or hold is added and when the last one is removed.
    virtual void onUse([[maybe_unused]] bool isUsed) { }
    virtual void onHold([[maybe_unused]] bool isHeld) { }
    virtual bool livesByUsers() const { return false; } // true: it is destroyed with its last use or hold
    // These don't notify the dependents.
    void storeValueType(RDValueType, std::uint32_t size);
    void storeName(const KTString& name) { m_name = name; }

private:
    friend class RDFieldManager;
    static const KTRecordKind pageValuesKind;

    // Notifies the dependents while the field is complete, then destroys it. If it is guarded, the last guard does
    // that.
    static void remove(std::unique_ptr<RDFieldDefinition>);
    void sendUseChange(bool isUsed);
    void removeUnlessNeeded();
    std::uint16_t getShortSize() const;
    void setShortSize(std::uint16_t);
    std::uint32_t getStoredSize() const { return m_valueSize; }
    void setStoredSize(std::uint32_t);
    KTString getStoredHeading() const { return m_heading; }
    void setStoredHeading(KTString heading) { m_heading = heading == m_name ? KTString() : std::move(heading); }

    RDFieldManager* m_manager;
    KTString m_name;
    mutable KTString m_formulaName;
    KTString m_heading; // empty: the default one
    RDValueType m_valueType = RDValueType::string;
    std::uint32_t m_valueSize;
    std::uint32_t m_uses = 0;
    std::uint32_t m_holds = 0;
    bool m_wasUsed = false;
    std::uint32_t m_guards = 0; // running operations that notify others
    std::unique_ptr<RDFieldDefinition> m_remains; // the field itself, when it was removed meanwhile
    bool m_isRemoved = false; // the dependents have had goingAway, and nothing more is reported
};
