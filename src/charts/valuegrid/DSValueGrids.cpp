/*
 * Holds the numbers that a chart or map draws, with the labels, source values and colours of their
 * rows and columns. Filling adds rows and columns by value or by index and sums numbers into
 * cells, which lie in layers of columns. Headers and cells grow on demand and separately, so
 * reading has to expect cells that were never made. The filling methods raise a revision number. A
 * grid loaded under another locale can make its labels again from the source values.
 */
#include "charts/valuegrid/DSValueGrids.h"

#include "ktlib/calendar/KTCalendar.h"
#include "platform/locale/Locale.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupValueNames.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"

using Index = DSGridValueBase::Index;

// Marks a cell that has no value, so that a sum of 0 remains a value of its own.
static constexpr double emptyCell = std::numeric_limits<double>::quiet_NaN();

// A negative index becomes a huge size, so a single comparison with the size of a vector catches
// it too.
static std::size_t toSize(Index index) { return static_cast<std::size_t>(index); }

std::optional<double> toGridNumber(RDValueType type, const void* value)
{
    if (!value)
        return std::nullopt;
    // Numeric values are divided by 100 here: 12345 becomes 123.45.
    if (isNumericType(type))
        return valueToDouble(type, value) / 100;
    // A date or a time is one number of 32 bits, and a date with a time is two in a row.
    const auto* parts = static_cast<const std::int32_t*>(value);
    if (type == RDValueType::date)
        return DateTo1900Format(parts[0]);
    if (type == RDValueType::time)
        return TimeTo1900Format(parts[0]);
    if (type == RDValueType::dateTime)
        return DateTimeTo1900Format(parts[0], parts[1]);
    return std::nullopt;
}

KTString makeValueToolTip(const KTString& label, double value)
{
    std::string number = std::to_string(value);
    // The number comes with six decimals and the decimal sign of the C locale. Zeros go from the
    // end back to the sign at most: 2.500000 becomes 2.5, and 100.000000 becomes 100 and not 1.
    if (const std::size_t point = number.find_first_of(".,"); point != std::string::npos) {
        number[point] = '.';
        const std::size_t last = number.find_last_not_of('0');
        number.resize(last == point ? point : last + 1);
    }
    return label + u" : " + KTString::fromUtf8(number);
}

// --- Rows and columns

void DSGridValueBase::Headers::include(Index index)
{
    // Only grows. An index that exists, or a negative one, changes nothing.
    if (index >= size())
        labels.resize(toSize(index) + 1);
}

KTString DSGridValueBase::Headers::getLabel(Index index) const
{
    return index >= 0 && index < size() ? labels[toSize(index)] : KTString();
}

void DSGridValueBase::Headers::setLabel(Index index, KTString label)
{
    if (index < 0)
        return;
    include(index);
    label.trimRight();
    KTString& old = labels[toSize(index)];
    // The old text is removed only while it still leads here. If rows 0 and 1 have the same label,
    // it leads to row 1, and a new label for row 0 must not make row 1 impossible to find.
    if (auto found = byLabel.find(old.string()); found != byLabel.end() && found->second == index)
        byLabel.erase(found);
    // Of equal labels, find gives the one set last. Both methods drop blanks at the end, so those
    // never matter.
    byLabel[label.string()] = index;
    old = std::move(label);
}

std::optional<Index> DSGridValueBase::Headers::find(KTString label) const
{
    label.trimRight();
    auto found = byLabel.find(label.string());
    return found == byLabel.end() ? std::nullopt : std::optional(found->second);
}

Index DSGridValueBase::Headers::append(RDFieldDefinition* valueField, RDValueType type, const void* value)
{
    if (values.empty())
        field.set(valueField);
    // Rows or columns made without a value get an empty one first, so that values and labels share
    // their indexes: after 2 labels alone, the new value lands at index 2. The label stays empty
    // until it is set.
    values.resize(labels.size(), {type, {}});
    values.push_back({type, copyValue(type, value)});
    labels.emplace_back();
    return size() - 1;
}

void DSGridValueBase::Headers::clear()
{
    labels.clear();
    byLabel.clear();
    values.clear();
    field.set(nullptr);
    colours.clear();
}

// --- The grid

DSGridValueBase::DSGridValueBase(RDAnalysisObject* object)
    : key {.reportObject = object}
    , m_locale(plat::getUserLocale())
{
    static std::atomic<std::uint64_t> gridCount;
    // Each grid starts at its own multiple of 2^32, so a grid that replaces another doesn't repeat
    // its revisions: the second starts at 8589934592. The counter is atomic, as grids may be made
    // on several threads.
    m_revision = ++gridCount << 32;
}

DSGridValueBase::~DSGridValueBase() { changed(KTChange::goingAway); }

void DSGridValueBase::dependeeChanged(KTObject& sender, const KTChange& change)
{
    for (Headers* headers : {&m_rows, &m_columns}) {
        // The field is going away, so the reference to it must go too. The values stay, but
        // without their field hasStorableValues refuses them.
        if (change.code == KTChange::goingAway && headers->field.is(sender))
            headers->field.set(nullptr);
    }
}

RDAnalysisObjectDefinition* DSGridValueBase::getAnalysisDefinition() const
{
    return key.reportObject ? key.reportObject->getDefinition().get() : nullptr;
}

std::optional<double> DSGridValueBase::getValue(Index row, Index column, std::uint16_t layer) const
{
    // Cells are reached by layer, column and then row. Each vector is only as long as its filling
    // required, so a row that exists may still have no cell here.
    if (layer >= m_layers.size() || toSize(column) >= m_layers[layer].size())
        return std::nullopt;
    const Column& cells = m_layers[layer][toSize(column)];
    if (toSize(row) >= cells.size() || std::isnan(cells[toSize(row)]))
        return std::nullopt;
    return cells[toSize(row)];
}

double DSGridValueBase::getNumber(Index row, Index column, std::uint16_t layer) const
{
    return getValue(row, column, layer).value_or(0);
}

const DSGridHeaderValue* DSGridValueBase::getColumnValue(Index column) const
{
    return toSize(column) < m_columns.values.size() ? &m_columns.values[toSize(column)] : nullptr;
}

KTString DSGridValueBase::getToolTip(Index row, Index column, ToolTip kind) const
{
    KTString text = getColumnLabel(column);
    if (kind == ToolTip::labelOnly || row < 0)
        return text;
    text = text + u": " + getRowLabel(row);
    return column < 0 ? text : makeValueToolTip(text, getNumber(row, column));
}

// --- Filling

void DSGridValueBase::clear()
{
    ++m_revision;
    m_rows.clear();
    m_columns.clear();
    m_rowsByValue.clear();
    // One empty layer remains. The revision isn't set back, since an old number would make the new
    // contents look known.
    m_layers.assign(1, {});
    m_cellColours.clear();
    m_largestValue = 0;
}

void DSGridValueBase::setRowLabel(Index row, const KTString& label)
{
    ++m_revision;
    m_rows.setLabel(row, label);
}

void DSGridValueBase::setColumnLabel(Index column, const KTString& label)
{
    ++m_revision;
    m_columns.setLabel(column, label);
}

// Texts are equal as the report's groups see them.
static std::string makeValueKey(const RDFieldDefinition* field, RDValueType type, const void* value)
{
    // A null has the empty key and the others start with a letter, so a null and a blank text,
    // which has the key "t", get separate rows.
    if (!value)
        return {};
    if (!isTextType(type))
        return "v" + std::string(static_cast<const char*>(value), getValueLength(type, value));
    KTString text = textOfValue(value);
    text.trimRight();
    // Blanks at the end never count, and case counts only if the report says so. Without a field
    // or a report, texts that differ in case stay apart.
    if (const RDReportDefinition* report = field ? field->getReport() : nullptr; report && !report->isCaseSensitive())
        text.makeLower();
    return "t" + text.toUtf8();
}

Index DSGridValueBase::addRowValue(
    RDFieldDefinition* field, RDValueType type, const void* value, std::string_view distinction)
{
    ++m_revision;
    const std::string key = std::string(distinction) + makeValueKey(field, type, value);
    // The number of rows is the index that append returns for a new row, so the map and the rows
    // agree. Equal values share a row unless their distinctions differ.
    auto [found, isNew] = m_rowsByValue.try_emplace(key, getNRows());
    return isNew ? m_rows.append(field, type, value) : found->second;
}

Index DSGridValueBase::addColumnValue(RDFieldDefinition* field, RDValueType type, const void* value)
{
    ++m_revision;
    // Unlike rows, columns aren't compared: each call makes a new one, even for an equal value.
    return m_columns.append(field, type, value);
}

void DSGridValueBase::addNumber(Index row, Index column, double number, std::uint16_t layer)
{
    if (row < 0 || column < 0)
        return;
    ++m_revision;
    m_rows.include(row);
    m_columns.include(column);
    if (layer >= m_layers.size())
        m_layers.resize(layer + 1U);
    if (toSize(column) >= m_layers[layer].size())
        m_layers[layer].resize(toSize(column) + 1);
    Column& cells = m_layers[layer][toSize(column)];
    if (toSize(row) >= cells.size())
        cells.resize(toSize(row) + 1, emptyCell);
    double& cell = cells[toSize(row)];
    // The first number has to replace the marker, since adding to NaN gives NaN. Later ones are
    // summed: 5 and then 7 give 12.
    cell = std::isnan(cell) ? number : cell + number;
    // This is an upper bound and may exceed each cell: -3 and then 5 leave a cell of 2 but a
    // largest value of 5. It never falls below 0 once clear has set it.
    m_largestValue = std::max({m_largestValue, number, cell});
}

void DSGridValueBase::setValueFromTyped(
    Index row, Index column, RDValueType type, const void* value, std::uint16_t layer)
{
    // A value that gives no number still counts as 0, so the cell exists, unlike one that was
    // never filled.
    addNumber(row, column, toGridNumber(type, value).value_or(0), layer);
}

// --- Colours

static constexpr int columnShift = 16; // in the key of a cell

static std::uint32_t toHeaderKey(Index index) { return static_cast<std::uint16_t>(index); }

static std::uint32_t toCellKey(Index row, Index column)
{
    // The column goes into the upper 16 bits: row 5 of column 2 has the key 2 * 65536 + 5 =
    // 131077. Indexes above 65535 share the last place instead of spilling into the other half.
    // Callers keep negative ones away.
    auto limit = [](Index index) { return static_cast<std::uint32_t>(std::min<Index>(index, UINT16_MAX)); };
    return limit(column) << columnShift | limit(row);
}

static void offerColour(DSGridColour& held, DSGridColour offered)
{
    // A lower number is the stronger priority, and of equal ones the later wins: over a held 3, an
    // offered 3 is taken and a 5 is ignored.
    if (!held.isSet() || offered.priority <= held.priority)
        held = offered;
}

static DSGridColour findColour(const std::map<std::uint32_t, DSGridColour>& colours, std::uint32_t key)
{
    auto found = colours.find(key);
    return found == colours.end() ? DSGridColour() : found->second;
}

void DSGridValueBase::setHeaderColour(Index index, Axis axis, DSGridColour colour)
{
    ++m_revision;
    offerColour((axis == Axis::rows ? m_rows : m_columns).colours[toHeaderKey(index)], colour);
}

DSGridColour DSGridValueBase::getHeaderColour(Index index, Axis axis) const
{
    return findColour((axis == Axis::rows ? m_rows : m_columns).colours, toHeaderKey(index));
}

DSGridColour DSGridValueBase::getCellColour(Index row, Index column) const
{
    // A negative row means the header of a column, even if the column is negative too, which then
    // counts as column 0. setCellColour follows the same rule.
    if (row < 0)
        return getHeaderColour(std::max(column, 0), Axis::columns);
    return column < 0 ? getHeaderColour(row, Axis::rows) : findColour(m_cellColours, toCellKey(row, column));
}

void DSGridValueBase::setCellColour(Index row, Index column, DSGridColour colour)
{
    if (row < 0)
        return setHeaderColour(std::max(column, 0), Axis::columns, colour);
    if (column < 0)
        return setHeaderColour(row, Axis::rows, colour);
    ++m_revision;
    offerColour(m_cellColours[toCellKey(row, column)], colour);
}

std::vector<DSGridValueBase::ColouredCell> DSGridValueBase::getColouredCells() const
{
    std::vector<ColouredCell> cells;
    // Splits the key of toCellKey again: 131077 gives row 5 and column 2. The cells come out
    // column by column.
    for (auto [place, colour] : m_cellColours)
        cells.push_back({static_cast<Index>(place & UINT16_MAX), static_cast<Index>(place >> columnShift), colour});
    return cells;
}

// --- Labels in another locale

// The labels of other values don't depend on the locale, or can't be made from the values.
bool DSGridValueBase::hasStorableValues(const Headers& headers) const
{
    const RDFieldDefinition* field = headers.field.get();
    const RDValueGridDefinitionBase* definition =
        key.reportObject ? key.reportObject->getValueGridDefinition() : nullptr;
    // Without a field there is no type to read the values back with.
    if (!field || !definition || definition->getKind() == RDValueGridKind::olap)
        return false;
    auto hasNamedGroups = [&](const RDGroupOptions* condition) {
        return condition && condition->getConditionField() == field
            && condition->getSortDirection() == vxSpecifiedOrder;
    };
    if (definition->getKind() == RDValueGridKind::group
        && std::ranges::any_of(definition->getConditions(), hasNamedGroups))
        return false;
    RDValueType type = field->getValueType();
    // A single value of another type rules out all of them, since loading reads each with the type
    // of the field.
    auto fits = [&](const DSGridHeaderValue& value) { return value.type == type; };
    return (isNumericType(type) || type == RDValueType::date || type == RDValueType::time
               || type == RDValueType::dateTime)
        && std::ranges::all_of(headers.values, fits);
}

void DSGridValueBase::relabel(Headers& headers, const RDGroupOptions* grouping)
{
    if (!hasStorableValues(headers) || (grouping && grouping->groupNameMode != 0))
        return;
    for (Index index = 0; const DSGridHeaderValue& value : headers.values) {
        // A row or column without a value keeps its label, but the index has to move on all the
        // same.
        if (value.get())
            headers.setLabel(index, makeGroupValueName(value.type, value.get(), grouping));
        ++index;
    }
}

bool DSGridValueBase::refreshLabelsForLocale(const RDGroupOptions* ofRows, const RDGroupOptions* ofColumns)
{
    // loadValues sets this when the stored locale isn't the user's. It is cleared below, so the
    // labels are made once, and false tells the caller that nothing changed.
    if (!m_isLocaleChanged)
        return false;
    ++m_revision;
    relabel(m_rows, ofRows);
    relabel(m_columns, ofColumns);
    m_locale = plat::getUserLocale();
    m_isLocaleChanged = false;
    return true;
}

bool DSGridValueBase::refreshLabelsForLocale()
{
    const RDValueGridDefinitionBase* definition =
        key.reportObject ? key.reportObject->getValueGridDefinition() : nullptr;
    auto [ofGroups, ofSeries] = definition ? definition->getConditions() : std::array<RDGroupOptions*, 2> {};
    // The conditions come with the groups first, but groups are columns and the other method takes
    // the rows first, so the two change places.
    return refreshLabelsForLocale(ofSeries, ofGroups);
}

// --- Maps

// A list of one value may be written as a comparison.
static bool isListCondition(const RDValueRange& range)
{
    // The test follows the brace that closes the field's name: a condition like {Table.Field} in
    // ["a", "b"] leaves the part from "in" once the blank is trimmed.
    KTString test = range.condition.mid(range.condition.find(u"}") + 1);
    test.trimLeft();
    return test.startsWith(u"in", KTCase::exact) || test.startsWith(u"= \"", KTCase::exact);
}

bool DSMapValueGrid::hasListConditionsOnly() const
{
    const RDValueGridDefinitionBase* definition =
        key.reportObject ? key.reportObject->getValueGridDefinition() : nullptr;
    const RDGroupOptions* first = definition ? definition->getConditions()[0] : nullptr;
    // The checks before this guard the pointer. An empty list of ranges passes, as there is none
    // that fails.
    return first && first->getSortDirection() == vxSpecifiedOrder && first->getValueRanges()
        && std::ranges::all_of(first->getValueRanges()->ranges, isListCondition);
}
