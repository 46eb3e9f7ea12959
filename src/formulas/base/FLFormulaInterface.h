#pragma once

#include "formulas/base/FLField.h"
#include "formulas/base/FLFormula.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/objects/KTObject.h"
#include "values/RDFormattingKind.h"

class FLFormulaCompiler;
class FLFormulaEvaluator;
class FLFormulaVariableManager;
class FLFormulaVariableValueSet;
class FLUserFunctionManager;
class RDAreaPair;

// The values of a field that holds several, or ranges. Ranges come in pairs, with one byte of flags for each.
struct FLFieldValues {
    std::vector<KTRef<FLDataValue>> values;
    std::vector<std::uint8_t> flags;
};

// The row and column values of a cross-tab cell, for the formulas that format it.
class FLGridContext {
public:
    virtual FLDataValue* findValue(std::u16string_view rowOrColumnName) = 0;

protected:
    ~FLGridContext() = default;
};

enum class FLRecord : std::uint8_t { previous, current, next };

// The summary that a formula asks for by a call such as Sum.
struct FLSummaryRequest {
    RDAreaPair* group = nullptr; // null: the whole report
    FLField* field = nullptr;
    std::uint16_t operation = 0;
    FLField* secondField = nullptr;
    std::int32_t parameter = 0; // N or P
    RDAreaPair* outerGroup = nullptr; // of a percentage
    bool isPercentage = false;
};

// The formula engine's only access to its surroundings: fields, records, groups, alerts, the calendar and the
// clock. This base class finds nothing, which is enough for formulas that use no fields.
class FLFormulaInterface : public KTObject {
public:
    FLFormulaInterface();
    ~FLFormulaInterface() override;

    KTCode initialize(bool threadSafe);

    FLFormulaVariableManager& getVariableManager() const { return *m_variables; }
    FLFormulaCompiler& getCompiler() const { return *m_compiler; }
    FLFormulaEvaluator& getEvaluator() const { return *m_evaluator; }
    FLUserFunctionManager& getUserFunctionManager() const { return *m_userFunctions; }
    FLUserFunctionManager& getUserFunctions(); // those that formulas may call: of the main report, else our own

    // These return the main report's objects, or null if this is the main report.
    virtual FLFormulaVariableManager* getSharedVariableManager() { return nullptr; }
    virtual FLUserFunctionManager* getSharedUserFunctionManager() { return nullptr; }
    virtual FLFormulaVariableValueSet* getVariableValueSet() { return nullptr; }
    virtual FLFormulaVariableValueSet* getEvaluationOwner() { return nullptr; }

    // The print date and time are read from the clock once and then kept, so that all formulas see the same instant.
    static constexpr std::uint32_t notFetched = 0xFFFFFFFF;
    void setPrintDateTime(std::uint32_t date, std::uint32_t time);
    std::int32_t getPrintDate();
    std::int32_t getPrintTime();
    // The day on which a text such as "5 March" or "6/30/30" is read.
    virtual std::int32_t getDayOfRun() { return getPrintDate(); }

    // Fields. The name is the text between the braces; "!" and a name asks for a custom function.
    virtual bool visitFields(const std::function<bool(FLField&)>&) { return false; }
    virtual KTResult<FLField*> findFieldByName(std::u16string_view name);
    virtual FLAlert* findAlert(std::u16string_view) { return nullptr; }
    virtual KTResult<FLField*> getSummaryField(const FLSummaryRequest&);
    virtual KTResult<FLField*> getSpecialVarField(int kind);
    virtual KTResult<FLField*> getGroupNameField(int groupKind, RDAreaPair* group);

    // Groups
    virtual RDAreaPair* getPageAreaPair() { return nullptr; }
    // Finds the group on the field with the given condition (monthly, every Yes), or with any condition if none is
    // given.
    virtual RDAreaPair* findGroupAreaPair(FLField& field, std::optional<std::uint32_t> condition);
    virtual KTResult<std::uint16_t> getAreaPairLevel(RDAreaPair*);
    virtual bool isEvaluatedWithin(FLField&, FLFormula&) { return false; }
    virtual bool isEvaluatedWithinList(FLField&, FLFormula&) { return false; }
    virtual std::optional<std::uint32_t> findDateGroupCondition(std::u16string_view) { return {}; }
    virtual std::optional<std::uint32_t> findTimeGroupCondition(std::u16string_view) { return {}; }
    virtual std::optional<std::uint32_t> findDateTimeGroupCondition(std::u16string_view) { return {}; }
    virtual std::optional<std::uint32_t> findBooleanGroupCondition(std::u16string_view) { return {}; }
    virtual bool isDefinitionFlagClear() { return false; }
    virtual bool hasContextUnlessDocumentFlag(bool) { return false; }
    virtual bool hasContextAndFlag(bool) { return false; }

    // The record that is evaluated and its neighbours. A null value is not an error: `bytes` is set to null.
    // The bytes are laid out as those of an FLDataValue. They stay valid as long as the holder, or until the next call
    // if the holder is left empty. That saves implementations an object for each value.
    virtual KTCode getFieldBytes(FLRecord, FLField&, const void*& bytes, KTRef<FLDataValue>& holder);
    virtual KTCode getFieldValues(FLRecord, FLField&, FLFieldValues& out);
    // The same list as long as the values are the same; null for fields that aren't parameters.
    virtual const FLFieldValues* findParameterValues(FLField&) { return nullptr; }
    virtual bool isCancelled() { return false; } // the job that needs the formula; loops ask this
    virtual bool isInRepeatedGroupHeader() { return false; }
    virtual bool isOnFirstRecord() { return false; }
    virtual bool isOnLastRecord() { return false; }
    virtual KTResult<std::uint16_t> getDrillDownGroupLevel();
    virtual KTResult<std::int32_t> getHierarchyLevel(std::int32_t groupingLevel);
    virtual KTResult<std::int32_t> countHierarchicalChildren(std::int32_t groupLevel);
    virtual void* getCurrentValueHolder() { return nullptr; } // the run, for user-function libraries

    // Cells of cross-tabs
    virtual bool getGridValueType(KTObject* formulaOwner, std::u16string_view name, RDValueType& out);
    virtual FLDataValue* findGridValue(FLGridContext*, std::u16string_view) { return nullptr; }

    virtual bool hasBusinessCalendar() { return false; }
    virtual KTCode getNextBusinessDays(std::int32_t start, std::int32_t count, std::vector<std::int32_t>& out);
    virtual KTResult<bool> isBusinessDay(std::int32_t date);

    virtual KTCode checkNewCustomFunctionName(std::u16string_view name);

private:
    std::unique_ptr<FLFormulaVariableManager> m_variables;
    std::unique_ptr<FLUserFunctionManager> m_userFunctions;
    std::unique_ptr<FLFormulaCompiler> m_compiler;
    std::unique_ptr<FLFormulaEvaluator> m_evaluator;
    std::uint32_t m_printDate = notFetched;
    std::uint32_t m_printTime = notFetched;
};

// Returns the name of a selection formula or a similar report-level formula, or an empty text for other kinds.
KTString getSelectionFormulaName(FLFormulaKind);
