/*
 * Answers what formulas ask about their report by passing the question to the current
 * FLRecordContext, and gives neutral answers while none is set. Variables are stored and loaded
 * through a record layout around the variable manager, and shared variables and functions come
 * from the main report. Group conditions, the business calendar and the check of new function
 * names work without a context.
 */
#include "formulas/report/FLReportInterface.h"

#include "formulas/functions/RDBusinessCalendar.h"
#include "formulas/parser/FLKeywords.h"
#include "formulas/report/FLGroupConditions.h"
#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/formulas.h"
#include "messages/ktlib.h"

FLReportInterface::FLReportInterface()
    : m_ownVariables(new FLFormulaVariableValueSet(FLFormulaVariableValueSet::Kind::interfaceDefault))
{
}

// --- Variables

// Only brackets around the records of the variables.

static KTRecordLayout layout()
{
    // Static, because the layout that is returned still refers to it after the function ends.
    static constexpr KTRecordKind variables {
        .store =
            [](KTRecordArchive& archive, const void* manager) {
                return static_cast<const FLFormulaVariableManager*>(manager)->storeVariables(archive);
            },
        .load = [](KTRecordArchive& archive,
                    void* manager) { return static_cast<FLFormulaVariableManager*>(manager)->loadVariables(archive); },
        .dump =
            [](KTString& out, const void* manager) {
                auto& variables = *static_cast<const FLFormulaVariableManager*>(manager);
                for (std::uint16_t i = 0; i < variables.getVariableCount(true); ++i)
                    out += variables.getNthVariable(i, true)->getName() + u" ";
            }};
    // The manager travels as an untyped pointer and is its own single part, so it comes back
    // unchanged. The casts above count on store() and load() passing exactly an
    // FLFormulaVariableManager.
    static constexpr KTRecordField parts[] = {{"variables", &variables, [](void* manager) { return manager; }}};
    return {.type = RecordType::formulaInterface, .level = 0, .parts = parts, .end = RecordType::endOfFormulaInterface};
}

KTCode FLReportInterface::store(KTRecordArchive& archive)
{
    return storeRecord(archive, layout(), &getVariableManager());
}

KTCode FLReportInterface::load(KTRecordArchive& archive, bool threadSafe)
{
    // Initialising comes first, so that the records are read into the variable manager of an
    // initialised interface.
    TRY(initialize(threadSafe));
    return loadRecord(archive, layout(), &getVariableManager());
}

FLFormulaVariableManager* FLReportInterface::getSharedVariableManager()
{
    FLFormulaInterface* main = getMainReport();
    return main ? &main->getVariableManager() : nullptr;
}

FLUserFunctionManager* FLReportInterface::getSharedUserFunctionManager()
{
    FLFormulaInterface* main = getMainReport();
    return main ? &main->getUserFunctionManager() : nullptr;
}

FLFormulaVariableValueSet* FLReportInterface::getVariableValueSet()
{
    // With a context its set is returned even if it is null; the own set stands in just for a
    // missing context.
    return m_context ? m_context->getVariableValueSet() : m_ownVariables.get();
}

// --- Conditions of groups, by their index

std::optional<std::uint32_t> FLReportInterface::findDateGroupCondition(std::u16string_view name)
{
    return findGroupCondition(RDValueType::date, name);
}

std::optional<std::uint32_t> FLReportInterface::findTimeGroupCondition(std::u16string_view name)
{
    return findGroupCondition(RDValueType::time, name);
}

std::optional<std::uint32_t> FLReportInterface::findDateTimeGroupCondition(std::u16string_view name)
{
    return findGroupCondition(RDValueType::dateTime, name);
}

std::optional<std::uint32_t> FLReportInterface::findBooleanGroupCondition(std::u16string_view name)
{
    return findGroupCondition(RDValueType::boolean, name);
}

// --- Records

KTCode FLReportInterface::getFieldBytes(FLRecord record, FLField& field, const void*& bytes, KTRef<FLDataValue>& holder)
{
    // Cleared first, so that success without a context reads as no value and not as the bytes of
    // an earlier field.
    bytes = nullptr;
    return m_context ? m_context->getFieldBytes(record, field, bytes, holder) : success;
}

KTCode FLReportInterface::getFieldValues(FLRecord record, FLField& field, FLFieldValues& out)
{
    // Without the clearing, an object that is used again would keep the values of an earlier
    // record when no context is set.
    out.values.clear();
    out.flags.clear();
    return m_context ? m_context->getFieldValues(record, field, out) : success;
}

KTResult<std::uint16_t> FLReportInterface::getDrillDownGroupLevel()
{
    return m_context ? m_context->getDrillDownGroupLevel() : std::uint16_t {0};
}

KTResult<std::int32_t> FLReportInterface::getHierarchyLevel(std::int32_t groupingLevel)
{
    // Levels count from 1, so 0 and below never reach the context and give -1, as if none were
    // set.
    return m_context && groupingLevel > 0 ? m_context->getHierarchyLevel(groupingLevel) : -1;
}

KTResult<std::int32_t> FLReportInterface::countHierarchicalChildren(std::int32_t groupLevel)
{
    return m_context && groupLevel > 0 ? m_context->countHierarchicalChildren(groupLevel) : -1;
}

FLDataValue* FLReportInterface::findGridValue(FLGridContext* grid, std::u16string_view name)
{
    return grid ? grid->findValue(name) : nullptr;
}

// --- The business calendar

KTCode FLReportInterface::getNextBusinessDays(std::int32_t start, std::int32_t count, std::vector<std::int32_t>& out)
{
    const RDBusinessCalendar* calendar = getBusinessCalendar();
    // Without a calendar, out stays as it was, so callers must look at the code before they read
    // it.
    if (!calendar)
        return KTRStoreError(codes::versionMismatch);
    out = calendar->getBusinessDays(start, count);
    return success;
}

KTResult<bool> FLReportInterface::isBusinessDay(std::int32_t date)
{
    const RDBusinessCalendar* calendar = getBusinessCalendar();
    // A missing calendar and a date for which the calendar has no answer lead to the same error.
    std::optional<bool> answer = calendar ? calendar->isBusinessDay(date) : std::nullopt;
    if (!answer)
        return KTRStoreError(codes::versionMismatch);
    return *answer;
}

// --- Names

KTCode FLReportInterface::checkNewCustomFunctionName(std::u16string_view name)
{
    if (name.empty())
        return KTRStoreError(codes::customFunctionNameEmpty);
    // Custom functions are looked up among the fields with "!" before their name. A failed lookup
    // counts as no such function, and the later checks still run.
    auto function = findFieldByName(u"!" + std::u16string(name));
    if (function.succeeded() && *function)
        return KTRStoreError(codes::customFunctionExists);
    if (!isValidName(name))
        return KTRStoreError(codes::customFunctionNameInvalid);
    if (isReservedName(name, getUserFunctions()))
        return KTRStoreError(codes::customFunctionNameReserved, {}, name);
    if (getVariableManager().isGlobalOrSharedName(name))
        return KTRStoreError(codes::customFunctionNameIsVariable, {}, name);
    return success;
}
