#pragma once

#include "dialogs/model/KTDialog.h"
#include "reportdef/format/HighlightingItem.h"

// A designer lists what a highlighting condition may test in a combo box. These find the entry of an item.
struct HighlightingEntry {
    int index = KTControl::none;
    RDFieldDefinition* field = nullptr;
    bool operator==(const HighlightingEntry&) const = default;
};

// The first entry stands for the field's own value. `entryFields` holds the field behind each entry.
HighlightingEntry selectInComboBox(
    const HighlightingItem&, const KTControl& comboBox, std::span<RDFieldDefinition* const> entryFields);
HighlightingEntry selectInComboBox(const ChartHighlightingItem&, const KTControl& comboBox);
