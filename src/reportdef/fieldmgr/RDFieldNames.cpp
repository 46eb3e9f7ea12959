/*
 * Carries a renaming through the texts of formulas. renameInText walks over the references in
 * braces and asks findOldName which part of each one is the old name; renameInFormulaText puts the
 * changed text back into its formula. renameInFormulas applies this to the formulas of a report,
 * then to table names kept by database fields, and ends with the report's items. Alerts take
 * another path: renameAlertInFormulas picks the formulas that may mention one and sets the texts
 * that the formula module returns.
 */
#include "reportdef/fieldmgr/RDFieldNames.h"

#include "formulas/parser/FLRenaming.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDFormulaFieldDefinition.h"

// --- In texts

static std::u16string_view trimSpace(std::u16string_view text)
{
    static constexpr std::u16string_view space = u" \t\r\n";
    std::size_t first = text.find_first_not_of(space);
    // The result is a view into the caller's buffer, not a copy, since renameInText later computes
    // a position from its address.
    return first == text.npos ? std::u16string_view() : text.substr(first, text.find_last_not_of(space) + 1 - first);
}

// The mark that stands before the name in a reference. A kind without a mark gives an empty text,
// which findOldName takes as no match.
static std::u16string_view prefixOfKind(RDFieldKind kind)
{
    switch (kind) {
    case RDFieldKind::formula:
        return u"@";
    case RDFieldKind::promptingVar:
        return u"?";
    case RDFieldKind::runningTotal:
        return u"#";
    case RDFieldKind::sqlExpression:
        return u"%";
    default:
        return {};
    }
}

// The part of a reference, given without its braces, that is to be replaced; empty for another field.
static std::u16string_view findOldName(std::u16string_view reference, const RDRenaming& renaming)
{
    KTString name(reference);
    std::size_t length = renaming.oldName.view().size();
    if (renaming.isField && renaming.byFormulaName)
        return name.equalsNoCase(renaming.oldName) ? reference : std::u16string_view();

    RDFieldKind kind = renaming.isField ? RDFieldKind::database : static_cast<RDFieldKind>(renaming.kind);
    if (kind != RDFieldKind::database) {
        std::u16string_view prefix = prefixOfKind(kind);
        // With the kind formula and the old name "Total", the reference "@total" matches and
        // "total" is returned, so the mark stays in the text.
        bool isMeant = !prefix.empty() && name.equalsNoCase(prefix + renaming.oldName.string());
        return isMeant ? reference.substr(prefix.size()) : std::u16string_view();
    }
    // A qualified name needs at least one character and a dot besides the old name, so the
    // accesses by index below stay in range. A leading mark means a field of another kind.
    if (reference.size() <= length + 1 || std::u16string_view(u"@?#%!").find(reference[0]) != std::u16string_view::npos)
        return {};
    std::u16string_view part =
        renaming.isField ? reference.substr(reference.size() - length) : reference.substr(0, length);
    // A field name is sought at the end and a table name at the start, each bounded by a dot. In
    // "Orders.Amount" both names have 6 letters, so both cases look at index 6. Without this test
    // "Amount" would also be found in "Orders.NetAmount".
    char16_t neighbour = renaming.isField ? reference[reference.size() - length - 1] : reference[length];
    return neighbour == u'.' && renaming.oldName.equalsNoCase(part) ? part : std::u16string_view();
}

std::optional<KTString> renameInText(const KTString& text, const RDRenaming& renaming)
{
    if (renaming.oldName.isEmpty() || renaming.oldName == renaming.newName)
        return {};
    std::u16string_view all = text;
    KTString result;
    std::size_t done = 0;
    for (std::size_t end = all.find(u'}'); end != all.npos; end = all.find(u'}', end + 1)) {
        std::size_t start = all.rfind(u'{', end); // braces of texts and comments may stand before it
        // A second closing brace, as in "{A.B}}", leads back to an opening brace that was already
        // handled. Going on could give a position before done, and the subtraction below would
        // wrap around.
        if (start == all.npos || start < done)
            continue;
        std::u16string_view found = findOldName(trimSpace(all.substr(start + 1, end - start - 1)), renaming);
        if (found.empty())
            continue;
        auto position = static_cast<std::size_t>(found.data() - all.data());
        result += all.substr(done, position - done);
        result += renaming.newName;
        done = position + found.size();
    }
    // A replaced part lies behind an opening brace, so done is at least 1 after the first
    // replacement.
    if (done == 0)
        return {};
    result += all.substr(done);
    return result;
}

void renameInFormulaText(RDFormulaFieldDefinitionBase& formula, const RDRenaming& renaming)
{
    if (std::optional<KTString> text = renameInText(formula.getText(), renaming))
        formula.setFormulaText(*text, formula.getSyntax());
}

std::int32_t getVendorCode(const KTString& vendor) { return vendor.equalsNoCase(u"PeopleSoft ODBC") ? 1 : 0; }

// --- In the formulas of a report

KTCode RDFieldManager::renameInFormulas(const RDRenaming& renaming)
{
    // By another name than that in formulas a field stands only in items of the definition.
    if (!renaming.isField || renaming.byFormulaName) {
        for (FLFormulaKind kind :
            {FLFormulaKind::recordSelection, FLFormulaKind::groupSelection, FLFormulaKind::reportCondition}) {
            // These formulas belong to the report and are in no field list, so the loop over the
            // formula fields would miss them.
            if (RDFormulaFieldDefinition* formula = m_report ? m_report->getOwnFormula(kind) : nullptr)
                renameInFormulaText(*formula, renaming);
        }
        forEachField(RDFieldKind::formula, Which::all, [&](RDFieldDefinition& formula) {
            renameInFormulaText(static_cast<RDFormulaFieldDefinition&>(formula), renaming);
            return true;
        });
        renameLinkedFields(renaming);
    }
    if (!renaming.isField && renaming.kind == static_cast<std::int32_t>(RDFieldKind::database)) {
        for (auto* field : getFields<RDDatabaseFieldDefinition>()) {
            if (field->getTableName() == renaming.oldName)
                field->setTableName(renaming.newName);
        }
    }
    // Reached for every renaming, also for a field's other name, which skips the formula texts
    // above.
    return m_report ? m_report->renameInItems(renaming) : success;
}

KTCode RDFieldManager::renameAlertInFormulas(const KTString& newName, FLAlert& alert)
{
    if (alert.getName() == newName)
        return success;
    FLReportInterface* formulaInterface = getFormulaInterface();
    if (!formulaInterface)
        return KTRStoreError(codes::notSupported);
    std::vector<RDFormulaFieldDefinition*> formulas;
    for (auto* formula : getFields<RDFormulaFieldDefinition>()) {
        if (formula->getText().findIgnoringCase(u"Alert") >= 0) // all functions that take one have it in their names
            formulas.push_back(formula);
    }
    std::vector<FLRenamedFormula> renamed;
    // The new texts are only collected here and are set after doWithCode has returned, so no
    // formula changes while the list is being worked on.
    RDFormulaFieldDefinition::doWithCode(formulas, [&] {
        renamed =
            renameAlert(*formulaInterface, alert, newName, std::vector<FLFormula*>(formulas.begin(), formulas.end()));
    });
    // The cast relies on getting back only formulas from the list that was passed in.
    for (const FLRenamedFormula& one : renamed)
        static_cast<RDFormulaFieldDefinition*>(one.formula)->setFormulaText(one.text, one.formula->getSyntax());
    return success;
}
