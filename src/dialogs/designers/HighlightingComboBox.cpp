/*
 * Finds the combo box entry and the field that belong to what a highlighting item tests. The
 * field's own value is entry 0; other choices are found by their exact text, and a text that isn't
 * listed gives the index -1.
 */
#include "dialogs/designers/HighlightingComboBox.h"

#include "reportdef/fieldmgr/RDFieldDefinition.h"

static int findEntry(const KTControl& comboBox, const KTString& text)
{
    const auto entry = std::ranges::find(comboBox.items, text.string());
    return entry != comboBox.items.end() ? static_cast<int>(entry - comboBox.items.begin()) : KTControl::none;
}

HighlightingEntry selectInComboBox(
    const HighlightingItem& item, const KTControl& comboBox, std::span<RDFieldDefinition* const> entryFields)
{
    if (item.tested == HighlightingItem::Tested::ownField)
        return {0};
    const int index = findEntry(comboBox, item.getNameText());
    if (item.tested == HighlightingItem::Tested::otherField)
        return {index, item.field.get()};
    // The index can be -1 or lie past the fields, and then the field is null.
    return {index, index >= 0 && index < std::ssize(entryFields) ? entryFields[index] : nullptr};
}

HighlightingEntry selectInComboBox(const ChartHighlightingItem& item, const KTControl& comboBox)
{
    return {item.field ? findEntry(comboBox, item.field->getFormulaName()) : KTControl::none, item.field.get()};
}
