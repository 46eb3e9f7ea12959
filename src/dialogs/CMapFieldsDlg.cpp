/*
 * The dialog edits its own copy of the mapping's pairs, m_pairs, and redraws four trees from it:
 * the upper two offer unpaired fields, the lower two show the pairs row by row. Fields are handled
 * as indices into the mapping's name lists, and a tree turns its selected item into such an index
 * through FieldTree::fields. onMap and onUnmap change m_pairs and then call fillTrees. The pairs
 * go back to the mapping in onOk, so cancelling leaves the old ones in place.
 */
#include "dialogs/CMapFieldsDlg.h"

#include "ktlib/base/KTText.h"

#include <ranges>

// fields and items are filled in the same order, so item n stands for fields[n]. With the names
// "beta", "alpha" and shown {0, 1}, Order::byText gives fields {1, 0}, and selecting item 0 yields
// field 1. The old selection is dropped because its number could now mean another field.
void CMapFieldsDlg::FieldTree::show(std::vector<std::size_t> shown, Order order)
{
    fields = std::move(shown);
    if (order == Order::byText) {
        std::ranges::stable_sort(
            fields, [this](std::size_t a, std::size_t b) { return StrCmpI(names->at(a), names->at(b)) < 0; });
    }
    control->selection = KTControl::none;
    control->items.clear();
    for (const std::size_t field : fields)
        control->items.push_back(names->at(field));
}

CMapFieldsDlg::CMapFieldsDlg(KTScreen& screen, plat::FieldMapping& mapping, Order order)
    : ModalDialog(screen, dialogText(codes::dialogMapFields))
    , m_mapping(mapping)
    , m_order(order)
    , m_pairs(mapping.pairs)
{
    leastWidth = 90;
    leastHeight = 30;
    root.add(Kind::caption, dialogText(codes::dialogUnmappedFields));
    KTControl& upper = addTrees(m_unmappedReport, m_unmappedDatabase);
    m_map = &upper.addButton(dialogText(codes::dialogMap), [this] { onMap(); });
    m_matchType = &upper.add(
        {.kind = Kind::checkBox, .text = dialogText(codes::dialogMatchType), .isChecked = mapping.matchType});
    upper.add(Kind::gap);

    root.add(Kind::line);
    root.add(Kind::caption, dialogText(codes::dialogMappedFields));
    KTControl& lower = addTrees(m_mappedReport, m_mappedDatabase);
    m_unmap = &lower.addButton(dialogText(codes::dialogUnmap), [this] { onUnmap(); });
    lower.add(Kind::gap);
    addButtons(codes::dialogMapFieldsHelp);

    m_matchType->on(Event::clicked, [this] { fillDatabaseFieldTree(); });
    m_unmappedReport.control->on(Event::selected, [this] { followReportField(); });
    KTControl& left = *m_mappedReport.control;
    KTControl& right = *m_mappedDatabase.control;
    // Row n of both lower trees is pair n, so the selected row can be copied across.
    left.on(Event::selected, [&] { right.selection = left.selection; });
    right.on(Event::selected, [&] { left.selection = right.selection; });
    fillTrees();
}

KTControl& CMapFieldsDlg::addTrees(FieldTree& report, FieldTree& database)
{
    KTControl& row = root.add(Kind::row);
    report.control =
        &row.add({.kind = Kind::tree, .headings = {dialogText(codes::dialogReportFields), m_mapping.reportTable}});
    report.names = &m_mapping.reportFields;
    database.control = &row.add({.kind = Kind::tree, .headings = {m_mapping.connection, m_mapping.databaseTable}});
    database.names = &m_mapping.databaseFields;
    return row.add(Kind::column);
}

bool CMapFieldsDlg::isMapped(std::size_t field, std::size_t Pair::*side) const
{
    return std::ranges::find(m_pairs, field, side) != m_pairs.end();
}

// The order matters: m_typeFilter has to be set before fillDatabaseFieldTree filters by it. When
// no report field is left unpaired, the filter keeps its last value.
void CMapFieldsDlg::fillTrees()
{
    std::vector<std::size_t> unmapped;
    for (std::size_t field = 0; field < m_mapping.reportFields.size(); ++field) {
        if (!isMapped(field, &Pair::first))
            unmapped.push_back(field);
    }
    m_unmappedReport.show(std::move(unmapped), m_order);
    if (!m_unmappedReport.fields.empty()) {
        m_unmappedReport.control->selection = 0;
        m_typeFilter = m_unmappedReport.getSelected();
    }
    fillDatabaseFieldTree();

    const auto reportFields = std::views::keys(m_pairs);
    const auto databaseFields = std::views::values(m_pairs);
    // Sorting these two would break the link between a row and its index in m_pairs, on which
    // onMap and onUnmap rely.
    m_mappedReport.show({reportFields.begin(), reportFields.end()}, Order::asGiven);
    m_mappedDatabase.show({databaseFields.begin(), databaseFields.end()}, Order::asGiven);
}

void CMapFieldsDlg::fillDatabaseFieldTree()
{
    std::vector<std::size_t> offered;
    // Without a type filter the loop ends at once, and the tree is emptied.
    for (std::size_t field = 0; m_typeFilter && field < m_mapping.databaseFields.size(); ++field) {
        if (!isMapped(field, &Pair::second) && m_mapping.fits(*m_typeFilter, field, m_matchType->isChecked))
            offered.push_back(field);
    }
    m_unmappedDatabase.show(std::move(offered), m_order);
}

void CMapFieldsDlg::followReportField()
{
    if (!m_unmappedReport.control->hasSelection())
        return;
    m_typeFilter = m_unmappedReport.getSelected();
    // The copy shares its control with the live tree, so the selection is saved as a number before
    // the refill resets it. It is restored if the new report field is offered the same database
    // fields.
    const FieldTree before = m_unmappedDatabase;
    const int selection = before.control->selection;
    fillDatabaseFieldTree();
    if (m_unmappedDatabase.fields == before.fields)
        m_unmappedDatabase.control->selection = selection;
}

void CMapFieldsDlg::onMap()
{
    // Needs a selection in both upper trees, which update checks before it enables the button.
    m_pairs.emplace_back(m_unmappedReport.getSelected(), m_unmappedDatabase.getSelected());
    fillTrees();
    m_mappedReport.control->selection = m_mappedDatabase.control->selection = static_cast<int>(m_pairs.size()) - 1;
}

void CMapFieldsDlg::onUnmap()
{
    m_pairs.erase(m_pairs.begin() + m_mappedReport.control->selection);
    fillTrees();
}

void CMapFieldsDlg::update()
{
    m_map->isEnabled = m_unmappedReport.control->hasSelection() && m_unmappedDatabase.control->hasSelection();
    m_unmap->isEnabled = m_mappedReport.control->hasSelection();
}

void CMapFieldsDlg::onOk()
{
    m_mapping.pairs = m_pairs;
    m_mapping.matchType = m_matchType->isChecked;
    ModalDialog::onOk();
}
