#pragma once

#include "formulas/base/FLCode.h"
#include "formulas/base/FLField.h"
#include "ktlib/base/KTCode.h"
#include "ktlib/objects/Forward.h"
#include "ktlib/objects/KTRef.h"

#include <bitset>

class FLCustomFunctionPrototype;
class FLFormulaVariable;
struct FLNode;

// The interface through which formulas access a report alert.
class FLAlert {
public:
    virtual void addRef() = 0;
    virtual void release() = 0;
    virtual KTString getName() const = 0;
    virtual bool isEnabled() const = 0;
    virtual KTString getDefaultMessage() const = 0;
    virtual FLField* getConditionFormula() const = 0; // null or a formula
    virtual FLField* getMessageFormula() const = 0;

protected:
    ~FLAlert() = default;
};

// The result of a successful compilation. A failed compilation produces none.
struct FLCompiledFormula {
    FLCode code;
    RDValueType valueType = RDValueType::number;
    std::uint32_t valueSize = 0;
    std::bitset<dependencyCount> dependencies; // by FLDependency
    std::vector<FLFieldUse> fields; // each once
    std::vector<FLFormulaVariable*> variables; // each once; they live in the report's variable manager
    std::vector<KTRef<FLAlert>> alerts;
    std::vector<std::uint16_t> userFunctions;
    bool usesNonLocalVariables = false;
    bool usesSharedVariables = false;
    std::shared_ptr<FLCustomFunctionPrototype> prototype; // of custom functions

    bool has(FLDependency dependency) const { return dependencies[static_cast<std::size_t>(dependency)]; }
    void add(FLDependency dependency) { dependencies.set(static_cast<std::size_t>(dependency)); }
    FLFieldTime getEvaluationTime() const;
};

// The last result of a formula in the layout of its value type.
struct FLFormulaResult {
    bool isPresent = false; // false: null
    std::vector<std::byte> bytes;
};

// The interface through which the compiler and the evaluator access a formula definition.
class FLFormula {
public:
    virtual FLField& asField() = 0;

    virtual const KTString& getFormulaText() const = 0;
    virtual FLSyntax getSyntax() const = 0;
    virtual FLFormulaKind getFormulaKind() const = 0;
    virtual KTString getName() const = 0;
    virtual FLField* getFormattedField() const { return nullptr; } // formulas that format a field
    virtual KTObject* getOwnerObject() const { return nullptr; } // handed back to the interface
    virtual bool convertsNulls() const { return false; } // null field values read as the default of their type
    virtual bool isHighlighting() const { return false; } // a chain of conditions, each of which may lack its value
    virtual bool keepsParametersOpen() const { return false; } // values of parameters are not folded in
    // If true, values that are known before records are read may be folded into the code.
    virtual bool isCompiledForEachRun() const { return false; }

    // Is called with the checked tree before constants are folded, so that a formula field can record what it uses.
    virtual KTCode examineTree(const FLNode&) { return {}; }

    // Returns null while the formula is not compiled. An unused formula may drop its code at once.
    virtual const FLCompiledFormula* getCompiled() const = 0;
    // What other formulas need to know of this one: its type and its dependencies. These may be known without code.
    virtual const FLCompiledFormula* getKnown() const { return getCompiled(); }
    virtual void setCompiled(FLCompiledFormula) = 0;
    virtual void discardCompiledState() = 0;
    virtual void setValueType(RDValueType, std::uint32_t size) = 0;

    virtual FLFormulaResult& getResult() = 0;

protected:
    ~FLFormula() = default;
};
