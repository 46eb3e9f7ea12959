/*
 * Checks the texts and answers that old database records give: a logon updated from new values,
 * the text form of a table and its indexes, and whether a parameter's driver prompts for a logon.
 * For the last two, records are built as tagged bytes, opened as a stream and read into a
 * PreQEDatabaseInfo, which the tests then format or ask.
 */
#include "MachineSettings.h"
#include "data/conversion/DBOlderConnection.h"
#include "older/OldDatabase.h"
#include "query/QERoot.h"

#include <gtest/gtest.h>

#include <fstream>

namespace {

PreQEDatabaseInfo readRecords(const Bytes& records)
{
    TLVDescriptor stream;
    EXPECT_EQ(OpenTLVBlock(records, stream), success);
    return readPreQEDatabaseInfo(stream).take();
}

TEST(OlderLogon, takesOverWhatIsGiven)
{
    const KTString none;
    // An empty text keeps the old value, except that it clears a server or database called New; an
    // absent one leaves even New in place. The words null and VXWNULL clear what was there, so the
    // third case ends as s|d||.
    const struct {
        DBServerLogonRecord before;
        std::optional<KTString> server, database, user, password;
        const char16_t* after;
    } cases[] = {
        {{{}, u"New", u"New", u"joe"}, none, none, none, none, u"||joe|"},
        {{{}, u"New", u"New", u"joe"}, {}, u"d", u"ann", u"p", u"New|d|ann|p"},
        {{{}, u"s", u"New", u"joe"}, none, u"d", u"null", u"VXWNULL", u"s|d||"},
        {{{}, u"s", u"d", u"joe", u"old"}, u"t", none, {}, none, u"t|d|joe|old"},
    };
    for (const auto& [before, server, database, user, password, after] : cases) {
        DBServerLogonRecord logon = before;
        logon.update(server, database, user, password);
        EXPECT_EQ(logon.serverName + u"|" + logon.databaseName + u"|" + logon.userId + u"|" + logon.password, after);
    }
}

TEST(OlderLogon, keepsItsPasswordOutOfTheConnectionText)
{
    PreQEConnection older {.logon = {.serverType = u"ODBC - Sales", .serverName = u"Sales"}, .driver = {}};
    older.logon.update({}, {}, u"joe", u"secret");
    const DBConnectionInfo connection = convertOlderConnection(older, *plat::makeObject<QERoot>());
    EXPECT_EQ(connection.getAttributeValue(db::password), u"secret");
    EXPECT_EQ(connection.getConnectBuffer().find(u"secret"), KTString::notFound);
}

TEST(OlderTable, hasAnExchangeText)
{
    // The index list ends with 257 entries of 0, whatever comes before them.
    std::string unused;
    for (int i = 0; i < 257; ++i)
        unused += "0;";
    // The early form names no key field; its index is given by the expression a+b. Its field of
    // length 10 comes out as 22, which is 2 * (10 + 1).
    Tagged early = Tagged().record(0x2000, Bytes().u16(0, 1, 0).u8('B')).words(0x2003, 1);
    early.text(0x2006, "pdbxbse.dll").text(0x2004, "t").text(0x2005, "").text(0x2011, "").words(0x2012, 2);
    early.then(oldFields({{"a", RDValueType {255}, 10}})).words(0x200A, 1).words(0x200B, 0, 0);
    early.text(0x2014, "a+b").words(0x2015, 3);
    const struct {
        Bytes records;
        std::string table;
        std::string indexes;
    } cases[] = {
        {oldDatabase(
             {{.name = "t", .fields = {{"a", RDValueType::number, 8}, {"b", RDValueType::date, 4}}, .key = {1}}}),
            "1;;0;2;a;6;8;;0;1;0;0;0;0;0;0;0;0;b;9;4;;0;1;0;0;0;0;0;0;0;0;0;0;0;0;", "1;0;1;1;;0;1;1;1;;;1;1;"},
        {early, "1;;2;1;a;11;22;;0;1;0;0;0;0;0;0;0;0;0;0;0;0;", "1;0;0;a+b;3;1;1;1;;;1;1;"},
    };
    for (const auto& [records, table, indexes] : cases) {
        const PreQEDatabaseInfo info = readRecords(records);
        EXPECT_EQ(formatPreQETableText(info.tables.at(0)).toUtf8(), table);
        EXPECT_EQ(formatPreQEIndexListText(info.tables.at(0).indexes).toUtf8(), indexes + unused);
    }
}

TEST(OlderParameter, knowsWhetherTheDriverAsksForALogon)
{
    const MachineSettings settings("[DBDriverOptions]\nNameOfDllHasPrompt = other1, other2\n");
    const ScratchFolder folder;
    const std::string path = plat::toUtf8(folder / u"odbc.ini");
    // The temporary stream closes at the end of the statement, so the file is complete before a
    // lookup reads it.
    std::ofstream(path) << "[asksItself]\nDriver=/opt/psqodb32.so\n[namedBySetting]\nDriver=/opt/Other2.so\n"
                           "[asksNothing]\nDriver=/opt/third.so\n";
    setenv("ODBCINI", path.c_str(), 1);
    EXPECT_TRUE(odbcDriverHasPrompt(u"AsksItself"));
    // The setting names other2 and the driver is Other2.so, so neither case nor ending counts.
    EXPECT_TRUE(odbcDriverHasPrompt(u"namedBySetting"));
    EXPECT_FALSE(odbcDriverHasPrompt(u"asksNothing"));
    EXPECT_FALSE(odbcDriverHasPrompt(u"unknown"));
    EXPECT_FALSE(odbcDriverHasPrompt({}));

    auto readParameter = [](const Bytes& descriptor) {
        const Tagged parameters =
            Tagged().words(0x202A, 1).text(0x202B, "p").record(0x202C, descriptor).record(0x202D, Bytes().u16(0));
        return readRecords(oldDatabase({{.name = "t", .fields = {}, .parameters = parameters}}))
            .tables[0]
            .parameters[0];
    };
    const PhysDbParamDescription oldest = readParameter(Bytes().u16(12, 0, 0, 0, 0));
    EXPECT_TRUE(oldest.hasPrompt(u"asksItself"));
    EXPECT_FALSE(oldest.hasPrompt(u"asksNothing"));
    // The ten bytes above make the oldest form, which has no word for the prompt, so the answer
    // came from odbc.ini. Here the last word decides: 1 overrules a driver that does not ask and 0
    // one that does.
    const Bytes full = Bytes().u16(12, 0, 0, 0, 0, 11).zeros(8).u16(0, 1, 0, 0, 0, 1, 0, 0);
    EXPECT_TRUE(readParameter(Bytes(full).u16(1)).hasPrompt(u"asksNothing"));
    EXPECT_FALSE(readParameter(Bytes(full).u16(0)).hasPrompt(u"asksItself"));
    unsetenv("ODBCINI");
}

} // namespace
