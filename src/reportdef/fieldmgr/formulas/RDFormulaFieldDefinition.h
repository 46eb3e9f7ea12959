#pragma once

#include "formulas/base/FLFormula.h"
#include "formulas/report/FLReportInterface.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/formulas/RDFormulaPurpose.h"

// What formulas of all kinds share: a text, and the code that it was compiled to.
//
// A formula is compiled, and uses the fields that it refers to, only while it is used itself. Nothing is compiled while
// the report is built or loaded; all used formulas are checked afterwards. What a formula depends on is known even
// then, from its last compile or from the file.
class RDFormulaFieldDefinitionBase : public RDFieldDefinition, public FLFormula {
public:
    RDFormulaFieldDefinitionBase(RDFieldManager*, const KTString& name, const RDFormulaPurpose&);
    ~RDFormulaFieldDefinitionBase() override;

    // --- Text
    const KTString& getText() const { return m_text; }
    void setFormulaText(const KTString&, FLSyntax); // notifies the dependents; the caller checks the formula afterwards
    static constexpr std::int32_t nullsAsDefaults = 1; // the option with which nulls count as the default of their type
    std::int32_t getFormulaOption() const { return m_option; }
    void setFormulaOption(std::int32_t option) { m_option = option; }

    // --- What it is for
    const RDFormulaPurpose& getPurpose() const { return m_purpose; }
    RDResultKind getResultKind() const { return m_purpose.resultKind; }
    void setFormulaKind(FLFormulaKind kind) { m_purpose.kind = kind; } // only while it is loaded
    bool isFormattingFormula() const { return m_purpose.kind == FLFormulaKind::formatting; }
    // Both check the formula again. The field is null for objects that show none.
    KTCode setContextValue(RDFieldDefinition* formattedField);
    KTCode setContextObject(KTObject* owner, RDFieldDefinition* formattedField);
    void setNameFromFormattingFormulaKind(RDFormattingKind);

    // --- Compiling
    KTCode check(); // success without compiling while that is deferred
    void updateType(); // an unused formula may have an old one
    // Runs the action with these formulas compiled, even if they are unused.
    static void doWithCode(std::span<RDFormulaFieldDefinition* const>, const std::function<void()>& action);
    // A formula may not read a running total that is computed from it. This compiles those formulas again for which
    // a change elsewhere has closed or opened such a ring.
    static void checkRunningTotalRings(RDFieldManager*);
    bool isCompiled() const { return m_isCompiled; } // a new formula counts as compiled, and has no code
    bool hasCode() const { return !m_found.code.isEmpty(); }
    // Whether the code was made for another moment of printing or letter case than those of the report now, which are
    // folded into it.
    bool isCompiledForOtherRun() const;
    // True when the value depends on fields alone: no variables, no user functions, nothing that changes by itself.
    bool hasNoSpecialDependencies() const;
    bool has(FLDependency dependency) const { return m_found.has(dependency); }
    bool usesNonLocalVariables() const { return m_found.usesNonLocalVariables; }
    std::vector<RDFieldDefinition*> getReferencedFields() const; // each once
    // Returns the fields that the present text names, also when it has no code. It isn't compiled for that.
    std::vector<RDFieldHold<>> getFieldsOfText();
    // Returns whether a field that the formula refers to, directly or through other formulas, passes the test. Each
    // field is tested once.
    bool isAnyBehind(const std::function<bool(RDFieldDefinition&)>& test) const;
    // The fields that an alert's formula has referred to so far while it is compiled. The formula interface fills this.
    std::vector<RDFieldDefinition*> alertFields;

    // --- Evaluating. `value` comes in as the result of DefaultAttribute, and is unchanged when the formula has no
    // value.
    KTCode evaluate(const RDEvaluation&, FLDataValue* defaultAttribute = nullptr); // the result is in getResult()
    // The value is true without code. `compiledForRun` is the same formula, compiled with the constants of a run.
    KTCode evaluateCondition(const RDEvaluation&, bool& value, FLFormula* compiledForRun = nullptr);
    KTCode evaluateBoolean(const RDEvaluation&, bool& value);
    KTCode evaluateNumber(const RDEvaluation&, double& hundredths);
    // Fails with badFormulaResult for a fraction and for a value outside the inclusive limits.
    KTCode evaluateWhole(const RDEvaluation&, std::int64_t lowest, std::int64_t highest, std::int64_t& value);
    KTCode evaluateText(const RDEvaluation&, std::u16string_view& value); // valid until the formula runs again
    struct OrderLimits {
        bool isPercentage = false; // N is at most 100
        bool hasSingleOrder = false; // the sort order is at most 1
    };
    // Evaluates N, a percentage or a sort order, in hundredths. The first result is kept for the rest of the run.
    KTCode evaluateOrderValue(const RDEvaluation&, OrderLimits, double& value);
    void setFixedResult(std::optional<double> hundredths) { m_fixedResult = hundredths; }

    // --- RDFieldDefinition
    bool isConstant() const override { return getEvaluationTime() == FLFieldTime::constant; }
    bool isRecurring() const override { return getEvaluationTime() == FLFieldTime::recurring; }
    bool isPrintTime() const override { return getEvaluationTime() == FLFieldTime::printTime; }
    FLFieldTime getEvaluationTime() const override { return m_found.getEvaluationTime(); }
    KTString getDisplayName() const override;
    KTString getLookupName() const override { return getFormulaName(); }
    KTString getDefaultHeading() const override { return RDFieldDefinition::getName(); }
    void visitFields(RDFieldVisit&) override; // those of the alerts that it reads, too
    bool dependsOnAny(std::span<RDFieldDefinition* const>) override;
    bool dependsOnRunningTotals() const override { return has(FLDependency::runningTotals); }
    bool comparesStringValues() const override { return has(FLDependency::stringComparison); }
    bool isSingleUseField() const override;
    bool hasPrintTimeSpecialDependency() const override { return isPrintTime() && usesNonLocalVariables(); }
    bool hasSecondarySpecialDependency() const override { return m_found.usesSharedVariables; }
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    // --- FLField and FLFormula: what the formula engine sees
    FLFieldKind getFieldKind() const override { return FLFieldKind::formula; }
    FLFormula* getFormula() override { return this; }
    FLField& asField() override { return *this; }
    const KTString& getFormulaText() const override { return m_text; }
    FLSyntax getSyntax() const override { return m_syntax; }
    FLFormulaKind getFormulaKind() const override { return m_purpose.kind; }
    KTString getName() const override { return RDFieldDefinition::getName(); }
    FLField* getFormattedField() const override { return m_purpose.formattedField; }
    KTObject* getOwnerObject() const override { return m_purpose.owner; }
    bool isHighlighting() const override { return m_purpose.isHighlighting; }
    bool convertsNulls() const override { return m_option == nullsAsDefaults; }
    bool keepsParametersOpen() const override { return m_hasNewParameters; }
    const FLCompiledFormula* getCompiled() const override { return m_hasFound ? &m_found : nullptr; }
    const FLCompiledFormula* getKnown() const override;
    void setCompiled(FLCompiledFormula) override;
    void discardCompiledState() override;
    void setValueType(RDValueType type, std::uint32_t size) override { RDFieldDefinition::setValueType(type, size); }
    FLFormulaResult& getResult() override { return m_result; }

    static KTRecordLayout layout();

    // --- For designers
    static bool formulasDiffer(const RDFormulaFieldDefinitionBase*, const RDFormulaFieldDefinitionBase*);

protected:
    bool reportsUseChanges() const override; // formulas that users see
    void onUse(bool isUsed) override;
    bool livesByUsers() const override;
    void checkAgain();

    template <FLDependency dependency>
    bool getDependency() const
    {
        return has(dependency);
    }
    template <FLDependency dependency>
    void setDependency(bool isThere)
    {
        m_found.dependencies.set(static_cast<std::size_t>(dependency), isThere);
    }
    void setUsesSharedVariables(bool uses) { m_found.usesSharedVariables = uses; }

private:
    class Compiling;
    class Knowledge;
    class ContextOfRecord;

    FLReportInterface* getFormulaInterface() const;
    bool isCheckDeferred() const;
    KTCode compile();
    bool dependsOnPlainFields() const;
    void forget();
    void setFormattedField(RDFieldDefinition*);
    void tellUsers(const KTChange&); // notifies them that it has no code
    void countUses(const FLCompiledFormula&, bool more); // of variables and functions of users
    void followAlerts(bool isOn);
    void releaseFields(std::vector<FLFieldUse>);
    void releaseAll();
    void holdFieldsOfText();
    bool isInRunningTotalRing();
    void releaseHeldFields();
    void dropField(const RDFieldDefinition&);
    template <typename T>
    KTCode evaluateAs(RDValueType, const RDEvaluation&, T& value);

    void setUsesNonLocalVariables(bool uses) { m_found.usesNonLocalVariables = uses; }
    void setResultKind(RDResultKind kind) { m_purpose.resultKind = kind; }
    void setStoredText(KTString);
    KTCode storeReferences(KTRecordArchive&) const;
    KTCode loadReferences(KTRecordArchive&);

    KTString m_text;
    FLSyntax m_syntax = FLSyntax::vortane;
    std::int32_t m_option = 0;
    RDFormulaPurpose m_purpose;
    // The result of the last compile. When the code is discarded, the dependencies and the uses of fields stay until
    // the formula is compiled again.
    FLCompiledFormula m_found;
    // The fields named in a text that doesn't compile. A change to one of them may make it compile.
    std::vector<RDFieldHold<>> m_heldFields;
    bool m_hasFound = false;
    bool m_isCompiled = true;
    bool m_hasWaitingUsers = false; // formulas that lost their code with the old text
    bool m_hasFailedByRing = false;
    bool m_mustBeChecked = false; // though it has code
    struct Surroundings {
        std::uint32_t date = 0;
        std::uint32_t time = 0;
        bool isCaseSensitive = false;
    };
    Surroundings m_compiledFor;
    std::unique_ptr<Knowledge> m_knowledge; // null: others must compile it to know it
    bool m_hasNewParameters = false; // while they make it compile again
    FLFormulaResult m_result;
    std::optional<double> m_fixedResult; // in place of the computed one; hundredths
};

// A formula of the report, a condition of a format, and all other formulas but custom functions.
class RDFormulaFieldDefinition final : public RDFormulaFieldDefinitionBase {
public:
    static constexpr RDFieldKind kindCode = RDFieldKind::formula;

    using RDFormulaFieldDefinitionBase::RDFormulaFieldDefinitionBase;

    RDFieldKind getFieldKindCode() const override { return kindCode; }

    // Returns an unused formula with the same purpose, text and linked field in the same manager, or null for null. A
    // named formula of the report exists only once, so it is returned itself.
    static RDFormulaFieldDefinition* clone(const RDFormulaFieldDefinition*);

    RDFieldDefinition* getLinkedField() const { return m_linkedField.get(); }
    void setLinkedField(RDFieldDefinition* field) { m_linkedField.set(field); }
    bool usesReportAlerts() const { return has(FLDependency::alerts); }

    bool isTemplateField() const override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    KTRecordLayout getLayout() const override { return layout(); }
    std::optional<KTRecordLayout> getPageLayout() const override;
    static KTRecordLayout layout();

protected:
    void onUse(bool isUsed) override;

private:
    RDFieldUse<> m_linkedField {*this};
};
