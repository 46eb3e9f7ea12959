/*
 * Presents rows in memory to the report engine as a cursor that it can walk through. The
 * constructor checks the shape of the rows and keeps them in shared, constant data. addTo and
 * giveTo both call makeCursor, which checks the values against the types of their columns and then
 * builds small objects with the members that the engine calls by name. Each cursor counts its rows
 * on its own but shares the data, so it can outlive the Records that made it.
 */
#include "Records.h"

#include <algorithm>
#include <cmath>

struct Records::Data {
    std::vector<std::u16string> columns;
    std::vector<Row> rows;

    // The first value that isn't null settles the type, and later ones can only widen it: from i4
    // to i8 or r8, from i8 to r8, and from a day to a date with a time. So 20, 38.5, 7 gives r8,
    // and the 7 doesn't narrow it again.
    std::int32_t getType(std::size_t column) const // "empty" without a value; the report then keeps the type it knows
    {
        std::int32_t type = plat::vt::empty;
        for (const Row& row : rows) {
            const auto* date = row[column].getIf<plat::VariantDate>();
            // A date is stored as a number of days with the time as the fraction, so a whole
            // number means that there is no time.
            const std::int32_t next = date && date->days == std::floor(date->days) ? day : row[column].getType();
            const bool isWhole = type == plat::vt::i4 || type == plat::vt::i8;
            const bool isWider = isWhole ? next == plat::vt::i8 || next == plat::vt::r8 // 20, then 38.5
                                         : type == day && next == plat::vt::date;
            if (isWider || (type == plat::vt::empty && next != plat::vt::null))
                type = next;
        }
        return type;
    }

    // The report would have nothing where a value can't take the type of its column.
    void check(const Engine& engine) const
    {
        for (std::size_t column = 0; column < columns.size(); ++column) {
            const std::int32_t type = getType(column);
            // A day is a type for the description of the column alone. The values themselves are
            // dates, so they are compared with that. A column of nulls has the type "empty", but
            // then no value gets as far as the conversion.
            const auto wanted = type == day ? plat::vt::date : static_cast<plat::VariantType>(type);
            for (std::size_t row = 0; row < rows.size(); ++row) {
                // A copy, because the conversion changes it in place. The result is dropped, as
                // only its success matters, and the cursor hands out the value as it was given.
                plat::Variant value = rows[row][column];
                const bool isNull = value.getType() == plat::vt::empty || value.getType() == plat::vt::null;
                if (!isNull && value.getType() != wanted && failed(engine.getServices().changeType(value, wanted)))
                    throw std::invalid_argument("record " + std::to_string(row + 1) + " has another kind of value than "
                        + "those before it in the column " + plat::toUtf8(columns[column]));
            }
        }
    }

private:
    static constexpr std::int32_t day = 133; // a date without a time
};

namespace {

// An object that is called by names, as languages for scripts do.
class Named final : public plat::Implements<plat::Object, plat::IDispatch> {
public:
    using Member = std::function<plat::Variant(const plat::DispatchArguments&)>;
    using Members = std::vector<std::pair<std::u16string_view, Member>>;

    explicit Named(Members members)
        : m_members(std::move(members))
    {
    }
    // The number of a member is its index in the list. Only the first name is looked up, and upper
    // and lower case have to match.
    plat::HResult getIDsOfNames(std::span<const std::u16string_view> names, std::int32_t* ids) override
    {
        const auto found = std::ranges::find(m_members, names[0], &Members::value_type::first);
        ids[0] = static_cast<std::int32_t>(found - m_members.begin());
        return found == m_members.end() ? plat::DISP_E_UNKNOWNNAME : plat::S_OK;
    }
    // Expects a number that getIDsOfNames has found. The kind of call makes no difference, so
    // reading EOF and calling MoveNext take the same way.
    plat::HResult invoke(std::int32_t id, plat::CallKind, const plat::DispatchArguments& arguments,
        plat::Variant* result, plat::ExceptionInfo*, std::uint32_t*) override
    {
        plat::Variant value = m_members[static_cast<std::size_t>(id)].second(arguments);
        // A caller that wants no result passes null, but the member has run all the same, which is
        // what counts for MoveNext.
        if (result)
            *result = std::move(value);
        return plat::S_OK;
    }

private:
    // The names are views, so they have to outlive the object. Those given here are literals.
    Members m_members;
};

plat::Variant makeObject(Named::Members members)
{
    return Ref<plat::IDispatch>(plat::makeObject<Named>(std::move(members)).get());
}

} // namespace

Records::Records(std::vector<std::u16string> columns, std::vector<Row> rows)
{
    // Every lookup by column relies on this, as the rows are indexed later without a check.
    for (const Row& row : rows) {
        if (row.size() != columns.size())
            throw std::invalid_argument("a record has more or fewer values than there are columns");
    }
    m_data = std::make_shared<const Data>(std::move(columns), std::move(rows));
}

void Records::addTo(const Engine& engine, IReport& report, std::u16string_view table) const
{
    const Ref<IDatabase> database = engine.get(report, &IReport::get_Database);
    engine.check(engine.get(*database, &IDatabase::get_Tables)
                     ->Add(table, {}, makeCursor(engine), {}, u"vxdb_ado.dll", {}, {}, {}, {}, {}),
        "add the records " + plat::toUtf8(table));
}

void Records::giveTo(const Engine& engine, IReport& report, std::u16string_view name) const
{
    const Ref<IDatabase> database = engine.get(report, &IReport::get_Database);
    const Ref<IDatabaseTables> tables = engine.get(*database, &IDatabase::get_Tables);
    // Positions start at 1. The first table with exactly this name gets the records.
    for (std::int32_t position = 1; position <= engine.get(*tables, &IDatabaseTables::get_Count); ++position) {
        Ref<IDatabaseTable> table;
        engine.check(tables->get_Item(position, table));
        if (engine.get(*table, &IDatabaseTable::get_Name).view() == name)
            return engine.check(table->SetDataSource(makeCursor(engine), {}), "give records to " + plat::toUtf8(name));
    }
    throw std::runtime_error("the report has no table " + plat::toUtf8(name));
}

plat::Variant Records::makeCursor(const Engine& engine) const
{
    // Comes first, so that a report never receives a cursor with a value that doesn't fit.
    m_data->check(engine);
    using Arguments = const plat::DispatchArguments&;
    // Starts at 0. The functions below hold copies of this pointer, and so share one position:
    // MoveNext changes what Value returns in all fields.
    const auto row = std::make_shared<std::size_t>();
    std::vector<plat::Variant> fields;
    for (std::size_t column = 0; column < m_data->columns.size(); ++column) {
        // A field is made once for each column, not for each row. Its value is looked up when it
        // is asked for, so EOF has to be false by then.
        fields.push_back(makeObject({{u"Name", [=, data = m_data](Arguments) { return data->columns[column]; }},
            {u"Type", [=, data = m_data](Arguments) { return data->getType(column); }},
            {u"Value", [=, data = m_data](Arguments) { return data->rows[*row][column]; }}}));
    }
    const auto count = static_cast<std::int32_t>(fields.size());
    const plat::Variant list = makeObject({{u"Count", [=](Arguments) { return count; }},
        {u"Item", [=](Arguments given) {
             // The index of a field starts at 0 here, unlike the positions in the engine's own
             // lists.
             return fields[static_cast<std::size_t>(*given.values[0].getIf<std::int32_t>())];
         }}});
    // EOF compares for equality, so a reader has to ask for it before each step. Without any rows
    // it is true at once, as 0 == 0.
    return makeObject({{u"Fields", [=](Arguments) { return list; }},
        {u"EOF", [=, data = m_data](Arguments) { return *row == data->rows.size(); }},
        {u"MoveFirst",
            [=](Arguments) {
                *row = 0;
                return plat::Variant();
            }},
        {u"MoveNext", [=](Arguments) {
             ++*row;
             return plat::Variant();
         }}});
}
