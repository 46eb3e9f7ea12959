#pragma once

#include "formulas/base/FLFormulaVariable.h"
#include "print/datasource/context/DSDataContext.h"

class PFSimplifiedSelection;

// Makes a record the current one of a context, and puts the former records back afterwards.
class DSRecordVisit {
public:
    DSRecordVisit(DSDataContext&, SRRecord* current, SRRecord* previous = nullptr, SRRecord* next = nullptr);
    DSRecordVisit(const DSRecordVisit&) = delete;
    DSRecordVisit& operator=(const DSRecordVisit&) = delete;
    ~DSRecordVisit() { exchange(); }

private:
    void exchange();

    DSDataContext& m_context;
    KTRef<SRRecord> m_previous;
    KTRef<SRRecord> m_current;
    KTRef<SRRecord> m_next;
};

// Evaluates formulas for a data source, and keeps their variables. Reading and printing have variables of their own,
// because a one-pass run does both by turns.
class DSFormulaContexts {
public:
    using Kind = FLFormulaVariableValueSet::Kind;
    using Variables = KTRef<FLFormulaVariableValueSet>;

    explicit DSFormulaContexts(DSDataSource&);
    DSFormulaContexts(const DSFormulaContexts&) = delete;
    DSFormulaContexts& operator=(const DSFormulaContexts&) = delete;
    ~DSFormulaContexts(); // subreports mustn't go on with the variables

    // Both are made on first use.
    DSDataContext& getReadingContext(); // knows the constants and the parameters
    DSDataContext& getVisitingContext(); // for formulas on records that no data context holds
    void releaseReadingContext(); // unless its variables have values
    std::size_t getCount() const; // of the contexts that there are

    // --- Evaluating
    static KTResult<const void*> evaluateIn(FLRecordContext&, RDFormulaFieldDefinition&); // null for no value
    // Evaluates a condition, such as a search formula, for any record. The neighbours may be null.
    KTResult<bool> evaluateWithNeighbours(RDFormulaFieldDefinition&, SRRecord&, SRRecord* previous, SRRecord* next);

    // --- Variables. The state of user-function libraries is saved and restored with them.
    FLFormulaVariableValueSet& getReadingVariables();
    const Variables& getPrintingVariables() const { return m_printingVariables; }
    Variables makeVariables() const;
    KTResult<Variables> captureVariables(
        const FLFormulaVariableValueSet&, Kind, const std::vector<FLFormulaVariable*>* only = nullptr);
    KTResult<Variables> captureReadingVariables();
    KTCode restoreVariables(FLFormulaVariableValueSet&, const FLFormulaVariableValueSet* values);

    // --- Packing
    Variables findReadingVariables() const; // null when there is no context for them
    void unpack(Variables printing, Variables reading); // the second may be null

private:
    DSDataSource& m_source;
    Variables m_printingVariables;
    KTRef<DSDataContext> m_readingContext;
    KTRef<DSDataContext> m_visitingContext;
};

KTResult<bool> testCondition(RDFormulaFieldDefinition&, FLRecordContext&, PFSimplifiedSelection* forRun = nullptr);
