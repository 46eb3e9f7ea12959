#pragma once

#include "formulas/base/FLField.h"
#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/automation/KTObjectWithProxy.h"
#include "reportdef/Forward.h"

#include <memory>
#include <unordered_set>
#include <vector>

// The codes stand in stored references.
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

// Walks over fields and all that they are built on, each once.
struct RDFieldVisit {
    bool onlyPrintTimeFormulas = false; // of the fields that are met
    bool throughSummaries = false;
    bool withFormattingFormulas = false;
    std::vector<RDFieldDefinition*> fields; // what was found, in the order of the walk

    // For the fields themselves: takes one in, and answers false when the walk was there before.
    bool enter(RDFieldDefinition&);

private:
    std::unordered_set<const RDFieldDefinition*> m_visited;
};

// Something that has a value: a column, a formula, a summary, a parameter and so on. The field manager owns all fields
// of a report. Whoever keeps one does so by an RDFieldUse or an RDFieldHold.
class RDFieldDefinition : public KTObjectWithProxy, public FLField {
public:
    static const KTRuntimeClass runtimeClass;

    // What dependents hear, besides goingAway.
    static constexpr std::uint16_t valueTypeChanged = 4; // data: the old RDValueType
    static constexpr std::uint16_t valueSizeChanged = 5; // data: the old size (u32)
    static constexpr std::uint16_t textChanged = 10; // data: the old KTString
    static constexpr std::uint16_t evaluationTimeChanged = 14; // data: the old FLFieldTime
    static constexpr std::uint16_t fieldRemoved = 15;
    static constexpr std::uint16_t columnRenamed = 16; // data: the new KTString
    static constexpr std::uint16_t codeLost = 18; // by a formula, with that of one that it refers to
    static constexpr std::uint16_t compiledAgain = 19; // after its users have lost their code, too
    static constexpr std::uint16_t promptingChanged = 1065;
    static constexpr std::uint16_t renamed = 1066; // or of another type

    explicit RDFieldDefinition(RDFieldManager*); // null for a field that belongs to no report
    RDFieldDefinition(const RDFieldDefinition&) = delete;
    RDFieldDefinition& operator=(const RDFieldDefinition&) = delete;
    ~RDFieldDefinition() override;

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }
    RDFieldManager* getFieldManager() const { return m_manager; }
    RDReport* getReport() const;
    KTDoc* getDocument() const override;

    // --- Kind and value
    virtual RDFieldKind getFieldKindCode() const = 0;
    bool isDatabaseField() const { return getFieldKindCode() == RDFieldKind::database; }
    bool isFormulaField() const { return getFieldKindCode() == RDFieldKind::formula; }
    bool isCustomFunctionField() const { return getFieldKindCode() == RDFieldKind::customFunction; }
    bool isSummaryField() const { return getFieldKindCode() == RDFieldKind::summary; }
    bool isRunningTotalField() const { return getFieldKindCode() == RDFieldKind::runningTotal; }
    bool isSpecialVarField() const { return getFieldKindCode() == RDFieldKind::specialVar; }
    bool isGroupNameField() const { return getFieldKindCode() == RDFieldKind::groupName; }
    bool isPromptingVarField() const { return getFieldKindCode() == RDFieldKind::promptingVar; }
    bool isSQLExpressionField() const { return getFieldKindCode() == RDFieldKind::sqlExpression; }

    RDValueType getValueType() const override { return m_valueType; }
    std::uint32_t getValueSize() const override { return m_valueSize; }
    void setValueType(RDValueType, std::uint32_t size); // tells the dependents
    virtual void recomputeValueType() { } // from what the field is built on; tells nobody
    virtual RDValueType getSourceValueType() const { return m_valueType; } // by which its values are formatted

    // When the value is known. Custom functions have no value and answer false three times.
    virtual bool isConstant() const { return false; } // before records are read; may change from run to run
    virtual bool isRecurring() const { return false; } // with each record
    virtual bool isPrintTime() const { return false; } // while pages are formatted
    FLFieldTime getEvaluationTime() const override;

    // --- Names
    const KTString& getName() const { return m_name; }
    virtual void setName(const KTString&); // tells the dependents. A formula name that is kept outlives it
    virtual KTString getDisplayName() const { return m_name; }
    virtual KTString getLookupName() const { return m_name; } // by which it is found: "@Total"
    // As between the braces of a formula. Unique in the report, and then kept, while the manager asks for unique names.
    virtual KTString getFormulaName() const;
    void forgetFormulaName() { m_formulaName.clear(); }
    KTString getFormulaForm() const override; // {@Total}; empty for a field without a formula name
    virtual KTString getDescriptiveName() const { return getLookupName(); }
    virtual KTString getQualifiedName() const { return getFormulaName(); } // with the group of a summary
    virtual KTString getTypedDescription(RDValueType&) const; // for lists to choose from

    // The caption above a column. A default one follows the field's name.
    KTString getHeadingText() const;
    void setHeadingText(const KTString&);
    virtual KTString getDefaultHeading() const { return getLookupName(); }

    // --- Uses and holds. Handles count them (RDFieldUse.h). Whoever counts without one gives back what he took.
    void addUse() final;
    void removeUse() final; // may destroy the field
    void addHold();
    void removeHold(); // may destroy the field
    std::uint32_t getUseCount() const { return m_uses; }
    std::uint32_t getHoldCount() const { return m_holds; }
    bool isUsed() const { return m_uses > 0; }
    bool isNeeded() const { return m_uses > 0 || m_holds > 0; }

    // --- What it is built on
    virtual void visitFields(RDFieldVisit& visit) { visit.enter(*this); } // the field itself first
    virtual bool dependsOnAny(std::span<RDFieldDefinition* const>); // or is one of them
    virtual bool dependsOnRunningTotals() const { return false; }
    virtual bool comparesStringValues() const { return false; }
    virtual bool isSingleUseField() const { return false; } // nobody else uses the column behind it
    virtual bool hasPrintTimeSpecialDependency() const { return false; }
    virtual bool hasSecondarySpecialDependency() const { return false; }
    virtual bool isTemplateField() const { return false; } // made by a report template; formats of its objects stay

    // --- Storage
    virtual const KTRecordLayout& getLayout() const = 0; // the whole record of the kind
    virtual const KTRecordLayout* getPageLayout() const { return nullptr; } // for readers of pages; null: not written
    KTCode store(KTRecordArchive&) override;
    KTCode load(KTRecordArchive&);
    KTCode storeEncapsulated(KTRecordArchive&) const;
    virtual KTCode finishLoading() { return success; } // when all fields and groups are there
    KTString dump() const; // the class and all that is stored

    static const KTRecordLayout& layout(); // of the record that all kinds have inside theirs

    // Other parts of the engine mark fields on their walks.
    bool isMarked = false;
    std::uint32_t displayWidth = 0; // in characters, where known

protected:
    // While it lives the field stays, even when the manager removes it.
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
                std::unique_ptr<RDFieldDefinition> remains = std::move(m_field.m_remains);
        }

    private:
        RDFieldDefinition& m_field;
    };

    // The five values that every record for pages begins with.
    static constexpr KTRecordField pageValues()
    {
        return {"field", &pageValuesKind, [](void* field) { return field; }};
    }

    Ref<KTProxy> createProxy() override;
    virtual bool reportsUseChanges() const { return true; } // to the host
    // The first use or hold has come, or the last one has gone.
    virtual void onUse([[maybe_unused]] bool isUsed) { }
    virtual void onHold([[maybe_unused]] bool isHeld) { }
    virtual bool livesByUsers() const { return false; } // and goes when nothing uses or holds it any more
    // These tell nobody.
    void storeValueType(RDValueType type, std::uint32_t size)
    {
        m_valueType = type;
        m_valueSize = size;
    }
    void storeName(const KTString& name) { m_name = name; }

private:
    friend class RDFieldManager;
    static const KTRecordKind pageValuesKind;

    // Tells the dependents while the field is whole, then destroys it; when it is being counted, as soon as that is
    // done.
    static void remove(std::unique_ptr<RDFieldDefinition>);
    void sendUseChange(bool isUsed);
    void removeUnlessNeeded();
    std::uint16_t getShortSize() const;
    void setShortSize(std::uint16_t);
    std::uint32_t getStoredSize() const { return m_valueSize; }
    void setStoredSize(std::uint32_t);
    KTString getStoredHeading() const { return m_heading; }
    void setStoredHeading(KTString);

    RDFieldManager* m_manager;
    KTString m_name;
    mutable KTString m_formulaName;
    KTString m_heading; // empty: the default one
    RDValueType m_valueType = RDValueType::string;
    std::uint32_t m_valueSize;
    std::uint32_t m_uses = 0;
    std::uint32_t m_holds = 0;
    std::uint32_t m_guards = 0; // operations that are running and tell others
    std::unique_ptr<RDFieldDefinition> m_remains; // the field itself, when it was removed meanwhile
    bool m_isRemoved = false; // the dependents have been told, and nobody else hears of it any more
};
