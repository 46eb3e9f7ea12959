// Formulas for each of a million records, against the Lua interpreter with the same work on the same records. Both get
// the values of fields through the formula interface. "allocations" counts those of a record.
#include "../Allocations.h"
#include "formulas/base/FLFormulaCompiler.h"
#include "formulas/base/FLFormulaEvaluator.h"
#include "formulas/base/FLFormulaInterface.h"
#include "formulas/console/FLTableFormula.h"

#include <benchmark/benchmark.h>
#include <lua.hpp>

#include <random>

namespace {

// Plain data, so that a column can find its value by a byte offset. Texts end with a zero unit:
// the longest name, with 20 letters, fits into the 24 units with room to spare.
struct Record {
    double qty; // numbers in hundredths
    double price;
    double amount;
    double id;
    char16_t country[4];
    char16_t name[24];
};

// A field whose values lie in the records.
struct Column final : FLField {
    Column(std::u16string_view fieldName, RDValueType valueType, std::size_t place)
        : name(fieldName)
        , type(valueType)
        , offset(place)
    {
    }
    // Adds the braces that formulas put around a field: Qty becomes {Qty}.
    KTString getFormulaForm() const override { return u"{" + KTString(name) + u"}"; }
    FLFieldKind getFieldKind() const override { return FLFieldKind::database; }
    RDValueType getValueType() const override { return type; }
    // The bytes of the longest value, the name with 24 units of two bytes. The shorter fields give
    // the same figure.
    std::uint32_t getValueSize() const override { return 48; }
    FLFieldTime getEvaluationTime() const override { return FLFieldTime::recurring; }
    // Uses needn't be counted, since the columns are members of Sales and live as long as it does.
    void addUse() override { }
    void removeUse() override { }

    // Only a view. The names given below are literals, which last as long as the program.
    std::u16string_view name;
    RDValueType type;
    std::size_t offset;
};

// Plays the part of the report for the formulas: it finds fields by name and gives their bytes in
// the current record. Both contestants read from the one object that sales() returns.
class Sales final : public FLFormulaInterface {
public:
    Sales()
    {
        std::ignore = initialize(false);
        // A fixed seed gives the same records in every run, so that runs can be compared.
        std::mt19937 random(1);
        auto below = [&](std::uint32_t limit) { return random() % limit; };
        const char16_t* countries[] = {u"DE", u"FR", u"IT", u"ES", u"AT", u"PL"};
        const char16_t* names[] = {u"Ann Baker", u"Christopher Robinson", u"Li", u"Maria Gonzalez", u"Björn Åkesson"};
        m_records.resize(1'000'000);
        for (Record& record : m_records) {
            // In hundredths, quantities are 1 to 50, prices 1.00 to 1,000.99, amounts below
            // 100,000, and ids whole numbers below 1,000,000.
            record = {
                100.0 * (1 + below(50)), 1.0 * (100 + below(100000)), 1.0 * below(10000000), 100.0 * below(1000000)};
            // Three units are two letters and the closing zero.
            std::char_traits<char16_t>::copy(record.country, countries[below(6)], 3);
            const char16_t* name = names[below(5)];
            std::char_traits<char16_t>::copy(record.name, name, std::char_traits<char16_t>::length(name) + 1);
        }
        // Points into the vector, so the vector must not grow after this.
        m_current = m_records.data();
    }

    // Compares names exactly, with their case. A name that isn't found gives an error code instead
    // of a null pointer.
    KTResult<FLField*> findFieldByName(std::u16string_view name) override
    {
        for (Column& column : columns) {
            if (column.name == name)
                return &column;
        }
        return KTCode(1);
    }
    // Gives a pointer into the current record without copying, so the holder stays unused. The
    // cast relies on the field being a Column, as those from findFieldByName are.
    KTCode getFieldBytes(FLRecord, FLField& field, const void*& bytes, KTRef<FLDataValue>&) override
    {
        bytes = reinterpret_cast<const std::byte*>(m_current) + static_cast<Column&>(field).offset;
        return success;
    }
    // After the last record it begins again with the first, so any number of iterations can run.
    void next()
    {
        if (++m_current == m_records.data() + m_records.size())
            m_current = m_records.data();
    }

    std::array<Column, 6> columns {{
        {u"Qty", RDValueType::number, offsetof(Record, qty)},
        {u"Price", RDValueType::number, offsetof(Record, price)},
        {u"Amount", RDValueType::number, offsetof(Record, amount)},
        {u"Id", RDValueType::number, offsetof(Record, id)},
        {u"Country", RDValueType::string, offsetof(Record, country)},
        {u"Name", RDValueType::string, offsetof(Record, name)},
    }};

private:
    std::vector<Record> m_records;
    const Record* m_current;
};

// One task in both languages. The fields must stand in the order of the Lua function's parameters,
// since runLua pushes them in that order.
struct Work {
    const char* name;
    const char16_t* formula;
    const char* lua;
    std::vector<const char16_t*> fields; // arguments of the Lua function
};

const Work works[] = {
    {"product", u"{Qty} * {Price} * 1.19", "function(qty, price) return qty * price * 1.19 end", {u"Qty", u"Price"}},
    {"condition", u"if {Country} in [\"DE\",\"FR\",\"IT\"] then {Amount} * 0.9 else {Amount}",
        "function(country, amount) if country == 'DE' or country == 'FR' or country == 'IT' then return amount * 0.9 "
        "else return amount end end",
        {u"Country", u"Amount"}},
    {"text", u"UpperCase(Left({Name}, 10)) & \"-\" & ToText({Id}, 0)",
        "function(name, id) return string.upper(string.sub(name, 1, 10)) .. '-' .. string.format('%.0f', id) end",
        {u"Name", u"Id"}},
    {"loop", u"local numbervar total := 0; local numbervar i; for i := 1 to 100 do total := total + i; total",
        "function() local total = 0 for i = 1, 100 do total = total + i end return total end", {}},
};

// The records are made at the first call, not at registration, so listing the benchmarks doesn't
// have to wait for a million of them.
Sales& sales()
{
    static Sales records;
    return records;
}

} // namespace

// Runs either contestant. Moving to the next record is part of both times, so it doesn't favour
// one of them.
template <typename Evaluate>
static void measure(benchmark::State& state, Evaluate evaluate)
{
    for (int i = 0; i < 1000; ++i) { // texts get their memory
        evaluate();
        sales().next();
    }
    // Counts calls of operator new after the warm-up. Lua's standard allocator uses realloc and
    // free, so the memory of its texts and tables isn't in this figure.
    std::size_t before = allocations;
    for (auto _ : state) {
        evaluate();
        sales().next();
    }
    state.counters["allocations"] = static_cast<double>(allocations - before) / static_cast<double>(state.iterations());
}

static void runFormula(benchmark::State& state, const Work& work)
{
    // Compiled once, before the clock starts; the loop measures evaluation alone.
    FLTableFormula formula(work.formula);
    if (sales().getCompiler().compile(formula).failed())
        return state.SkipWithError("doesn't compile");
    measure(state, [&] {
        if (sales().getEvaluator().evaluate(formula, false).failed())
            state.SkipWithError("fails");
    });
}

static void push(lua_State* lua, Column& column)
{
    const void* bytes = nullptr;
    KTRef<FLDataValue> holder;
    // A value that is missing or can't be read becomes nil, so the function still gets its full
    // number of arguments.
    if (sales().getFieldBytes(FLRecord::current, column, bytes, holder).failed() || !bytes)
        return lua_pushnil(lua);
    // The records hold hundredths, while the Lua functions calculate with the plain number: 250
    // becomes 2.5.
    if (column.type == RDValueType::number)
        return lua_pushnumber(lua, *static_cast<const double*>(bytes) * 0.01);
    char text[64]; // Latin letters, for which this is enough
    std::size_t length = 0;
    // Turns UTF-16 into UTF-8 with at most two bytes a unit, enough for units below 0x800. The
    // letter ö, 0xF6, becomes 0xC3 and 0xB6. A name has at most 23 units before its zero, so 46 of
    // the 64 bytes suffice.
    for (auto unit = static_cast<const char16_t*>(bytes); *unit; ++unit) {
        if (*unit >= 0x80)
            text[length++] = static_cast<char>(0xC0 | *unit >> 6);
        text[length++] = static_cast<char>(*unit < 0x80 ? *unit : 0x80 | (*unit & 0x3F));
    }
    lua_pushlstring(lua, text, length);
}

static void runLua(benchmark::State& state, const Work& work)
{
    lua_State* lua = luaL_newstate();
    luaL_openlibs(lua);
    // The word return makes the chunk leave the compiled function on the stack, at index 1, where
    // it stays for the whole run.
    if (luaL_dostring(lua, (std::string("return ") + work.lua).c_str()) != LUA_OK)
        return state.SkipWithError(lua_tostring(lua, -1));
    std::vector<Column*> columns;
    // Looked up once here, so that the search by name isn't timed.
    for (const char16_t* name : work.fields)
        columns.push_back(static_cast<Column*>(*sales().findFieldByName(name)));
    measure(state, [&] {
        // lua_call takes the function and its arguments off the stack, so it is given a copy.
        lua_pushvalue(lua, 1);
        for (Column* column : columns)
            push(lua, *column);
        lua_call(lua, static_cast<int>(columns.size()), 1);
        // Numbers are told apart first, because lua_tostring would turn a number into text and add
        // that work to the time.
        if (lua_type(lua, -1) == LUA_TNUMBER)
            benchmark::DoNotOptimize(lua_tonumber(lua, -1));
        else
            benchmark::DoNotOptimize(lua_tostring(lua, -1));
        // Removes the result, which leaves the function alone on the stack for the next round.
        lua_pop(lua, 1);
    });
    lua_close(lua);
}

// The lambda runs while static objects are set up, before main, and its value is of no interest.
// Each task is registered as a pair, such as product/formula and product/lua.
static const int registered = [] {
    for (const Work& work : works) {
        benchmark::RegisterBenchmark((std::string(work.name) + "/formula").c_str(), runFormula, work);
        benchmark::RegisterBenchmark((std::string(work.name) + "/lua").c_str(), runLua, work);
    }
    return 0;
}();
