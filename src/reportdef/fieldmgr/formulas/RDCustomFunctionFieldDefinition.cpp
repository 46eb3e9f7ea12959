/*
 * Keeps the descriptions of a custom function's arguments in step with its compiled prototype.
 * Each compile passes through setCompiled, which copies the prototype and matches the former
 * descriptions to the new arguments before the base class takes over. The texts exist twice:
 * m_info holds what is stored, and m_arguments adds the name and type by which the next compile
 * recognizes an argument. Only m_info goes into the record.
 */
#include "reportdef/fieldmgr/formulas/RDCustomFunctionFieldDefinition.h"

#include "ktlib/archive/RecordType.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/report/RDRecordFields.h"

RDCustomFunctionFieldDefinition::RDCustomFunctionFieldDefinition(RDFieldManager* manager, const KTString& name)
    : RDFormulaFieldDefinitionBase(manager, name, {.kind = FLFormulaKind::customFunction})
{
}

void RDCustomFunctionFieldDefinition::setCompiled(FLCompiledFormula compiled)
{
    m_prototype = clonePrototype(compiled.prototype.get()); // the trees use other functions
    matchArguments(); // before the dependents are notified
    RDFormulaFieldDefinitionBase::setCompiled(std::move(compiled));
}

const FLCustomFunctionPrototype* RDCustomFunctionFieldDefinition::getPrototype()
{
    // Dropped first, so that a failed compile gives null and not the prototype of an earlier one.
    if (!getCompiled()) {
        m_prototype.reset();
        (void)check(); // an error stays with the function
    }
    return m_prototype.get();
}

// --- Descriptions of the arguments

static RDCustomFunctionArgumentInfo describe(
    std::size_t position, const FLCustomFunctionArgument& argument, RDCustomFunctionArgument told)
{
    return {static_cast<std::uint16_t>(position), argument.name, argument.type, std::move(told.description),
        std::move(told.texts)};
}

void RDCustomFunctionFieldDefinition::setInfo(RDCustomFunctionInfo info)
{
    // Has to come before m_info is replaced: a compile started here runs matchArguments, which
    // would rearrange the new descriptions by the old arguments.
    const FLCustomFunctionPrototype* prototype = getPrototype();
    m_info = std::move(info);
    m_arguments.clear();
    if (!prototype)
        return;
    // Descriptions beyond the last argument are dropped and lacking ones are blank: two
    // descriptions for three arguments leave the third empty.
    m_info.arguments.resize(prototype->arguments.size());
    for (std::size_t i = 0; i < m_info.arguments.size(); ++i)
        m_arguments.push_back(describe(i, prototype->arguments[i], m_info.arguments[i]));
}

void RDCustomFunctionFieldDefinition::matchArguments()
{
    // Without a prototype the descriptions stay as they are, ready for a later compile.
    if (!m_prototype)
        return;
    auto isSame = [](const auto& a, const auto& b) { return a.type == b.type && a.name.equalsNoCase(b.name); };
    const std::vector<FLCustomFunctionArgument>& arguments = m_prototype->arguments;
    std::vector<RDCustomFunctionArgumentInfo> former = std::exchange(m_arguments, {});
    std::vector<RDCustomFunctionArgument> told = std::exchange(m_info.arguments, {});
    // After loading there are descriptions but no names to match, so they are taken by position,
    // provided that the counts agree.
    const bool isFirstCompile = former.empty() && told.size() == arguments.size();

    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const FLCustomFunctionArgument& argument = arguments[i];
        auto match = std::ranges::find_if(former, [&](auto& one) { return isSame(one, argument); });
        // A rename is assumed if the argument at the same place had the same type and its old name
        // is gone. When (a, b) becomes (a, c) with types unchanged, c takes the texts of b. When
        // (a) becomes (x, a), x stays blank, since a still exists and is matched by name.
        const bool wasRenamed = match == former.end() && i < former.size() && former[i].type == argument.type
            && std::ranges::none_of(arguments, [&](auto& other) { return isSame(other, former[i]); });
        if (wasRenamed)
            match = former.begin() + static_cast<std::ptrdiff_t>(i);

        RDCustomFunctionArgument& kept = m_info.arguments.emplace_back();
        if (match != former.end())
            kept = {match->description, match->defaultValues};
        else if (isFirstCompile)
            kept = std::move(told[i]);
        m_arguments.push_back(describe(i, argument, kept));
    }
}

// --- Storage

using Arguments = std::vector<RDCustomFunctionArgument>;

static constexpr KTRecordKind descriptionsKind {
    .store =
        [](KTRecordArchive& archive, const void* value) {
            const Arguments& arguments = *static_cast<const Arguments*>(value);
            TRY(storeCount(archive, arguments.size(), UINT16_MAX));
            for (const RDCustomFunctionArgument& argument : arguments)
                TRY(archive.store(argument.description));
            return success;
        },
    .load =
        [](KTRecordArchive& archive, void* value) {
            std::uint16_t count = 0;
            TRY(archive.loadCount(count, sizeof(std::uint32_t)));
            Arguments& arguments = *static_cast<Arguments*>(value);
            // Sets the number of arguments, on which the loading of the texts relies.
            arguments.assign(count, {});
            for (RDCustomFunctionArgument& argument : arguments)
                TRY(archive.load(argument.description));
            return success;
        },
    .dump =
        [](KTString& out, const void* value) {
            for (const RDCustomFunctionArgument& argument : *static_cast<const Arguments*>(value)) {
                dumpValue(out, argument.description);
                out += u" ";
            }
        },
};

static constexpr KTRecordKind textsKind {
    .store =
        [](KTRecordArchive& archive, const void* value) {
            for (const RDCustomFunctionArgument& argument : *static_cast<const Arguments*>(value))
                TRY(storeValue<std::uint16_t>(archive, argument.texts));
            return success;
        },
    .load =
        [](KTRecordArchive& archive, void* value) {
            // No count of arguments is stored here: the list already has its size from
            // descriptionsKind. If the record ends early, the remaining arguments keep empty
            // texts.
            for (RDCustomFunctionArgument& argument : *static_cast<Arguments*>(value)) {
                if (archive.getNBytesLeftInRecord() > 0)
                    TRY(loadValue<std::uint16_t>(archive, argument.texts));
            }
            return success;
        },
    .dump =
        [](KTString& out, const void* value) {
            for (const RDCustomFunctionArgument& argument : *static_cast<const Arguments*>(value)) {
                dumpValue(out, argument.texts);
                out += u"; ";
            }
        },
};

template <auto member, const KTRecordKind& kind>
constexpr KTRecordField RDCustomFunctionFieldDefinition::ofInfo(const char* name)
{
    // The pointer must be that of the complete field object, since a cast from void* adjusts
    // nothing.
    return {name, &kind, [](void* function) -> void* {
                return &(static_cast<RDCustomFunctionFieldDefinition*>(function)->m_info.*member);
            }};
}

KTRecordLayout RDCustomFunctionFieldDefinition::layout()
{
    using Function = RDCustomFunctionFieldDefinition;
    using Info = RDCustomFunctionInfo;
    // The arguments appear twice with different kinds, and "arguments" has to stay ahead of
    // "texts", which fills the list that the former creates.
    static constexpr KTRecordField fields[] = {
        baseRecord<Function, RDFormulaFieldDefinitionBase>("formula"),
        ofInfo<&Info::name>("name"),
        ofInfo<&Info::code>("code"),
        ofInfo<&Info::isExposedInExperts>("isExposedInExperts"),
        ofInfo<&Info::isLinked>("isLinked"),
        ofInfo<&Info::category>("category"),
        ofInfo<&Info::author>("author"),
        reservedText(),
        ofInfo<&Info::synopsis>("synopsis"),
        ofInfo<&Info::helpText>("helpText"),
        ofInfo<&Info::arguments, descriptionsKind>("arguments"),
        ofInfo<&Info::isEdited>("isEdited"),
        ofInfo<&Info::arguments, textsKind>("texts"),
    };
    return {.type = RecordType::customFunctionField, .level = 4, .fields = fields};
}
