/*
 * Gives a host the properties of a cross-tab object: flags of its style, grid lines, cell margins,
 * colours of the grand totals, conditional formulas, and the lists of its groups and summaries.
 * Simple flags are described by StyleRow constants that one getRow and one setRow evaluate. The
 * setters of flags, margins and colours announce nothing if the value stays the same. Otherwise
 * they report through optionChanged, and those that alter the grid's lines or flags lay the object
 * out again first. registerGridProxies ties the class to its interface.
 */
#include "automation/grids/CMCrossTabGroups.h"
#include "automation/grids/Grids.h"
#include "automation/grids/ObjectFields.h"
#include "automation/layout/RDReportObjectProxy.h"
#include "interfaces/ICrossTabObjectFront.h"

namespace {

class RDCrossTabObjectProxy : public RDObjectProxyOf<RDCrossTabObject> {
public:
    using VCOMProxyOf::VCOMProxyOf;

    // A flag of the style, and how its change is announced.
    struct StyleRow {
        // Returns a reference, so that getRow can read and setRow can write the flag through the
        // same function.
        bool& (*find)(RDGridStyle&);
        RDChange::Code change;
    };
    static constexpr StyleRow enableSuppressEmptyRows {
        [](RDGridStyle& style) -> bool& { return style.suppressEmpty.rows; }, RDChange::objectChanged};
    static constexpr StyleRow enableSuppressEmptyColumns {
        [](RDGridStyle& style) -> bool& { return style.suppressEmpty.columns; }, RDChange::objectChanged};
    static constexpr StyleRow enableKeepColumnsTogether {
        [](RDGridStyle& style) -> bool& { return style.keepColumnsTogether; }, RDChange::objectChanged};
    static constexpr StyleRow enableSuppressRowGrandTotals {
        [](RDGridStyle& style) -> bool& { return style.suppressRowGrandTotals; }, RDChange::objectChanged};
    static constexpr StyleRow enableSuppressColumnGrandTotals {
        [](RDGridStyle& style) -> bool& { return style.suppressColumnGrandTotals; }, RDChange::objectChanged};
    // Unlike the flags above, this one is announced as conditionalFormats, so optionChanged sends
    // it without the object.
    static constexpr StyleRow enableRepeatRowLabels {
        [](RDGridStyle& style) -> bool& { return style.repeatRowLabels; }, RDChange::conditionalFormats};

    using RDReportObjectProxy::getRow;
    using RDReportObjectProxy::setRow;
    // These overloads would hide those of the base, hence the using declarations above. A flag
    // travels as an integer, 0 or 1.
    VCOMValue getRow(const StyleRow& row) const { return std::int64_t {row.find(getObject().style)}; }
    void setRow(const StyleRow&, const VCOMValue&);

    Ref<KTDualObject> getSummaryFields() const { return createObjectSummaryFields(getObject()); }
    Ref<KTDualObject> getRowGroups() const { return createCrossTabGroups(getObject(), RDGridAxis::rows); }
    Ref<KTDualObject> getColumnGroups() const { return createCrossTabGroups(getObject(), RDGridAxis::columns); }

    bool getEnableShowGrid() const { return getObject().style.showGrid; }
    void setEnableShowGrid(bool);
    bool getEnableShowCellMargins() const { return getObject().getShowCellMargins(); }
    void setEnableShowCellMargins(bool);

    // The grand totals of the rows stand in a column, and those of the columns in a row.
    KTResult<std::uint32_t> getRowGrandTotalColor() const { return *TRY(findTotalColour(RDGridAxis::columns)); }
    KTCode setRowGrandTotalColor(std::uint32_t colour) { return setTotalColour(RDGridAxis::columns, colour); }
    KTResult<std::uint32_t> getColumnGrandTotalColor() const { return *TRY(findTotalColour(RDGridAxis::rows)); }
    KTCode setColumnGrandTotalColor(std::uint32_t colour) { return setTotalColour(RDGridAxis::rows, colour); }

    // The predicate isOfCrossTab goes along with reading and writing alike, so both accept the
    // same kinds of formula.
    KTResult<KTString> getConditionFormula(const Variant& type) { return getFormula(type, &isOfCrossTab); }
    KTCode setConditionFormula(const Variant& type, std::u16string_view text)
    {
        return setFormula(type, text, &isOfCrossTab);
    }

private:
    static bool isOfCrossTab(const RDConditionFormulaRow&);
    KTResult<std::uint32_t*> findTotalColour(RDGridAxis) const;
    KTCode setTotalColour(RDGridAxis, std::uint32_t);
    void optionChanged(RDChange::Code code) const
    {
        // Only objectChanged names the cross-tab. The other codes are sent with a null object.
        reportChanged(getReportDocument(), code, {.object = code == RDChange::objectChanged ? &getObject() : nullptr});
    }
};

void RDCrossTabObjectProxy::setRow(const StyleRow& row, const VCOMValue& value)
{
    // The value must hold the integer alternative, or std::get throws. Any number but 0 counts as
    // on, so -1 works as well as 1.
    const bool isOn = std::get<std::int64_t>(value) != 0;
    if (std::exchange(row.find(getObject().style), isOn) == isOn)
        return;
    getObject().layout(); // the lines beside the grand totals take room only while those are shown
    optionChanged(row.change);
}

void RDCrossTabObjectProxy::setEnableShowGrid(bool isShown)
{
    RDGridStyle& style = getObject().style;
    if (style.showGrid == isShown)
        return;
    // Both flags are set together, but only showGrid decides above whether there is a change at
    // all.
    style.showGrid = style.hasLineStyles = isShown;
    getObject().layout();
    optionChanged(RDChange::pageMargins);
}

void RDCrossTabObjectProxy::setEnableShowCellMargins(bool areShown)
{
    if (areShown == getEnableShowCellMargins())
        return;
    getObject().setShowCellMargins(areShown);
    optionChanged(RDChange::pageMargins);
}

KTResult<std::uint32_t*> RDCrossTabObjectProxy::findTotalColour(RDGridAxis axis) const
{
    // Level 0 stands for the grand total, and the groups follow from level 1. An axis without
    // levels has no such entry, so the call fails before getGroup is reached.
    if (getObject().getDefinition().getNLevels(axis) == 0)
        return toCode(plat::E_FAIL);
    return &getObject().getDefinition().getGroup(axis, 0).backgroundColour;
}

KTCode RDCrossTabObjectProxy::setTotalColour(RDGridAxis axis, std::uint32_t colour)
{
    // Without a level on the axis TRY returns first and nothing is written. A colour equal to the
    // present one sends no notice.
    if (std::exchange(*TRY(findTotalColour(axis)), colour) != colour)
        optionChanged(RDChange::conditionalFormats);
    return success;
}

// Borders are admitted as a whole family, while the other kinds are named one by one. A new kind
// outside that family stays excluded until it is added here.
bool RDCrossTabObjectProxy::isOfCrossTab(const RDConditionFormulaRow& row)
{
    using Kind = RDFormattingKind;
    return describe(row.kind).family == ofBorder || row.kind == Kind::suppressObject
        || row.kind == Kind::closeAtPageBreak || row.kind == Kind::toolTipText || row.kind == Kind::hyperlinkText;
}

} // namespace

void registerGridProxies() { registerObjectProxy<RDCrossTabObjectProxy, ICrossTabObjectFront>(); }
