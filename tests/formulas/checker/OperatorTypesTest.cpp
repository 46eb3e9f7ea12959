/*
 * Checks which operand types each operator accepts, what type results, how operands are converted
 * or swapped, and which message and place are given for a refusal. The first test condenses the
 * results for all pairs of seven single types into a grid, and the next two compare complete trees
 * and messages. The last test concerns the height of the tree, which depends on the swapping that
 * the earlier tables show. All of them work on the text returned by check, where a closing angle
 * bracket marks a refusal.
 */
#include "formulas/checker/CheckerFixture.h"

class OperatorTypesTest : public CheckerTest {
protected:
    // What an operator gives, with a row for each type on the left; "." where the operands don't go together.
    std::string grid(const std::string& operation)
    {
        // Sets the order of both rows and columns, so the grids below depend on it.
        static constexpr const char* fields[] = {"n", "c", "b", "d", "t", "dt", "s"};
        static const std::map<std::string, const char*> names {{"number", "n"}, {"currency", "c"}, {"boolean", "b"},
            {"date", "d"}, {"time", "t"}, {"dateTime", "dt"}, {"string", "s"}};
        // The raw strings below begin with a line break right after their opening parenthesis, so
        // the grid has to begin with one too.
        std::string text = "\n";
        for (const char* left : fields) {
            for (const char* right : fields) {
                std::string tree = check("{" + std::string(left) + "} " + operation + " {" + right + "}");
                // Takes the type of the outermost node.
                // "Add:currency(CurrencyOf:currency({n}:number), {c}:currency)" is cut at the
                // first parenthesis to "Add:currency", and what follows the first colon is
                // "currency", shown as c.
                std::string type = tree.substr(0, tree.find('(')).substr(tree.find(':') + 1);
                // The refusal is tested first because the type cut out of a message is
                // meaningless. A type without a short name is written in full, which makes an
                // unexpected range or array visible in the grid.
                text += tree.ends_with('>') ? "." : names.contains(type) ? names.at(type) : type;
                // Compares pointers, not text, which works because right is a copy of an element
                // of the same array. The last column ends the row, so no space is left at its end.
                text += right == fields[6] ? '\n' : ' ';
            }
        }
        return text;
    }
};

TEST_F(OperatorTypesTest, singleValues)
{
    struct {
        const char* operation;
        // The row is the left operand and the column the right one, and the grids need not be
        // symmetric. For "+", row d has dt in column t, because a date and a time make a
        // date-time, but row t has "." in column d. For "\", currency by currency gives a number,
        // while a number by currency is refused.
        const char* grid; // n c b d t dt s
    } const cases[] = {
        {"+", R"(
n c . d t dt .
c c . . . . .
. . . . . . .
d . . . dt . .
t . . . . . .
dt . . . . . .
. . . . . . s
)"},
        {"-", R"(
n c . . . . .
c c . . . . .
. . . . . . .
d . . n . n .
t . . . n . .
dt . . n . n .
. . . . . . .
)"},
        {"*", R"(
n c . . . . .
c . . . . . .
. . . . . . .
. . . . . . .
. . . . . . .
. . . . . . .
. . . . . . .
)"},
        {"\\", R"(
n . . . . . .
c n . . . . .
. . . . . . .
. . . . . . .
. . . . . . .
. . . . . . .
. . . . . . .
)"},
        {"mod", R"(
n . . . . . .
c c . . . . .
. . . . . . .
. . . . . . .
. . . . . . .
. . . . . . .
. . . . . . .
)"},
        {"%", R"(
n n . . . . .
n n . . . . .
. . . . . . .
. . . . . . .
. . . . . . .
. . . . . . .
. . . . . . .
)"},
        {"<", R"(
b b . . . . .
b b . . . . .
. . . . . . .
. . . b . b .
. . . . b . .
. . . b . b .
. . . . . . b
)"},
        {"=", R"(
b b . . . . .
b b . . . . .
. . b . . . .
. . . b . b .
. . . . b . .
. . . b . b .
. . . . . . b
)"},
        {"in", R"(
. . . . . . .
. . . . . . .
. . . . . . .
. . . . . . .
. . . . . . .
. . . b . . .
. . . . . . b
)"},
    };
    // The whole grid is compared at once, so a failure prints both grids and shows all the pairs
    // that changed.
    for (const auto& [operation, expected] : cases)
        EXPECT_EQ(grid(operation), expected) << operation;
}

TEST_F(OperatorTypesTest, conversionsAndOrderOfOperands)
{
    // Swapping keeps the meaning by turning the comparison round: {d} < {dt} becomes Greater with
    // {dt} on the left, and {n range} > {n} becomes Less with {n} on the left. Equality with a set
    // or with a whole day becomes In.
    struct {
        const char* text;
        // As the end of a range, a date is taken at the start or the end of its day so that the
        // day is wholly in or wholly out. In {dt} to {d} the day is included, hence
        // ToDateTimeAtEnd; in {dt} to_ {d} it is excluded, hence ToDateTimeAtStart. For a lower
        // end it is the other way round.
        const char* tree;
    } const cases[] = {
        // Numbers go to the right of what they are added to or multiplied with, whole ones as integers.
        {"{n} * {c}", "Multiply:currency({c}:currency, {n}:number)"},
        {"2 + {d}", "Add:date({d}:date, 2)"},
        {"{n} + {c}", "Add:currency(CurrencyOf:currency({n}:number), {c}:currency)"},
        {"{d} - {dt}", "Subtract:number(ToDateTimeAtStart:dateTime({d}:date), {dt}:dateTime)"},

        // Arrays and ranges are joined to arrays.
        {"{b} + {b array}", "Add:booleanArray(ToArray:booleanArray({b}:boolean), {b array}:booleanArray)"},
        {"{n array} + {c}",
            "Add:currencyArray(ToCurrencyArray:currencyArray({n array}:numberArray), "
            "ToArray:currencyArray({c}:currency))"},
        {"{n range} + {n array}",
            "Add:numberRangeArray(ToArray:numberRangeArray({n range}:numberRange), "
            "ToRangeArray:numberRangeArray({n array}:numberArray))"},

        // A date stands for its whole day.
        {"{dt} < {d}", "Less:boolean({dt}:dateTime, ToDateTimeRange:dateTimeRange(ToRange:dateRange({d}:date)))"},
        {"{d} < {dt}", "Greater:boolean({dt}:dateTime, ToDateTimeRange:dateTimeRange(ToRange:dateRange({d}:date)))"},
        {"{d} = {dt}", "In:boolean({dt}:dateTime, ToDateTimeRange:dateTimeRange(ToRange:dateRange({d}:date)))"},
        {"{dt} in {d array}",
            "In:boolean({dt}:dateTime, "
            "ToDateTimeRangeArray:dateTimeRangeArray(ToRangeArray:dateRangeArray({d array}:dateArray)))"},
        {"{dt} in [{dt}, {d}]",
            "In:boolean({dt}:dateTime, Array:dateTimeRangeArray(ToRange:dateTimeRange({dt}:dateTime), "
            "ToDateTimeRange:dateTimeRange(ToRange:dateRange({d}:date))))"},
        {"{dt} in [{dt}, {dt}]", "In:boolean({dt}:dateTime, Array:dateTimeArray({dt}:dateTime, {dt}:dateTime))"},
        {"{d} to {dt}", "RangeTo:dateTimeRange(ToDateTimeAtStart:dateTime({d}:date), {dt}:dateTime)"},
        {"{dt} to {d}", "RangeTo:dateTimeRange({dt}:dateTime, ToDateTimeAtEnd:dateTime({d}:date))"},
        {"{dt} to_ {d}", "RangeToExcludingHigh:dateTimeRange({dt}:dateTime, ToDateTimeAtStart:dateTime({d}:date))"},
        {"{d} _to {dt}", "RangeToExcludingLow:dateTimeRange(ToDateTimeAtEnd:dateTime({d}:date), {dt}:dateTime)"},

        // Sets of values are on the right.
        {"{n range} > {n}", "Less:boolean({n}:number, {n range}:numberRange)"},
        {"{s array} = {s}", "In:boolean({s}:string, {s array}:stringArray)"},
        {"{c} in {n range array}",
            "In:boolean({c}:currency, ToCurrencyRangeArray:currencyRangeArray({n range array}:numberRangeArray))"},
        {"{s} like {s array}", "Like:boolean({s}:string, {s array}:stringArray)"},
        {"upTo {d}", "UpTo:dateRange({d}:date)"},

        // Signs vanish where they can.
        {"not not {b}", "{b}:boolean"},
        {"not not not {b}", "Not:boolean({b}:boolean)"},
        {"- + - {c}", "{c}:currency"},
        {"-5", "-5"},
        {"-0", "0"},
        {"$-5", "$-5"},
        {"$ {c}", "{c}:currency"},
        {"$ {n}", "CurrencyOf:currency({n}:number)"},

        {"{s}[2]", "Subscript:string({s}:string, 2)"},
        {"{s}[2 to 3]", "Subscript:string({s}:string, 2 to 3)"},
        {"{n range array}[{n}]", "Subscript:numberRange({n range array}:numberRangeArray, {n}:number)"},
        {"{n array}[{n range}]", "Subscript:numberArray({n array}:numberArray, {n range}:numberRange)"},
        {"[1, $2]", "Array:currencyArray(CurrencyOf:currency(1), $2)"},
        {"[{d} to {d}, {dt}]",
            "Array:dateTimeRangeArray(ToDateTimeRange:dateTimeRange(RangeTo:dateRange({d}:date, {d}:date)), "
            "ToRange:dateTimeRange({dt}:dateTime))"},
    };
    for (const auto& [text, tree] : cases)
        EXPECT_EQ(check(text), tree) << text;
}

TEST_F(OperatorTypesTest, messagesAndTheirPlaces)
{
    // These texts differ in which types they list, and that tells what the operator would have
    // taken. The one for ordered values is the one for moments with strings added, and the one for
    // scalars adds booleans to that.
    const std::string subscript = "This array must be subscripted.  For example: Array [i].";
    const std::string amount = "A number, or currency amount is required here.";
    const std::string ordered = "A number, currency amount, date, time, date-time, or string is required here.";
    const std::string moment = "A number, currency amount, date, time, or date-time is required here.";
    const std::string scalar = "A number, currency amount, boolean, date, time, date-time, or string is required here.";
    struct {
        // Strings rather than character pointers, as in the tables above, because the messages are
        // put together from the constants and a place.
        std::string text;
        // The place tells which operand is blamed. {n} + {s} blames the right one, since a number
        // on the left could be added to other types, whereas {n array} + {s} blames the left one.
        // {b} + {b} asks for a boolean array because single booleans can be joined to an array but
        // not added to each other.
        std::string message;
    } const cases[] = {
        {"{b} + {b}", "A boolean array is required here. <{b}>"},
        {"{n} + {s}", moment + " <{s}>"},
        {"{n} + {d array}", subscript + " <{d array}>"},
        {"{c} + {s}", "A currency amount is required here. <{s}>"},
        {"{d} + {t array}", "A number is required here. <{t array}>"},
        {"{d} + {n array}", subscript + " <{n array}>"},
        {"{s} + {n}", "A string is required here. <{n}>"},
        {"{n array} + {s}", ordered + " <{n array}>"},
        {"{d} - {d array}", subscript + " <{d array}>"},
        {"{b array} - {n}", subscript + " <{b array}>"},
        {"{s} - {n}", moment + " <{s}>"},
        {"{n} * {s}", amount + " <{s}>"},
        {"{c} * {c}", "A number is required here. <{c}>"},
        {"{s} * {n}", amount + " <{s}>"},
        {"{n} / {c}", "A number is required here. <{c}>"},
        {"{c} % {s}", amount + " <{s}>"},
        {"{n array} mod 2", subscript + " <{n array}>"},
        {"{n} ^ {c}", "A number is required here. <{c}>"},
        {"{n} & {n range array}", scalar + " <{n range array}>"},
        {"- {s}", amount + " <{s}>"},
        {"not {n}", "A boolean is required here. <{n}>"},
        {"{b} or {b array}", subscript + " <{b array}>"},
        {"{b} < {b}", ordered + " <{b}>"},
        {"{n} < {n array}", subscript + " <{n array}>"},
        {"{n range} < {n range}", "A number is required here. <{n range}>"},
        {"{t} > {d}", "A time is required here. <{d}>"},
        {"{dt} = {n}", "A date-time is required here. <{n}>"},
        {"{n} in {n}", "A number range is required here. <{n}>"},
        {"{b} in {b}", "A boolean array is required here. <{b}>"},
        {"{s} in {n}", "A string is required here. <{n}>"},
        {"{n array} in {n array}", subscript + " <{n array}>"},
        {"{n range} = {n range}", ordered + " <{n range}>"},
        {"{s array} like {s}", "A string is required here. <{s array}>"},
        {"{n} to {s}", "A number is required here. <{s}>"},
        {"{b} to {b}", ordered + " <{b}>"},
        {"upFrom {n array}", subscript + " <{n array}>"},
        {"{s}[{c}]", "A number is required here. <{c}>"},
        {"{n}[1]", "A string or an array of values is required here. <{n}>"},
        {"[{n}, {s}]", "A number is required here. <{s}>"},
        {"[{n}, {n array}]", subscript + " <{n array}>"},
    };
    for (const auto& [text, message] : cases)
        EXPECT_EQ(check(text), message) << text;

    // The first item is already there and the loop adds 999, which makes exactly 1000, the most
    // that an array takes. The item after that is written as 1001 so that its place in the message
    // can't be confused with one of the ones.
    std::string items = "[1";
    for (int i = 2; i <= 1000; ++i)
        items += ", 1";
    EXPECT_TRUE(check(items + "]").starts_with("Array:numberArray("));
    EXPECT_EQ(check(items + ", 1001]"), "Too many items have been given to this array. <1001>");
}

// Each addition of a date puts the whole left side below the new sum.
TEST_F(OperatorTypesTest, swappedOperandsMakeNoTreeTooHigh)
{
    // Both formulas get 4000 operators and are equally long as text, so a difference in the
    // outcome comes from the shape of the tree alone.
    std::string flat = "{d}";
    std::string swapped = "{d}";
    for (int i = 0; i < 2000; ++i) {
        // A date minus or plus a number is a date again, and the number is already on the right,
        // so nothing is swapped.
        flat += " - {n} + {n}";
        // {d} - {d} is a number, and adding a date to it gives Add:date with the new date on the
        // left and everything before it on the right. Each round thus nests the earlier tree in a
        // right operand.
        swapped += " - {d} + {d}";
    }
    EXPECT_TRUE(check(flat).starts_with("Add:date("));
    // Only the beginning is compared, which leaves the reported place open.
    EXPECT_TRUE(check(swapped).starts_with("The formula is too long."));
}
