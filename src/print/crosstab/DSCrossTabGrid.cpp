/*
 * Answers questions about a computed cross-tab from its report definition: which value, code and
 * name the group of a header node has, and which value stands for nothing in a summarized field.
 * Group options are looked up by the node's axis and level. Whether a specified order formula
 * forms the groups then decides how the values kept in the node are read. getGroupingFields states
 * which fields those values come from, so it and the accessors have to change together.
 */
#include "print/crosstab/DSCrossTabGrid.h"

#include "reportdef/fieldmgr/totals/RDGroupValueNames.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"

#include <sstream>

// A missing field still gets an entry, so that an index means the same field here, in the
// cross-tab and in m_valuesOfNothing.
static std::vector<RDValueType> getSummaryTypes(const RDCrossTabObject& crossTab)
{
    std::vector<RDValueType> types;
    for (std::size_t i = 0; i < crossTab.getNSummarizedFields(); ++i) {
        const RDFieldDefinition* field = crossTab.getSummarizedField(i);
        types.push_back(field ? field->getValueType() : RDValueType::none);
    }
    return types;
}

static bool isGroupedByOrderFormula(const RDGroupOptions& options)
{
    return options.getSortDirection() == vxSpecifiedOrder && options.getSpecifiedOrderFormula();
}

// With an order formula, its result forms the groups, and the condition field is secondary, needed
// only where other values keep groups of their own. Otherwise the condition field alone forms
// them.
std::array<RDFieldDefinition*, 2> getGroupingFields(const RDGroupOptions& options)
{
    if (!isGroupedByOrderFormula(options))
        return {options.getConditionField(), nullptr};
    return {options.getSpecifiedOrderFormula(),
        options.keepsOtherValuesInOwnGroups() ? options.getConditionField() : nullptr};
}

DSCrossTabGrid::DSCrossTabGrid(const RDCrossTabObject& crossTab)
    : DSValueGrid(crossTab, getSummaryTypes(crossTab))
{
    for (std::size_t i = 0; i < getValueTypes().size(); ++i) {
        const bool isZero = isZeroOfNothing(crossTab.getSummarizedField(i));
        m_valuesOfNothing.push_back(isZero ? getDefaultFieldValue(getValueTypes()[i]) : nullptr);
    }
}

const RDCrossTabObject& DSCrossTabGrid::getCrossTab() const
{
    return static_cast<const RDCrossTabObject&>(getGridObject());
}

const RDGroupOptions& DSCrossTabGrid::getGroupOptions(const DSGridHeaderNode& node) const
{
    return getCrossTab().getDefinition().getGroup(node.axis, node.level).options;
}

// --- Names

std::int32_t DSCrossTabGrid::getGroupCode(const DSGridHeaderNode& node) const
{
    // This test comes first because keepFirstGroups empties the values of such a node, and an
    // empty value would pass below for a group of its own value.
    if (node.isOthers)
        return RDGroupOptions::othersOfGroupSort;
    // The size test keeps an empty value from being read as a double. The formula test is needed
    // too, since an ordinary number may have the same size without being a code.
    if (node.groupingValue.size() != sizeof(double) || !isGroupedByOrderFormula(getGroupOptions(node)))
        return RDGroupOptions::groupOfOwnValue;
    return toGroupCode(valueToDouble(RDValueType::number, node.groupingValue.data()));
}

const void* DSCrossTabGrid::getGroupValue(const DSGridHeaderNode& node) const
{
    // Under an order formula the grouping value is only the code, so the field's value has to come
    // from the secondary one.
    const RDValueBytes& value =
        isGroupedByOrderFormula(getGroupOptions(node)) ? node.secondaryValue : node.groupingValue;
    return value.empty() || getGroupCode(node) != RDGroupOptions::groupOfOwnValue ? nullptr : value.data();
}

bool DSCrossTabGrid::hasOwnName(const DSGridHeaderNode& node) const
{
    return !node.formulaName.empty() || getGroupCode(node) != RDGroupOptions::groupOfOwnValue;
}

KTString DSCrossTabGrid::getGroupName(const DSGridHeaderNode& node) const
{
    const RDGroupOptions& options = getGroupOptions(node);
    // The name of a code wins over the name formula, and the value itself is used only when
    // neither applies.
    if (const std::int32_t code = getGroupCode(node); code != RDGroupOptions::groupOfOwnValue)
        return getNameOfGroupCode(options, code);
    if (!node.formulaName.empty())
        return textOfValue(node.formulaName.data());
    const RDFieldDefinition* field = options.getConditionField();
    return field ? makeGroupValueName(field->getValueType(), getGroupValue(node), &options) : KTString();
}

KTString DSCrossTabGrid::getHeadingText(const DSGridHeaderNode& node) const
{
    const RDGridGroup& group = getDefinitionGroup(node);
    // The header field's format matters only for a name made from the value, so other names are
    // passed on as they are.
    if (hasOwnName(node) || !group.getConditionField() || !group.getHeaderFieldObject())
        return getGroupName(node);
    return makeGroupValueName(group.getConditionField()->getValueType(), getGroupValue(node), &getGroupOptions(node),
        &group.getHeaderFieldObject()->getFieldFormat()->get());
}

// --- Dump

static void dumpCell(std::ostream& out, const DSGridCell& cell, std::span<const RDValueType> types)
{
    if (cell.isEmpty())
        out << '-';
    for (std::size_t i = 0; i < types.size() && !cell.isEmpty(); ++i) {
        out << (i > 0 ? "," : "");
        // Numbers are held a hundredfold: 12345 is written as 123.45.
        if (std::optional<double> number = cell.getNumericValue(i))
            out << *number / 100;
        else
            out << (cell.getValue(i) ? makeGroupValueName(types[i], cell.getValue(i), nullptr).toUtf8() : "null");
    }
}

std::string DSCrossTabGrid::dump() const
{
    auto pathOf = [&](const DSGridHeaderNode& node) {
        std::string path = node.level == 0 ? "Total" : getGroupName(node).toUtf8();
        for (const DSGridHeaderNode* outer = node.parent; outer; outer = outer->parent)
            path = getGroupName(*outer).toUtf8() + '/' + path;
        return path;
    };
    std::ostringstream out;
    // The text must not vary with the global locale, and the default of six digits would turn
    // 1234567.89 into 1.23457e+06.
    out.imbue(std::locale::classic());
    out.precision(10);
    for (std::size_t column = 0; column < getNColumns(); ++column)
        out << (column > 0 ? " " : "") << pathOf(getNode(RDGridAxis::columns, column));
    for (std::size_t row = 0; row < getNRows(); ++row) {
        out << '\n' << pathOf(getNode(RDGridAxis::rows, row)) << ':';
        for (std::size_t column = 0; column < getNColumns(); ++column)
            dumpCell(out << ' ', getCell(row, column), getValueTypes());
    }
    return out.str();
}
