// What waits for a designer of reports: nothing else calls these functions.

#include "data/older/PreQEDatabase.h"
#include "platform/files/Path.h"
#include "platform/files/Settings.h"
#include "query/drivers/QEODBC.h"

// --- Logons

void DBServerLogonRecord::update(const std::optional<KTString>& server, const std::optional<KTString>& database,
    const std::optional<KTString>& user, const std::optional<KTString>& newPassword)
{
    constexpr char16_t untouched[] = u"New"; // what a new record is called
    // This is worked out before the loop, which overwrites both names. In a new record an empty
    // server or database replaces "New"; later an empty one leaves the stored name alone.
    const bool isNew = serverName == untouched && databaseName == untouched;
    for (auto [given, name] : {std::pair(&server, &serverName), std::pair(&database, &databaseName)}) {
        if (*given && (isNew || !(*given)->isEmpty()))
            *name = **given;
    }
    for (auto [given, text] : {std::pair(&user, &userId), std::pair(&newPassword, &password)}) {
        // An empty text changes nothing here, even in a new record. To clear the user or password,
        // the null text that isPreQENull recognizes must be given.
        if (*given && !(*given)->isEmpty())
            *text = isPreQENull(**given) ? KTString() : **given;
    }
}

bool odbcDriverHasPrompt(const KTString& dataSource)
{
    constexpr std::size_t longestSetting = 260;
    const QEODBCHandle<SQL_HANDLE_ENV> environment(nullptr);
    if (!environment)
        return false;
    // ODBC wants the version set on an environment before it is used for anything else, such as
    // listing the data sources.
    SQLSetEnvAttr(environment.get(), SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
    const QEODBCNames sources = QEODBCListKnown(environment.get(), SQLDataSourcesW);
    auto source = std::ranges::find_if(sources, [&](const auto& each) { return each.first.equalsNoCase(dataSource); });
    const KTString driver = source != sources.end() ? KTString(plat::splitPath(source->second).name) : KTString();
    // The driver's name is searched for in the list, not the other way round, so one setting can
    // hold several names. A data source that isn't found leaves the driver empty and counts as
    // having no prompt.
    auto isNamedIn = [&](const KTString& names) { return names.findIgnoringCase(driver) != KTString::notFound; };
    return !driver.isEmpty()
        && (isNamedIn(u"PSQODB32")
            || isNamedIn(
                plat::readUserThenMachine(u"DBDriverOptions", u"NameOfDllHasPrompt", longestSetting).value_or(u"")));
}

bool PhysDbParamDescription::hasPrompt(const KTString& dataSource) const
{
    // ODBC is asked only if the parameter was stored without the flag.
    return promptFlag ? *promptFlag : odbcDriverHasPrompt(dataSource);
}

// --- The exchange text

static void addEntry(KTString& text, const KTString& entry) { text += entry + u";"; }

// Each entry ends with a semicolon, the last one too: 12 becomes "12;".
static void addEntry(KTString& text, std::uint16_t number)
{
    addEntry(text, KTString::fromUtf8(std::to_string(number)));
}

static void addZeros(KTString& text, int count)
{
    for (; count > 0; --count)
        addEntry(text, 0);
}

// The entries have no labels, so their order and number carry the meaning, and an empty one is
// still written. A field "ID" of type 3 and length 4 begins with "ID;3;4;;".
KTString formatPreQETableItem(const PreQEField& field)
{
    KTString text;
    addEntry(text, field.name);
    addEntry(text, field.valueType);
    addEntry(text, static_cast<std::uint16_t>(field.length));
    addEntry(text, u"");
    for (const std::uint16_t word : field.otherWords)
        addEntry(text, word);
    addZeros(text, 4);
    return text;
}

KTString formatPreQETableText(const PreQETable& table)
{
    KTString text;
    addEntry(text, table.kindWords[0]);
    addEntry(text, table.objectName);
    addEntry(text, table.kindWords[1]);
    // The count stands before the fields and has to match the number of items that follow.
    addEntry(text, static_cast<std::uint16_t>(table.fields.size()));
    for (const PreQEField& field : table.fields)
        text += formatPreQETableItem(field);
    addZeros(text, 4);
    return text;
}

// The words aren't written in the order of the array: 4 comes before the two flags for a missing
// name and tag, and 5 and 6 come last. A missing name still takes up an empty entry.
KTString formatPreQEIndexText(const PreQEIndex& index)
{
    KTString text;
    addEntry(text, index.words[PreQEIndex::kind]);
    addEntry(text, index.words[PreQEIndex::fieldCount]);
    for (const std::uint16_t field : index.fields)
        addEntry(text, field);
    addEntry(text, index.expression);
    addEntry(text, index.keyLength);
    addEntry(text, index.words[4]);
    addEntry(text, index.words[PreQEIndex::lacksName]);
    addEntry(text, index.words[PreQEIndex::lacksTag]);
    addEntry(text, index.name.value_or(KTString()));
    addEntry(text, index.tag);
    addEntry(text, index.words[5]);
    addEntry(text, index.words[6]);
    return text;
}

KTString formatPreQEIndexListText(std::span<const PreQEIndex> indexes)
{
    // These 257 zeros follow whatever the number of indexes. An empty list is thus 258 times "0;",
    // the first being the count.
    constexpr int unusedEntries = 2 + 255;
    KTString text;
    addEntry(text, static_cast<std::uint16_t>(indexes.size()));
    for (const PreQEIndex& index : indexes)
        text += formatPreQEIndexText(index);
    addZeros(text, unusedEntries);
    return text;
}
