/*
 * Sets up the objects that a formula engine works with, keeps the print date and time, and gives
 * the answers of an engine without a report around it. The getters in the header dereference what
 * `initialize` creates, so it has to run first. The print date and time are taken from the clock
 * when first asked for, unless they were set before. The remaining methods mostly answer with
 * `notImplemented` or null, and a derived class overrides those for which it has data.
 */
#include "formulas/base/FLFormulaInterface.h"

#include "formulas/base/FLFormulaCompiler.h"
#include "formulas/base/FLFormulaEvaluator.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLUserFunctionManager.h"
#include "ktlib/calendar/KTCalendar.h"
#include "messages/ktlib.h"

// Constructor and destructor are defined here because the members are `std::unique_ptr`s to
// classes that the header only declares; destroying them needs the full types.
FLFormulaInterface::FLFormulaInterface() = default;
FLFormulaInterface::~FLFormulaInterface() = default;

KTCode FLFormulaInterface::initialize(bool threadSafe)
{
    m_variables = std::make_unique<FLFormulaVariableManager>(*this);
    m_userFunctions = std::make_unique<FLUserFunctionManager>();
    // If this fails, the compiler and the evaluator aren't created, and their getters must not be
    // used.
    TRY(m_userFunctions->initialize(threadSafe));
    m_compiler = std::make_unique<FLFormulaCompiler>(*this);
    m_evaluator = std::make_unique<FLFormulaEvaluator>(*this);
    return success;
}

FLUserFunctionManager& FLFormulaInterface::getUserFunctions()
{
    // The shared manager wins even if our own holds functions; those stay reachable through
    // `getUserFunctionManager`.
    FLUserFunctionManager* shared = getSharedUserFunctionManager();
    return shared ? *shared : *m_userFunctions;
}

// --- The clock

void FLFormulaInterface::setPrintDateTime(std::uint32_t date, std::uint32_t time)
{
    m_printDate = date;
    m_printTime = time;
}

std::int32_t FLFormulaInterface::getPrintDate()
{
    // Only the missing half is filled. If a date was set together with `notFetched` as the time,
    // the date stays and just the time comes from the clock.
    if (m_printDate == notFetched || m_printTime == notFetched) {
        KTDate today = noDate;
        KTTime now = noTime;
        GetToday(today, now);
        if (m_printDate == notFetched)
            m_printDate = static_cast<std::uint32_t>(today);
        if (m_printTime == notFetched)
            m_printTime = static_cast<std::uint32_t>(now);
    }
    return static_cast<std::int32_t>(m_printDate);
}

std::int32_t FLFormulaInterface::getPrintTime()
{
    getPrintDate(); // both come from the same reading of the clock
    return static_cast<std::int32_t>(m_printTime);
}

// --- Nothing is known here.

KTResult<FLField*> FLFormulaInterface::findFieldByName(std::u16string_view) { return codes::notImplemented; }
KTResult<FLField*> FLFormulaInterface::getSummaryField(const FLSummaryRequest&) { return codes::notImplemented; }
KTResult<FLField*> FLFormulaInterface::getSpecialVarField(int) { return codes::notImplemented; }
KTResult<FLField*> FLFormulaInterface::getGroupNameField(int, RDAreaPair*) { return codes::notImplemented; }

RDAreaPair* FLFormulaInterface::findGroupAreaPair(FLField&, std::optional<std::uint32_t>) { return nullptr; }
KTResult<std::uint16_t> FLFormulaInterface::getAreaPairLevel(RDAreaPair*) { return codes::notImplemented; }

KTCode FLFormulaInterface::getFieldBytes(FLRecord, FLField&, const void*& bytes, KTRef<FLDataValue>&)
{
    // Null bytes alone mean a null value, so the returned code is what tells a failure apart from
    // that.
    bytes = nullptr;
    return codes::notImplemented;
}

KTCode FLFormulaInterface::getFieldValues(FLRecord, FLField&, FLFieldValues&) { return codes::notImplemented; }
KTResult<std::uint16_t> FLFormulaInterface::getDrillDownGroupLevel() { return codes::notImplemented; }
KTResult<std::int32_t> FLFormulaInterface::getHierarchyLevel(std::int32_t) { return codes::notImplemented; }
KTResult<std::int32_t> FLFormulaInterface::countHierarchicalChildren(std::int32_t) { return codes::notImplemented; }

// Unlike its neighbours this one succeeds, and any name counts as a string.
bool FLFormulaInterface::getGridValueType(KTObject*, std::u16string_view, RDValueType& out)
{
    out = RDValueType::string;
    return true;
}

KTCode FLFormulaInterface::getNextBusinessDays(std::int32_t, std::int32_t, std::vector<std::int32_t>&)
{
    return codes::notImplemented;
}

KTResult<bool> FLFormulaInterface::isBusinessDay(std::int32_t) { return codes::notImplemented; }
KTCode FLFormulaInterface::checkNewCustomFunctionName(std::u16string_view) { return codes::notImplemented; }

// --- Names of formulas that belong to a property

KTString getSelectionFormulaName(FLFormulaKind kind)
{
    switch (kind) {
    case FLFormulaKind::recordSelection:
        return u"Record Selection";
    case FLFormulaKind::groupSelection:
        return u"Group Selection";
    case FLFormulaKind::recordSearch:
        return u"Record Search";
    case FLFormulaKind::groupSearch:
        return u"Group Search";
    case FLFormulaKind::runningTotalCondition:
        return u"Running Total Condition Formula";
    case FLFormulaKind::topNValue:
        return u"TopN/Percentage Value Formula";
    case FLFormulaKind::groupSortOrder:
        return u"Group Sort Order Formula";
    // The empty text tells the caller that the kind has no fixed name.
    default: // also numbers that are none of these
        return {};
    }
}
