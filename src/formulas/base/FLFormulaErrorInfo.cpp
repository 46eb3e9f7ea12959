/*
 * Records formula errors as entries of the thread's error chain, finds them there and shows them.
 * An entry works out its place text when it is made, because the formula may be gone by the time
 * it is read; from then on the formula pointer serves for comparison only. Chains are walked from
 * the newest entry to the oldest, and the entry before another is its cause.
 */
#include "formulas/base/FLFormulaErrorInfo.h"

#include "formulas/base/FLFormula.h"
#include "ktlib/module/KTAlert.h"
#include "messages/formulas.h"

static KTString describePlace(const FLFormula& formula, std::uint32_t textStart, std::uint32_t textEnd)
{
    constexpr std::size_t longest = 200;
    // The conditions of a specified order are known by the member that takes them, not by the formula made of them.
    const bool isOrder = formula.getFormulaKind() == FLFormulaKind::groupOrder;
    const KTString name = isOrder ? KTString(u"SpecifiedGroups") : formula.getName();
    const std::u16string_view text = formula.getFormulaText();
    // Start and length are both clamped to the text: with 10 characters and a span of 8 to 50 the
    // last two are shown, and an end before the start gives an empty piece.
    const std::size_t start = std::min<std::size_t>(textStart, text.size());
    const std::u16string_view piece = text.substr(start, std::max(textEnd, textStart) - textStart);
    if (piece.empty())
        return name.isEmpty() ? KTString() : KTString::fromMessage(codes::formulaPlace, {name});
    const KTString shown = piece.size() > longest ? KTString(piece.substr(0, longest)) + u"..." : KTString(piece);
    return name.isEmpty() ? shown : KTString::fromMessage(codes::formulaTextPlace, {name, shown});
}

FLFormulaErrorInfo::FLFormulaErrorInfo(KTCode code, const FLFormula* formula, std::uint32_t textStart,
    std::uint32_t textEnd, std::shared_ptr<const KTErrorInfo> previous, KTString argument,
    std::source_location location)
    : KTErrorInfo(code, std::move(previous), std::move(argument), location)
    , m_formula(formula)
    , m_textStart(textStart)
    , m_textEnd(textEnd)
    , m_isCustomFunction(formula && formula->getFormulaKind() == FLFormulaKind::customFunction)
    , m_place(formula ? describePlace(*formula, textStart, textEnd) : KTString())
{
}

KTCode recordFormulaError(KTCode code, const FLFormula* formula, std::uint32_t textStart, std::uint32_t textEnd,
    KTCode cause, const KTString& argument, std::vector<FLErrorContextItem> context, std::source_location location)
{
    // A code that reports no failure is handed back unrecorded.
    if (!code.failed())
        return code;
    std::shared_ptr<const KTErrorInfo> previous = cause.failed() ? GetKTErrorChain(cause).getNewest() : nullptr;
    auto entry = std::make_shared<FLFormulaErrorInfo>(
        code, formula, textStart, textEnd, std::move(previous), argument, location);
    // The context is filled in before storing, since the chain holds its entries as const.
    entry->context = std::move(context);
    return KTRStoreError(std::move(entry));
}

static std::shared_ptr<const FLFormulaErrorInfo> asFormulaError(const std::shared_ptr<const KTErrorInfo>& entry)
{
    return std::dynamic_pointer_cast<const FLFormulaErrorInfo>(entry);
}

std::shared_ptr<const FLFormulaErrorInfo> findFormulaErrorInfo(const KTErrorChain& chain, const FLFormula* formula)
{
    std::shared_ptr<const FLFormulaErrorInfo> oldest;
    for (auto entry = chain.getNewest(); entry; entry = entry->getPrevious()) {
        if (auto error = asFormulaError(entry)) {
            // Without a formula this return is never taken, so the walk reaches the end and the
            // oldest entry remains.
            if (formula && error->getFormula() == formula)
                return error;
            oldest = std::move(error);
        }
    }
    return oldest;
}

static KTCode titleOf(KTCode code)
{
    // Each title is the lower bound of its codes, so the list must stay in ascending order: the
    // last title below the code wins.
    KTCode title = codes::parserErrorTitle;
    for (const KTCode next : {codes::compilerErrorTitle, codes::encoderErrorTitle, codes::evaluatorErrorTitle}) {
        if (next.value() < code.value())
            title = next;
    }
    return title;
}

void displayFormulaErrors(const KTErrorChain& chain, const FLFormula* formula)
{
    auto display = [](const KTErrorInfo& entry) { KTAlert(titleOf(entry.getCode()), entry.getText()); };
    for (auto entry = chain.getNewest(); entry; entry = entry->getPrevious()) {
        auto error = asFormulaError(entry);
        if (!error || error->getFormula() != formula)
            continue;
        display(*entry);
        for (;;) {
            auto cause = asFormulaError(entry->getPrevious());
            if (!cause || !cause->isCustomFunctionError())
                break;
            display(*cause);
            // Moving the outer loop's entry along keeps the causes just shown from being visited
            // again.
            entry = cause;
        }
    }
    // The chain is cleared even if no entry matched the formula.
    SetKTErrorChain({});
}
