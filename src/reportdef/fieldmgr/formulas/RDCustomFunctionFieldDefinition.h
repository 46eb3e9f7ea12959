#pragma once

#include "formulas/base/FLCustomFunctionPrototype.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

// The description of an argument, apart from its name and type.
struct RDCustomFunctionArgument {
    KTString description;
    std::vector<KTString> texts; // to choose from
    bool operator==(const RDCustomFunctionArgument&) const = default;
};

// The description of a custom function. The repository of shared functions fills it in, and the report keeps it.
struct RDCustomFunctionInfo {
    KTString name; // its identifier in the repository
    std::int32_t code = 0;
    bool isExposedInExperts = true;
    bool isLinked = false; // linked to the repository, when there is a name
    bool isEdited = true; // cleared when it is loaded from the repository
    KTString category;
    KTString author;
    KTString synopsis;
    KTString helpText;
    std::vector<RDCustomFunctionArgument> arguments;
    bool operator==(const RDCustomFunctionInfo&) const = default;
};

// A formula that others call by name. It has no value of its own and is never shown.
class RDCustomFunctionFieldDefinition final : public RDFormulaFieldDefinitionBase {
public:
    static constexpr RDFieldKind kindCode = RDFieldKind::customFunction;

    RDCustomFunctionFieldDefinition(RDFieldManager*, const KTString& name);

    RDFieldKind getFieldKindCode() const override { return kindCode; }

    const RDCustomFunctionInfo& getInfo() const { return m_info; }
    // One for each argument of the compiled function, in its order. An argument keeps its texts when it keeps its name,
    // or its place and type.
    std::span<const RDCustomFunctionArgumentInfo> getArguments() const { return m_arguments; }

    bool isConstant() const override { return false; }
    bool isRecurring() const override { return false; }
    bool isPrintTime() const override { return false; }
    FLFieldKind getFieldKind() const override { return FLFieldKind::customFunction; }
    KTString getDisplayName() const override { return RDFieldDefinition::getName(); }
    KTString getLookupName() const override { return RDFieldDefinition::getName(); }
    void setCompiled(FLCompiledFormula) override;

    KTRecordLayout getLayout() const override { return layout(); }
    static KTRecordLayout layout();

    // --- For designers
    void copyFrom(const RDCustomFunctionFieldDefinition&); // a function of the same name in another report
    void setInfo(RDCustomFunctionInfo);
    // Compiles the function if it has no code yet. Returns null when that fails.
    const FLCustomFunctionPrototype* getPrototype();

protected:
    bool reportsUseChanges() const override { return false; }
    Ref<KTProxy> createProxy() override { return nullptr; }

private:
    void matchArguments();
    template <auto member, const KTRecordKind& kind = storedKind<KTMemberType<member>, KTMemberType<member>>>
    static constexpr KTRecordField ofInfo(const char* name);

    std::unique_ptr<const FLCustomFunctionPrototype> m_prototype; // of the last compile
    RDCustomFunctionInfo m_info;
    std::vector<RDCustomFunctionArgumentInfo> m_arguments;
};
