#include "Designer.h"

#include <filesystem>

Designer::Designer(const Engine& engine, Ref<IReport> report)
    : m_engine(engine)
    , m_report(std::move(report))
{
}

void Designer::setPage(VXPaperSize paper, std::int32_t margin)
{
    m_engine.check(m_report->put_PaperSize(paper));
    for (auto put :
        {&IReport::put_LeftMargin, &IReport::put_RightMargin, &IReport::put_TopMargin, &IReport::put_BottomMargin})
        m_engine.check((*m_report.*put)(margin));
}

// --- Data

void Designer::addTable(const std::string& databaseFile, std::u16string_view table)
{
    auto tables = m_engine.get(*m_engine.get(*m_report, &IReport::get_Database), &IDatabase::get_Tables);
    std::u16string path = std::filesystem::absolute(databaseFile).u16string();
    m_engine.check(tables->Add(path, table, {}, {}, u"vxdb_sqlite.dll", {}, {}, {}, {}, {}),
        "read the table " + plat::toUtf8(table) + " of " + databaseFile);
}

void Designer::addFormula(std::u16string_view name, std::u16string_view text)
{
    Ref<IFormulaFieldDefinition> formula;
    m_engine.check(m_engine.get(*m_report, &IReport::get_FormulaFields)->Add(name, text, formula));
    bool isSound = false;
    plat::Bstr fault;
    m_engine.check(formula->Check(isSound, fault));
    if (!isSound)
        throw std::runtime_error("the formula " + plat::toUtf8(name) + " has a fault: " + plat::toUtf8(fault));
}

Ref<IDatabaseFieldDefinition> Designer::findColumn(std::u16string_view name) const
{
    Ref<IDatabaseTable> table;
    m_engine.check(
        m_engine.get(*m_engine.get(*m_report, &IReport::get_Database), &IDatabase::get_Tables)->get_Item(1, table));
    Ref<IDatabaseFieldDefinition> column;
    m_engine.check(m_engine.get(*table, &IDatabaseTable::get_Fields)->GetItemByName(name, column),
        "find the column " + plat::toUtf8(name));
    return column;
}

void Designer::addGroup(std::u16string_view column)
{
    constexpr std::int16_t afterTheLast = -1;
    m_engine.check(m_report->AddGroup(afterTheLast, findColumn(column).get(), vxGCAnyValue, vxAscendingOrder));
}

void Designer::sortBy(std::u16string_view column)
{
    auto field = plat::query<IFieldDefinition>(findColumn(column).get());
    m_engine.check(m_engine.get(*m_report, &IReport::get_RecordSortFields)->Add(field.get(), vxAscendingOrder));
}

// --- Layout

static plat::Currency toFontSize(double size) { return {static_cast<std::int64_t>(size * 10'000)}; }

Ref<ISection> Designer::startSection(std::u16string_view code, std::int32_t height, const Style& objects)
{
    m_engine.check(m_engine.get(*m_report, &IReport::get_Sections)->get_Item(code, m_section));
    m_engine.check(m_section->put_Height(height));
    m_height = height;
    style = objects;
    return m_section;
}

Ref<ISection> Designer::appendSection(std::u16string_view area, std::int32_t height, const Style& objects)
{
    m_engine.check(m_engine.get(*getArea(area), &IArea::get_Sections)->Add(plat::Variant::missing(), m_section));
    m_engine.check(m_section->put_Height(height));
    m_height = height;
    style = objects;
    return m_section;
}

Ref<IArea> Designer::getArea(std::u16string_view code) const
{
    Ref<IArea> area;
    m_engine.check(m_engine.get(*m_report, &IReport::get_Areas)->get_Item(code, area));
    return area;
}

template <typename Object>
Ref<Object> Designer::place(Ref<Object> object, Column column)
{
    Ref<IFontDisp> font = m_engine.get(*object, &Object::get_Font);
    m_engine.check(font->put_Name(u"Arial"));
    m_engine.check(font->put_Size(toFontSize(style.size)));
    m_engine.check(font->put_Bold(style.bold));
    m_engine.check(object->put_TextColor(style.colour));
    m_engine.check(object->put_HorAlignment(column.alignment));
    m_engine.check(object->put_CanGrow(false)); // a text that is too long is cut off
    m_engine.check(object->put_Width(column.width));
    m_engine.check(object->put_Height(points(style.size * 1.25)));
    m_engine.check(m_section->put_Height(m_height)); // the section has grown if the new object was higher at first
    return object;
}

Ref<IFieldObject> Designer::addField(std::u16string_view field, Column column)
{
    Ref<IFieldObject> object;
    m_engine.check(m_section->AddFieldObject(field, column.left, style.top, object), "add " + plat::toUtf8(field));
    return place(object, column);
}

Ref<IFieldObject> Designer::addSum(std::u16string_view field, Column column)
{
    Ref<IFieldObject> object;
    m_engine.check(m_section->AddSummaryFieldObject(field, vxSTSum, column.left, style.top, {}, object),
        "add the sum of " + plat::toUtf8(field));
    return place(object, column);
}

Ref<IFieldObject> Designer::addSpecialField(VXSpecialVarType type, Column column)
{
    Ref<IFieldObject> object;
    m_engine.check(m_section->AddSpecialVarFieldObject(type, column.left, style.top, object));
    return place(object, column);
}

Ref<ITextObject> Designer::addText(std::u16string_view text, Column column)
{
    Ref<ITextObject> object;
    m_engine.check(m_section->AddTextObject(text, column.left, style.top, {}, object));
    return place(object, column);
}

Ref<ITextObject> Designer::addText(std::u16string_view text, std::u16string_view fieldBehind, Column column)
{
    Ref<ITextObject> object = addText(text, column);
    auto position = static_cast<std::int32_t>(text.size() + 1);
    m_engine.check(m_engine.get(*object, &ITextObject::get_FieldElements)->Add(position, fieldBehind));
    return place(object, column);
}

Ref<IGraphObject> Designer::addChart(
    VXGraphDataType type, std::u16string_view value, std::u16string_view by, Column column, std::int32_t height)
{
    Ref<IGraphObject> chart;
    m_engine.check(m_section->AddGraphObject(type, column.left, style.top, {}, chart), "add a chart");
    m_engine.check(chart->put_Width(column.width));
    m_engine.check(chart->put_Height(height));
    m_engine.check(m_section->put_Height(m_height));
    m_engine.check(m_engine.get(*chart, &IGraphObject::get_ConditionFields)->Add(by), "chart by " + plat::toUtf8(by));
    m_engine.check(m_engine.get(*chart, &IGraphObject::get_SummaryFields)->Add(value), "chart " + plat::toUtf8(value));
    for (auto font :
        {&IGraphObject::get_LegendFont, &IGraphObject::get_GroupLabelFont, &IGraphObject::get_DataLabelFont})
        m_engine.check(m_engine.get(*chart, font)->put_Size(toFontSize(style.size * 0.75)));
    m_engine.check(m_engine.get(*chart, &IGraphObject::get_TitleFont)->put_Size(toFontSize(style.size)));
    return chart;
}

void Designer::addLine(
    std::int32_t top, std::int32_t left, std::int32_t right, std::int32_t thickness, std::uint32_t colour)
{
    Ref<ILineObject> line;
    m_engine.check(m_section->AddLineObject(left, top, right, top, {}, line));
    m_engine.check(line->put_LineThickness(thickness));
    m_engine.check(line->put_LineColor(colour));
}

// --- Formats. A field that is given none follows the user's locale.

Ref<ICrossTabObject> Designer::addCrossTab(std::initializer_list<std::u16string_view> rows, std::u16string_view columns,
    std::u16string_view summed, std::initializer_list<std::uint32_t> colours)
{
    Ref<ICrossTabObject> crossTab;
    m_engine.check(m_section->AddCrossTabObject(0, style.top, crossTab));
    const std::uint32_t* colour = colours.begin();
    m_engine.check(crossTab->put_RowGrandTotalColor(*colour));
    m_engine.check(crossTab->put_ColumnGrandTotalColor(*colour));
    Ref<ICrossTabGroup> group;
    for (std::u16string_view field : rows) {
        m_engine.check(m_engine.get(*crossTab, &ICrossTabObject::get_RowGroups)->Add(field, group));
        if (++colour < colours.end())
            m_engine.check(group->put_BackColor(*colour));
    }
    m_engine.check(m_engine.get(*crossTab, &ICrossTabObject::get_ColumnGroups)->Add(columns, group));
    m_engine.check(m_engine.get(*crossTab, &ICrossTabObject::get_SummaryFields)->Add(summed));
    return crossTab;
}

void Designer::formatNumber(IFieldObject& field, const Number& number) const
{
    m_engine.check(field.put_UseSystemDefaults(false));
    m_engine.check(field.put_DecimalPlaces(number.decimals));
    m_engine.check(field.put_RoundingType(static_cast<VXRoundingType>(vxRoundToUnit - number.decimals)));
    m_engine.check(field.put_DecimalSymbol(u"."));
    m_engine.check(field.put_ThousandSymbol(u","));
    m_engine.check(field.put_ThousandsSeparators(number.separatesThousands));
    m_engine.check(field.put_NegativeType(vxLeadingMinus));
    m_engine.check(field.put_CurrencySymbolType(number.currency.empty() ? vxCSTNoSymbol : vxCSTFloatingSymbol));
    m_engine.check(field.put_CurrencyPositionType(vxLeadingCurrencyInsideNegative));
    m_engine.check(field.put_CurrencySymbol(number.currency));
}

void Designer::formatDate(
    IFieldObject& field, VXDateOrder order, VXMonthType month, std::u16string_view separator) const
{
    m_engine.check(field.put_UseSystemDefaults(false));
    m_engine.check(field.put_DateWindowsDefaultType(vxNotUsingWindowsDefaults));
    m_engine.check(field.put_DateOrder(order));
    m_engine.check(field.put_YearType(vxLongYear));
    m_engine.check(field.put_MonthType(month));
    m_engine.check(field.put_DayType(vxLeadingZeroNumericDay));
    m_engine.check(field.put_DateFirstSeparator(separator));
    m_engine.check(field.put_DateSecondSeparator(separator));
}
