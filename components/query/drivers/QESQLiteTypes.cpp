#include "query/drivers/QESQLite.h"

#include <charconv>

// A bit for each letter that the text has. Digits share those of letters.
static constexpr std::uint32_t findLetters(std::string_view text)
{
    std::uint32_t letters = 0;
    for (const char c : text)
        letters |= std::uint32_t {1} << (c & 31);
    return letters;
}

// The first word that a declaration contains decides. The first row of a type is how this type is declared.
static constexpr struct {
    std::string_view word;
    QEType type;
    std::uint32_t letters = findLetters(word); // tells quickly of most words that a declaration can't contain them
} declarations[] = {
    {"TEXT", QEType::string},
    {"INTERVAL", QEType::string}, // which is no INT, and neither is the next one
    {"POINT", QEType::string},
    {"BOOLEAN", QEType::boolean},
    {"BOOL", QEType::boolean},
    {"INT1", QEType::int8},
    {"TINYINT UNSIGNED", QEType::uint8},
    {"SMALLINT UNSIGNED", QEType::uint16},
    {"INT4 UNSIGNED", QEType::uint32},
    {"SMALLINT", QEType::int16},
    {"TINYINT", QEType::int16},
    {"INT2", QEType::int16},
    {"MEDIUMINT", QEType::int32},
    {"INT4", QEType::int32},
    {"BIGINT", QEType::int64},
    {"INT", QEType::int64}, // of any size, and so are their values
    {"DATETIME", QEType::dateTime},
    {"TIMESTAMP", QEType::dateTime},
    {"DATE", QEType::date},
    {"TIME", QEType::time},
    {"MONEY", QEType::currency},
    {"CURRENCY", QEType::currency},
    {"DECIMAL", QEType::decimal},
    {"NUMERIC", QEType::decimal},
    {"NUMBER", QEType::decimal},
    {"DOUBLE", QEType::number},
    {"REAL", QEType::number},
    {"FLOAT", QEType::number},
    {"CLOB", QEType::memo},
    {"MEMO", QEType::memo},
    {"BLOB", QEType::blob},
    {"BINARY", QEType::blob},
    {"IMAGE", QEType::blob},
    {"BIT(1)", QEType::boolean},
    {"BIT(", QEType::string},
    {"BIT", QEType::boolean},
    {"DEC", QEType::decimal},
    {"SINGLE", QEType::number},
    {"SERIAL", QEType::int64},
    {"YEAR", QEType::int64},
};

QEColumnInfo QESQLiteColumn(std::u16string_view name, std::string_view declaration)
{
    QEColumnInfo column {.name = name};
    if (declaration.empty() || declaration == "NUM") // CREATE TABLE AS declares most types so
        return column;
    std::string words(declaration);
    std::ranges::transform(words, words.begin(), [](char c) { return c >= 'a' && c <= 'z' ? char(c - 'a' + 'A') : c; });
    const std::uint32_t letters = findLetters(words);
    auto row = std::ranges::find_if(declarations,
        [&](auto& each) { return (each.letters & ~letters) == 0 && words.find(each.word) != words.npos; });
    column.type = row == std::end(declarations) ? QEType::string : row->type;
    if (column.type != QEType::string)
        return column;

    column.length = QELongestText;
    std::uint32_t characters = 0;
    if (const std::size_t open = words.find('('); open != words.npos) {
        std::from_chars(words.data() + open + 1, words.data() + words.size(), characters);
        if (characters > 0 && characters < QELongestText / 2)
            column.length = (characters + 1) * 2;
    }
    return column;
}

std::string QESQLiteDeclaration(const QEColumnInfo& column)
{
    if (column.type == QEType::string && column.length > 2 && column.length < QELongestText)
        return "VARCHAR(" + std::to_string(column.length / 2 - 1) + ")";
    const QEType type = column.type == QEType::single ? QEType::number : column.type; // which SQLite has for both
    auto row = std::ranges::find(declarations, type, [](auto& each) { return each.type; });
    if (row != std::end(declarations))
        return std::string(row->word);
    // That's also for numbers with 64 bits and no sign, of which SQLite would round the greatest; see QESQLiteBinder.
    return "";
}
