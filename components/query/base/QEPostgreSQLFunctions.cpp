#include "query/base/QEPostgreSQLFunctions.h"

#include "platform/files/Text.h"

using Arguments = std::span<const std::u16string>;

// What stands for a function: #1 is its first argument, #* are all, and #W is the word among them that says what the
// function does. #U is that of a time that is always as long. Those that have the same name in PostgreSQL are missing.
static constexpr struct {
    std::u16string_view name;
    std::u16string_view sql;
    std::size_t argumentCount = 0; // 0: any
} functions[] = {
    {u"CHAR", u"chr(#*)"},
    {u"CONCAT", u"concat(CAST(#1 AS text), CAST(#2 AS text))", 2},
    {u"INSERT", u"overlay(#1 PLACING #4 FROM #2 FOR #3)", 4},
    {u"LCASE", u"lower(#*)"},
    {u"LENGTH", u"char_length(#*)"},
    {u"LOCATE", u"position((#1) IN (#2))", 2},
    {u"LOCATE", u"(strpos(substring(#2 FROM #3), #1) + #3 - 1)", 3},
    {u"SPACE", u"repeat(' ', #*)"},
    {u"SUBSTRING", u"substr(#*)"},
    {u"UCASE", u"upper(#*)"},

    {u"CEILING", u"ceil(#*)"},
    {u"LOG", u"ln(#*)"},
    {u"LOG10", u"log(#*)"},
    {u"RAND", u"random()"},
    {u"TRUNCATE", u"trunc(#*)"},

    {u"CURDATE", u"current_date"},
    {u"CURRENT_DATE", u"current_date"},
    {u"CURTIME", u"current_time"},
    {u"CURRENT_TIME", u"current_time"},
    {u"CURRENT_TIMESTAMP", u"current_timestamp"},
    {u"DAYNAME", u"to_char(#1, 'Day')", 1},
    {u"DAYOFMONTH", u"CAST(extract(day FROM #1) AS integer)", 1},
    {u"DAYOFWEEK", u"(CAST(extract(dow FROM #1) AS integer) + 1)", 1},
    {u"DAYOFYEAR", u"CAST(extract(doy FROM #1) AS integer)", 1},
    {u"HOUR", u"CAST(extract(hour FROM #1) AS integer)", 1},
    {u"MINUTE", u"CAST(extract(minute FROM #1) AS integer)", 1},
    {u"MONTH", u"CAST(extract(month FROM #1) AS integer)", 1},
    {u"MONTHNAME", u"to_char(#1, 'Month')", 1},
    {u"QUARTER", u"CAST(extract(quarter FROM #1) AS integer)", 1},
    {u"SECOND", u"CAST(extract(second FROM #1) AS integer)", 1},
    {u"WEEK", u"CAST(extract(week FROM #1) AS integer)", 1},
    {u"YEAR", u"CAST(extract(year FROM #1) AS integer)", 1},
    {u"TIMESTAMPADD", u"(#2 * INTERVAL '1 #W' + #3)", 3},
    {u"TIMESTAMPDIFF",
        u"CAST((-extract(epoch FROM #2) + extract(epoch FROM #3)) / extract(epoch FROM INTERVAL '1 #U') AS integer)",
        3},

    {u"CONVERT", u"CAST(#1 AS #W)", 2},
    {u"DATABASE", u"CAST(current_database() AS text)"},
    {u"IFNULL", u"coalesce(#*)"},
    {u"USER", u"CAST(current_user AS text)"},
};

// "SQL_TSI_DAY" is a unit of time, and "SQL_INTEGER" a type.
static std::u16string_view translateWord(std::u16string_view word)
{
    static constexpr std::pair<std::u16string_view, std::u16string_view> words[] = {
        {u"SQL_TSI_FRAC_SECOND", u"microsecond"}, {u"SQL_TSI_SECOND", u"second"}, {u"SQL_TSI_MINUTE", u"minute"},
        {u"SQL_TSI_HOUR", u"hour"}, {u"SQL_TSI_DAY", u"day"}, {u"SQL_TSI_WEEK", u"week"}, {u"SQL_TSI_MONTH", u"month"},
        {u"SQL_TSI_YEAR", u"year"}, {u"SQL_BIGINT", u"bigint"}, {u"SQL_BIT", u"bit"}, {u"SQL_CHAR", u"varchar"},
        {u"SQL_DECIMAL", u"numeric"}, {u"SQL_DOUBLE", u"float8"}, {u"SQL_FLOAT", u"float8"},
        {u"SQL_INTEGER", u"integer"}, {u"SQL_LONGVARCHAR", u"text"}, {u"SQL_NUMERIC", u"numeric"},
        {u"SQL_REAL", u"real"}, {u"SQL_SMALLINT", u"smallint"}, {u"SQL_TYPE_DATE", u"date"},
        {u"SQL_TYPE_TIME", u"time"}, {u"SQL_TYPE_TIMESTAMP", u"timestamp"}, {u"SQL_VARCHAR", u"varchar"},
        {u"SQL_WCHAR", u"varchar"}, {u"SQL_WLONGVARCHAR", u"text"}, {u"SQL_WVARCHAR", u"varchar"}};
    auto found = std::ranges::find_if(words, [word](auto& each) { return plat::equalsIgnoreCase(each.first, word); });
    return found == std::end(words) ? std::u16string_view() : found->second;
}

static std::u16string join(Arguments arguments)
{
    std::u16string text;
    for (const std::u16string& each : arguments)
        (text += text.empty() ? u"" : u", ") += each;
    return text;
}

std::optional<std::u16string> QEWritePostgreSQLFunction(std::u16string_view name, Arguments arguments)
{
    const auto* found = std::ranges::find_if(functions, [&](const auto& each) {
        return plat::equalsIgnoreCase(each.name, name)
            && (each.argumentCount == 0 || each.argumentCount == arguments.size());
    });
    if (found == std::end(functions))
        return std::u16string(name) + u"(" + join(arguments) + u")";
    std::u16string_view rest = found->sql;
    if (rest.find(u'#') == rest.npos && !arguments.empty())
        return {};
    std::u16string sql;
    std::size_t next = 0; // the first argument that may have the next marker
    for (std::size_t sign = rest.find(u'#'); sign != rest.npos; sign = rest.find(u'#')) {
        const char16_t kind = rest[sign + 1];
        sql += rest.substr(0, sign);
        rest.remove_prefix(sign + 2);
        if (kind == u'*') {
            sql += join(arguments);
        } else if (kind == u'W' || kind == u'U') {
            const std::u16string_view word = translateWord(arguments[arguments.size() == 2 ? 1 : 0]);
            if (word.empty() || (kind == u'U' && (word == u"month" || word == u"year")))
                return {};
            sql += word;
        } else {
            const auto place = static_cast<std::size_t>(kind - u'1');
            const bool hasMarker = arguments[place].find(u'?') != std::u16string::npos;
            if (hasMarker && std::exchange(next, place + 1) > place)
                return {};
            sql += arguments[place];
        }
    }
    return sql += rest;
}
