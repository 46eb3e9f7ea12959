/*
 * Carries the renaming of a field, table, parameter or alert into the texts of a report's
 * formulas. Except for alerts, a text is searched for references in braces, the old name is
 * located in each by the sort of renaming, and a new text is pieced together around the matches.
 * The views passed between these steps point into the original text, which must outlive them.
 * Changed texts go through setFormulaText, which drops the formula's code and notifies its users.
 */
#include "reportdef/fieldmgr/formulas/RDFieldNames.h"

#include "formulas/parser/FLRenaming.h"
#include "platform/files/Text.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

// --- In texts

// Where a name of that length is in a reference, given without its braces; empty in references of another sort.
static std::u16string_view findNamePlace(std::u16string_view reference, RDRenaming::What what, std::size_t length)
{
    // Gives the whole rest, whatever its length; the caller's comparison decides whether that is
    // the name.
    auto behind = [&](char16_t mark) {
        return reference.starts_with(mark) ? reference.substr(1) : std::u16string_view();
    };
    // The size leaves room for the name, the dot and at least one more character, so the accesses
    // below stay in range and an empty reference never gets to reference[0].
    const bool isColumn =
        reference.size() > length + 1 && std::u16string_view(u"@?#%!").find(reference[0]) == reference.npos;
    switch (what) {
    case RDRenaming::What::table:
        return isColumn && reference[length] == u'.' ? reference.substr(0, length) : std::u16string_view();
    case RDRenaming::What::column: {
        // For "Orders.Country" and length 7 this is substr(14 - 7 - 1), which gives ".Country".
        const std::u16string_view end =
            isColumn ? reference.substr(reference.size() - length - 1) : std::u16string_view();
        return end.starts_with(u'.') ? end.substr(1) : std::u16string_view();
    }
    case RDRenaming::What::columnInFormulas:
        return reference;
    case RDRenaming::What::formula:
        return behind(u'@');
    case RDRenaming::What::parameter:
        return behind(u'?');
    case RDRenaming::What::runningTotal:
        return behind(u'#');
    case RDRenaming::What::sqlExpression:
        return behind(u'%');
    }
    return {};
}

std::vector<std::u16string_view> findReferences(std::u16string_view text, FLSyntax syntax)
{
    const bool isBasic = syntax == FLSyntax::basic;
    std::vector<std::u16string_view> references;
    std::size_t start = text.npos; // behind an open brace
    bool isComment = false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char16_t unit = text[i];
        if (unit == u'\n' || unit == u'\r') {
            // A reference can't span lines, so a brace left open has no effect on the next one.
            start = text.npos;
            isComment = false;
        } else if (unit == u'{') {
            // Also starts anew within an open reference: "{a{b}" yields "b".
            start = i + 1;
        } else if (start != text.npos) {
            // Quotes and slashes between braces belong to the name, so they are not tested here.
            if (unit == u'}') {
                references.push_back(plat::trim(text.substr(start, i - start), u" \t"));
                start = text.npos;
            }
        } else if (isBasic ? unit == u'\'' : text.substr(i).starts_with(u"//")) {
            // Quotes in a comment, as in "don't", then open no text that would swallow the
            // references behind them.
            isComment = true;
        } else if (!isComment && (unit == u'"' || unit == u'\'')) { // a text, which may lack its end
            const char16_t ends[] = {unit, u'\n', u'\r'};
            // Stops on the closing quote or line break, which the loop then steps over. Without
            // either, the scan ends.
            i = std::min(text.find_first_of(ends, i + 1, std::size(ends)), text.size());
        }
    }
    return references;
}

std::optional<KTString> renameInText(const KTString& text, const RDRenaming& renaming, FLSyntax syntax)
{
    if (renaming.oldName.isEmpty() || renaming.oldName == renaming.newName)
        return {};
    const std::u16string_view all = text;
    KTString result;
    std::size_t done = 0;
    for (const std::u16string_view reference : findReferences(all, syntax)) {
        const std::u16string_view name = findNamePlace(reference, renaming.what, renaming.oldName.view().size());
        // The old name isn't empty here, so an empty view never matches, and the pointers
        // subtracted below belong to the same text.
        if (!renaming.oldName.equalsNoCase(name))
            continue;
        // Renaming table Orders to Sales in "{Orders.Country}" finds position 1, appends "{" and
        // "Sales", and sets done to 7; the rest, ".Country}", follows after the loop.
        auto position = static_cast<std::size_t>(name.data() - all.data());
        result += all.substr(done, position - done);
        result += renaming.newName;
        done = position + name.size();
    }
    // A match lies behind a brace, so done is above 0 after the first one.
    if (done == 0)
        return {};
    result += all.substr(done);
    return result;
}

static void renameInFormulaText(RDFormulaFieldDefinitionBase& formula, const RDRenaming& renaming)
{
    // Formulas whose text stays the same keep their code.
    if (std::optional<KTString> text = renameInText(formula.getText(), renaming, formula.getSyntax()))
        formula.setFormulaText(*text, formula.getSyntax());
}

// --- In the formulas of a report

KTCode RDFieldManager::renameInFormulas(const RDRenaming& renaming)
{
    if (renaming.what != RDRenaming::What::column) { // whose own name alone appears only in items of the definition
        for (const FLFormulaKind kind :
            {FLFormulaKind::recordSelection, FLFormulaKind::groupSelection, FLFormulaKind::reportCondition}) {
            if (RDFormulaFieldDefinition* formula = m_report.getOwnFormula(kind))
                renameInFormulaText(*formula, renaming);
        }
        forEachField(RDFieldKind::formula, Which::all, [&](RDFieldDefinition& formula) {
            renameInFormulaText(static_cast<RDFormulaFieldDefinition&>(formula), renaming);
            return true;
        });
        renameLinkedFields(renaming);
    }
    if (renaming.what == RDRenaming::What::table) {
        // Database fields store their table's name themselves, outside the texts.
        for (auto* field : getFields<RDDatabaseFieldDefinition>()) {
            if (field->getTableName() == renaming.oldName)
                field->setTableName(renaming.newName);
        }
    }
    return m_report.renameInItems(renaming);
}

void RDFieldManager::renameAlertInFormulas(const KTString& newName, FLAlert& alert)
{
    if (alert.getName() == newName)
        return;
    std::vector<RDFormulaFieldDefinition*> formulas;
    for (auto* formula : getFields<RDFormulaFieldDefinition>()) {
        if (formula->getText().findIgnoringCase(u"Alert") >= 0) // all functions that take one have it in their names
            formulas.push_back(formula);
    }
    std::vector<FLRenamedFormula> renamed;
    // Formulas without code are compiled before the action runs. The new texts are set only
    // afterwards, since setting one discards code.
    RDFormulaFieldDefinition::doWithCode(formulas, [&] {
        renamed = renameAlert(
            m_report.getFormulaInterface(), alert, newName, std::vector<FLFormula*>(formulas.begin(), formulas.end()));
    });
    for (const FLRenamedFormula& one : renamed)
        static_cast<RDFormulaFieldDefinition*>(one.formula)->setFormulaText(one.text, one.formula->getSyntax());
}
