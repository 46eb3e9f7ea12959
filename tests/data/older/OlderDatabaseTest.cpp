/*
 * Builds old database records and old query files in memory, converts them into reports and runs
 * many of these against a small shop file. Converted does the loading: it opens the bytes as a
 * tagged stream, converts the database and then binds the parameter values, and its code tells
 * whether the result may be used. The first half varies tables, versions, connection blobs and
 * links; the second half varies query files, which a report may hold as a copy, name by path or
 * both.
 */
#include "MachineSettings.h"
#include "data/DataReport.h"
#include "data/conversion/DBOlderConnection.h"
#include "data/conversion/DBOlderQuery.h"
#include "data/conversion/DBOlderTables.h"
#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/archive/RecordType.h"
#include "messages/ktlib.h"
#include "older/OldQueryFile.h"
#include "platform/files/Access.h"
#include "platform/storage/Storage.h"

#include <fstream>
#include <sys/stat.h>

namespace {

using enum RDValueType;

struct Converted : DataReport<> {
    explicit Converted(const Bytes& records)
    {
        TLVDescriptor stream;
        EXPECT_EQ(OpenTLVBlock(records, stream), success);
        // The binding works on the converted tables, so it comes second and is skipped after a
        // failure, whose code is kept. Look at code before table() or connection(), which
        // dereference a table that a failed load need not have.
        code = database.convertOlderDatabase(stream);
        if (code.failed())
            return;
        keepSeed("OlderDatabase", records);
        code = database.bindParameterValueSets();
    }
    QETable& table(std::size_t index = 0) const { return database.getTable(index)->getEngineTable(); }
    DBConnectionInfo connection(std::size_t index = 0) const { return database.getTable(index)->getConnectionInfo(); }

    KTCode code;
};

std::vector<OldTable> shopTables(const std::string& path)
{
    // Both tables share a path. The name of the second is in quotes and its alias is o, by which
    // links and fields refer to it; key 1 is its second field, customer, to which the link from
    // customers.id leads.
    return {{"customers", {{"id", int32s, 4}, {"name", string, 41}}, path},
        {.name = "'orders'",
            .fields = {{"amount", number, 8}, {"customer", int32s, 4}},
            .database = path,
            .alias = "o",
            .key = {1}}};
}

TEST(OlderDatabase, isConvertedAndRuns)
{
    ShopFile file;
    Converted old(Tagged()
                      .record(0x2044, Bytes().u32(0x10006).u8('b'))
                      .then(oldDatabase(shopTables(file.getPath()), {{"customers", "id", "o"}}))
                      .record(0x2036, Bytes().u16(0, 0, 0, 1, 1)));
    ASSERT_EQ(old.code, success);
    // Equal paths give one shared connection, which the conversion sets up without opening it.
    EXPECT_TRUE(old.connection(0).isSameObject(old.connection(1)));
    EXPECT_FALSE(old.connection().isConnected());
    EXPECT_EQ(old.table().getFields()[1]->getLength(), 82u);
    EXPECT_EQ(old.database.getConvertedDocumentValues().number, 0x10006u);
    const RDReportOptions& options = old.report.definition.options;
    EXPECT_TRUE(!options.useIndexForSpeed && options.convertNullFieldToDefault && options.browseDistinct);
    EXPECT_EQ(options.convertDateTimeType, vxConvertDateTimeToDate);

    old.show({u"customers.name", u"o.amount"});
    EXPECT_EQ(old.rows(), "Ada 0.57|Ada 20|Bob null|Cy null"); // no server made the join, so it is an outer one
}

TEST(OlderDatabase, aDamagedTableFailsTheLoad)
{
    const Tagged records = oldDatabase(shopTables("x"));
    constexpr std::size_t headerSize = 11;
    constexpr std::size_t linkListSize = 6;
    // Cuts the records at every seventh length from the end of the header on. These cuts must give
    // notSupported wherever they fall. The final link list alone may be absent, and an entirely
    // empty stream is accepted too.
    for (std::size_t length = headerSize; length < records.size() - linkListSize; length += 7)
        EXPECT_EQ(Converted(Bytes().add(std::span(records).first(length))).code, codes::notSupported) << length;
    EXPECT_EQ(Converted(Bytes().add(std::span(records).first(records.size() - linkListSize))).code, success);
    EXPECT_EQ(Converted({}).code, success);
}

TEST(OlderDatabase, earlyVersionsHaveShorterRecords)
{
    Tagged records = Tagged().record(0x2000, Bytes().u16(0, 1, 0).u8('B')).words(0x2003, 1);
    records.text(0x2006, "pdbxbse.dll").text(0x2004, "orders.dbf").text(0x2005, "C:\\data\\").text(0x2011, "");
    records.words(0x2012, 2).then(oldFields({{"a", RDValueType {255}, 10}, {"b", string, 40000}}));
    Converted old(records.words(0x200A, 1).words(0x200B, 0, 0).text(0x2014, "a+b").words(0x2015, 3));
    ASSERT_EQ(old.code, success);
    EXPECT_EQ(old.table().getKind(), QETableKind::table);
    // The alias is empty, so the name comes from the file name without its ending. Folder and file
    // together become the server name.
    EXPECT_EQ(old.table().getName(), u"orders");
    EXPECT_EQ(old.connection().getDllName(), u"vxdb_p2bxbse.dll");
    EXPECT_EQ(old.connection().getAttributeValue(db::serverName), u"C:\\data\\orders.dbf");
    // Early lengths gain one before they are doubled: 10 gives 22. By the same rule 40000 would
    // give 80002, which does not fit in 16 bits, so it is held at 0xFFFE, the largest even value.
    EXPECT_EQ(old.table().getFields()[0]->getLength(), 22u);
    EXPECT_EQ(old.table().getFields()[1]->getLength(), 0xFFFEu);
}

// Two tables and a link, with every optional record that the version has, in records of its own lengths.
Tagged writeVersion(char version)
{
    auto firstWords = [](std::size_t count, Bytes bytes) {
        bytes.resize(2 * count);
        return bytes;
    };
    // Letters count up to the version: for H, "ACHKLM" gives A, C and H, so firstWords keeps three
    // words of that record.
    auto countOf = [&](std::string_view additions) { // each letter stands for a word that came with that version
        return std::ranges::count_if(additions, [&](char letter) { return letter <= version; });
    };
    Tagged records = Tagged().record(0x2000, Bytes().u16(0, 1, 0).u8(version));
    if (version >= 'S')
        records.words(0x2023, 0, 0, 0, 1, 1, 0).text(0x2024, "a.id > 1");
    records.record(0x2003, firstWords(countOf("AD"), Bytes().u16(2, 1)));
    for (const char* alias : {"a", "b"}) {
        records.text(0x2006, "pdsodbc.dll").text(0x2004, "dbo.t").text(0x2005, "folder.").text(0x2011, alias);
        records.record(0x2012, firstWords(countOf("ACHKLM"), Bytes().u16(1, 0, 1, 1, 1, 1)));
        if (version >= 'P')
            records.text(0x2039, "note");
        if (version >= 'H')
            records.text(0x2018, "other");
        if (version >= 'K')
            records.text(0x2019, "ODBC - Sales").text(0x201A, "server").text(0x201B, "db").text(0x201C, "user");
        if (version >= 'L')
            records.text(0x201F, "place").text(0x2020, "user").text(0x2021, "");
        if (version >= 'M')
            records.text(0x2022, "object");
        records.then(oldFields({{"id", int32s, 4}, {"code", int32s, 4}})).words(0x200A, 2);
        for (int field : {0, 1}) {
            records.record(0x200B, firstWords(countOf("AAEEGII"), Bytes().u16(0, 1, 0, 0, 2, 1, 1)));
            records.words(0x200C, field);
            if (version >= 'E')
                records.text(0x2016, "index").text(0x2017, "tag");
        }
    }
    records.words(0x200D, 1).text(0x200E, "a").words(0x2013, 1).text(0x200F, "id").text(0x200E, "b");
    const Bytes link = Bytes().u16(0, 0, 7, 1).zeros(18).u16(1, 8); // "greater" with index 0, or "less" with index 1
    return records.record(0x2010, firstWords(version >= 'O' ? 15 : version == 'N' ? 14 : countOf("AAJ"), link));
}

TEST(OlderDatabase, eachVersionHasItsOwnRecords)
{
    using enum QELinkOperator;
    for (char version = 'C'; version <= 'T'; ++version) {
        SCOPED_TRACE(version);
        Converted old(writeVersion(version));
        ASSERT_EQ(old.code, success);
        EXPECT_EQ(old.report.definition.options.verifyOnEveryPrint, version >= 'D');
        // The best source that the version has wins: the server record from K, the second name
        // from H, and before that the folder and name of the table.
        EXPECT_EQ(old.connection(1).getAttributeValue(db::serverName),
            version >= 'K'       ? u"server"
                : version >= 'H' ? u"other"
                                 : u"folder.dbo.t");
        ASSERT_EQ(old.database.getLinks().size(), 1U);
        const DBTableLink& link = old.database.getLinks().front();
        EXPECT_EQ(link.getJoin().linkOperator, version >= 'O' ? less : version >= 'J' ? greater : equal);
        EXPECT_EQ(link.getEngineLink().getToField().getName(), version >= 'N' ? u"code" : u"id");
        EXPECT_EQ(old.database.sqlOverrides.where.text, version >= 'S' ? u"a.id > 1" : u"");
    }
}

TEST(OlderDatabase, replacesTheSessionInAReportOfRecords)
{
    using namespace plat::access;
    ShopFile file;
    const KTString path = KTString::fromUtf8(testing::TempDir() + "records.rpt");
    ASSERT_EQ(DataReport<>().report.document.saveAs(path), success);
    {
        // The block ends before the report is opened again, because the storage is held
        // exclusively until its references are released.
        const Tagged records = oldDatabase(shopTables(file.getPath()), {{"customers", "id", "o"}});
        plat::Ref<plat::IStorage> storage;
        plat::Ref<plat::IStream> stream;
        ASSERT_EQ(plat::openStorage(path, readWrite | exclusive, storage), plat::S_OK);
        // Without its session the report has to be read from the old stream.
        ASSERT_EQ(storage->destroyElement(u"QESession"), plat::S_OK);
        ASSERT_EQ(storage->createStream(u"Database (TLV)", create | readWrite | exclusive, stream), plat::S_OK);
        ASSERT_EQ(stream->write(records.data(), records.size()), plat::S_OK);
        ASSERT_EQ(storage->commit({}), plat::S_OK);
    }
    DataReport<> old(path);

    // The fields of such a report name their columns.
    KTMemFile fieldRecord(Bytes().record(int(RecordType::document), 0x700, 1, Tagged().text(0x1008, "o.amount")));
    KTRecordArchive archive(fieldRecord, 0x700, 0x700);
    std::uint16_t version = 0x700;
    std::uint32_t length = 0;
    ASSERT_EQ(archive.loadNextRecordHeader(RecordType::document, version, {}, length), success);
    EXPECT_FALSE(old.database.refersByIndex());
    EXPECT_EQ(old.database.loadColumn(archive, number, 8).take()->getTableName(), u"o");

    old.show({u"customers.name", u"o.amount"});
    // The converted report is saved and loaded once more, so the rows now come from what the
    // conversion stored.
    const KTString copy = KTString::fromUtf8(testing::TempDir() + "copy.rpt");
    ASSERT_EQ(old.report.document.saveAs(copy), success);
    EXPECT_EQ(DataReport<>(copy).rows(), "Ada 0.57|Ada 20|Bob null|Cy null");
}

TEST(OlderDatabase, mapsDrivers)
{
    // A type that is not known falls back on the DLL: p2soledb.dll gives ado. With no DLL either,
    // the type itself is the name, while pdsevtc.dll gives an empty one.
    const std::tuple<KTString, KTString, KTString> cases[] = {
        {u"ODBC - Sales", u"pdsodbc.dll", u"odbc"},
        {u"OLE DB for OLAP", u"", u"OLAP"},
        {u"Unknown", u"p2soledb.dll", u"ado"},
        {u"Unknown", u"", u"Unknown"},
        {u"Unknown", u"pdsevtc.dll", u""},
        {u"NT Current Event Log", u"", u"p2sevtc"},
    };
    for (const auto& [type, driver, name] : cases)
        EXPECT_EQ(getDriverBaseName({{.serverType = type}, driver}), name) << type.toUtf8();
}

TEST(OlderDatabase, namesTables)
{
    // A query record for the alias x can turn the table into something else: (O) gives another
    // location, (C) or plain SQL a command. Without such a record, quotes are taken off, and
    // Proc(Customers) gives the text in parentheses.
    const struct {
        const char *name, *query;
        KTString location, command;
    } cases[] = {
        {"dbo.Orders", nullptr, u"dbo.Orders", u""},
        {"`Order Details`", nullptr, u"Order Details", u""},
        {"Proc(Customers)", nullptr, u"Customers", u""},
        {"t", "(O)Invoices", u"Invoices", u""},
        {"t", "(C)select * from T", u"t", u"select * from T"},
        {"t", "select 1", u"t", u"select 1"},
    };
    for (const auto& [name, query, location, command] : cases) {
        Tagged records = oldDatabase({{.name = name, .fields = {{"a", int32s, 4}}, .alias = "x"}});
        if (query)
            records.text(0x2045, "x").record(0x2046, Bytes().u32(5)).text(0x2047, query);
        Converted old(records);
        ASSERT_EQ(old.code, success);
        EXPECT_EQ(old.table().getLocation(), location);
        EXPECT_EQ(old.table().getCommandText(), command);
        EXPECT_EQ(old.table().getKind(), command.isEmpty() ? QETableKind::table : QETableKind::command);
    }
}

TEST(OlderDatabase, connectionTextsKeepSecretsAndNamesApart)
{
    // The quote and semicolon belong to the server name. If they were copied into a connection
    // text as they are, a.so would appear there as a driver.
    OldTable table {.fields = {{"a", int32s, 4}}, .serverType = "ODBC - Sales", .server = "x\";Driver=a.so"};
    std::vector<OldTable> tables(3, table);
    Tagged blobs;
    for (int i : {0, 1, 2}) {
        tables[i].name = std::string(1, char('a' + i));
        // Table 1 alone marks its blob as its own. Tables 0 and 2 have blobs that differ in APP
        // and still share a connection, so an unmarked blob must not split them.
        blobs.record(0x204E, Bytes().u32(i)).text(0x2011, tables[i].name).record(0x204F, Bytes().u32(1));
        blobs.text(0x2050, "PWD=secret;APP=" + tables[i].name).record(0x2051, Bytes().u32(i == 1));
    }
    Converted old(oldDatabase(tables).then(blobs));
    ASSERT_EQ(old.code, success);
    EXPECT_FALSE(old.connection().getLogonProperties().find(u"Driver"));
    EXPECT_EQ(old.connection().getAttributeValue(db::password), u"secret");
    EXPECT_EQ(old.connection().getConnectBuffer().find(u"secret"), KTString::notFound);
    EXPECT_TRUE(old.connection().getLogonProperties().find(u"UseDSNProperties"));
    EXPECT_EQ(old.connection(1).getAttributeValue(u"APP"), u"b"); // only its blob is marked as its own
    EXPECT_TRUE(old.connection(2).isSameObject(old.connection(0)));
}

TEST(OlderDatabase, aServerNameThatIsAConnectionTextIsNotKeptBesideABlob)
{
    const OldTable table {
        .name = "a", .fields = {{"a", int32s, 4}}, .serverType = "Active Data (ADO)", .server = "DSN=s;PWD=secret"};
    Tagged records = oldDatabase({table});
    records.record(0x204E, Bytes().u32(0)).text(0x2011, "a").record(0x204F, Bytes().u32(1));
    records.text(0x2050, "DSN=s").record(0x2051, Bytes().u32(0));
    Converted old(records);
    ASSERT_EQ(old.code, success);
    // The blob has no password, so the one in the server text must not come back as part of the
    // server name.
    EXPECT_EQ(old.connection().getAttributeValue(db::serverName).find(u"secret"), KTString::notFound);
}

TEST(OlderDatabase, joinsFollowTheDriver)
{
    // The driver decides a join that the link leaves open: 7 is greater on both, but inner on
    // wxssql32.dll and left outer on wxbxbse.dll. On the latter, two links from one table, the
    // second with 3 and 2, give a lookup series. A link to the missing table gone is dropped, so
    // the next one comes first, with 5 as a right outer join.
    const struct {
        const char* driver;
        std::vector<OldLink> links;
        DBJoin first;
    } cases[] = {
        {"wxssql32.dll", {{"a", "id", "b", 7}}, {QELinkOperator::greater, QEJoin::inner}},
        {"wxbxbse.dll", {{"a", "id", "b", 7}}, {QELinkOperator::greater, QEJoin::leftOuter}},
        {"wxbxbse.dll", {{"a", "id", "b"}, {"a", "id", "c", 3, 2}}, {QELinkOperator::equal, QEJoin::lookupSeries}},
        {"wxssql32.dll", {{"a", "id", "gone"}, {"a", "id", "b", 5}}, {QELinkOperator::equal, QEJoin::rightOuter}},
    };
    for (const auto& [driver, links, first] : cases) {
        std::vector<OldTable> tables;
        for (const char* name : {"a", "b", "c"})
            tables.push_back({name, {{"id", int32s, 4}}, "", driver, driver});
        Converted old(oldDatabase(tables, links));
        ASSERT_EQ(old.code, success);
        EXPECT_EQ(old.database.getLinks().front().getJoin(), first) << driver;
        // The dropped link does not fail the conversion; it is left as the document's last error.
        EXPECT_EQ(old.report.document.getLastError().failed(), links.front().to == "gone");
    }
}

TEST(OlderDatabase, theOldestProceduresKeepTheirValues)
{
    Tagged parameters = Tagged().words(0x202A, 4);
    auto add = [&](const char* name, int sqlType, const Bytes& value, int length) {
        parameters.text(0x202B, name).words(0x202C, sqlType, 0, 0, 0, length).record(0x202D, value);
    };
    add("text", 12, narrow("abc", 3), 500);
    // Numbers are kept times 100, hence 30,000,000,000 below, which is more than 32 bits can hold.
    add("count", 4, Bytes().u32(300'000'000), 4);
    add("nothing", 12, narrow("vxwnull"), 8);
    // The text vxwnull above stands for null, and here two bytes come where six are announced;
    // both leave the parameter without a value.
    add("cut", 9, Bytes().u16(2024), 6);
    Converted old(oldDatabase({{.name = "p", .fields = {{"a", int32s, 4}}, .parameters = parameters}}));
    ASSERT_EQ(old.code, success);
    auto valueOf = [&](const KTString& name) {
        const auto* value = old.database.findParameterValueById(
            old.report.fieldManager.findPromptingVarFieldByName(name)->getParameterId());
        return value ? RDValueBytes(value->getValue(0).begin(), value->getValue(0).end()) : RDValueBytes();
    };
    EXPECT_EQ(valueOf(u"text"), textToValueBytes(u"abc"));
    EXPECT_EQ(valueOf(u"count"), toValueBytes(30'000'000'000.0));
    EXPECT_TRUE(valueOf(u"nothing").empty() && valueOf(u"cut").empty());
    EXPECT_TRUE(old.table().findParameter(u"nothing")->getPrompting().allowsNull);
}

// --- Query files

std::string runQuery(const OldQueryFile& query, std::initializer_list<KTString> fields)
{
    // The path leads nowhere, so the query is read from the copy in the report. A failed load
    // gives its code as text, which lets a test compare failures and rows alike.
    Converted old(oldFileReference("C:\\gone.qry", query.write()));
    if (old.code.failed())
        return std::to_string(old.code.value());
    old.show(fields);
    return old.rows();
}

TEST(OlderQuery, selectsRows)
{
    ShopFile file;
    // Items count from 1 in the order added, so 1 is name and 2 amount. Comparison 9 selects from
    // a list and 10 outside it, 7 within a range and 8 outside it; null amounts drop out of both
    // ranges. {?Who} is replaced by the prompt's value, Cy.
    const struct {
        int item, comparison;
        std::vector<std::string> values;
        const char* rows;
    } cases[] = {
        {1, 0, {}, "Ada 0.57|Ada 20|Bob null|Cy null"},
        {1, 9, {"Bob", "Cy"}, "Bob null|Cy null"},
        {1, 10, {"Ada", "Cy"}, "Bob null"},
        {1, 1, {"{?Who}"}, "Cy null"},
        {1, 13, {"B"}, "Bob null"},
        {2, 4, {"20"}, "Ada 20"},
        {2, 7, {"0.5", "1"}, "Ada 0.57"},
        {2, 8, {"0.5", "1"}, "Ada 20"},
        {1, 17, {"1 = 0"}, "Ada 0.57|Ada 20|Bob null|Cy null"},
    };
    for (const auto& [item, comparison, values, rows] : cases) {
        OldQueryFile query {.database = file.getPath(), .linkType = 4};
        query.addItem(2);
        query.addItem(4);
        query.addCondition(item, comparison, values);
        query.addPrompt("Who", "Cy");
        EXPECT_EQ(runQuery(query, {u"customers.name", u"orders.amount"}), rows) << comparison;
    }
}

TEST(OlderQuery, groupsForASummary)
{
    ShopFile file;
    OldQueryFile query {file.getPath()};
    query.addItem(2);
    // The 3 asks for the maximum: of 0.57 and 20 for Ada, 20 remains. Bob and Cy are missing, as
    // this query does not set linkType 4, which keeps customers without orders.
    query.addItem(4, 3);
    EXPECT_EQ(runQuery(query, {u"Query.name", u"Query.amount"}), "Ada 20");
}

TEST(OlderQuery, runsItsOwnSQL)
{
    ShopFile file;
    OldQueryFile query {file.getPath()};
    // The prompt is found though it is spelt Town below, and the first column is reached by the
    // title Who that follows the SQL.
    query.trailer.text(0x5036, "select name, city from customers where city = '{?town}'").text(0x5041, "Who");
    query.trailer.words(0x601E, 3, 0);
    for (const char* name : {"", "name", "city"})
        query.trailer.words(0x601F, 11, 0, 0, 41, 0, 0).text(0x6020, name);
    query.addPrompt("Town", "Oslo");
    EXPECT_EQ(runQuery(query, {u"Query.Who", u"Query.city"}), "Bob Oslo");
}

TEST(OlderQuery, refusesWhatItCannotRead)
{
    // Each of these queries departs in one place from what the reader accepts, and the expected
    // text is the code of the refusal.
    EXPECT_EQ(runQuery({.revision = 67}, {}), "14596");
    EXPECT_EQ(runQuery({.linkFieldCount = 11}, {}), "14596");
    EXPECT_EQ(runQuery({.trailer = Tagged().words(0x402C, 0)}, {}), "14596");
    EXPECT_EQ(runQuery({.trailer = Tagged().words(0x1042, 1, 0, 11)}, {}), "14596");
    for (int comparison : {11, 12, 18}) {
        OldQueryFile query;
        query.addItem(2);
        query.addCondition(1, comparison, {"1 = 1"});
        EXPECT_TRUE(Converted(oldFileReference("C:\\gone.qry", query.write())).code.failed()) << comparison;
    }
    EXPECT_TRUE(Converted(oldFileReference("C:\\gone.dct", {})).code.failed()); // no driver reads dictionaries
}

TEST(OlderQuery, anyChangedByteIsSurvived)
{
    OldQueryFile query;
    query.addItem(2);
    query.addItem(4, 1);
    query.addCondition(1, 7, {"a", "b"});
    const auto root = plat::makeObject<QERoot>();
    for (const Tagged& intact : {query.write(), oldDatabase(shopTables("x"), {{"customers", "id", "o"}})}) {
        // There are two passes over each byte: an even i flips its lowest bit, an odd one all of
        // its bits.
        for (std::size_t i = 0; i < 2 * intact.size(); ++i) {
            Bytes changed = intact;
            changed[i / 2] ^= std::byte(i % 2 ? 0xFF : 1);
            TLVDescriptor stream;
            ASSERT_EQ(OpenTLVBlock(changed, stream), success);
            // A failed reading is a fair answer. A successful one must convert without losing a
            // table.
            if (KTResult<PreQEDatabaseInfo> info = readPreQEDatabaseInfo(stream); info.succeeded()) {
                EXPECT_EQ(DBOlderTables::convert(*info, *root).tables.size(), info->tables.size());
            }
            // The first reader has moved the stream, so the second needs it back at the start.
            // Whatever that one converts must also have a text.
            ASSERT_EQ(SeekToTLV(stream, 0), success);
            if (KTResult<QEQueryDefinition> converted = convertOlderQuery(stream, *root); converted.succeeded()) {
                EXPECT_TRUE(converted->toText().succeeded()) << i;
            }
        }
    }
}

TEST(OlderQuery, aSavedReportFollowsTheFileWhileItExists)
{
    ShopFile file;
    const std::string queryPath = file.getPath() + ".qry";
    const KTString reportPath = KTString::fromUtf8(file.getPath() + ".rpt");
    OldQueryFile query {.database = file.getPath(), .linkType = 4};
    auto writeQuery = [&] {
        const Tagged content = query.write();
        std::ofstream(queryPath, std::ios::binary)
            .write(reinterpret_cast<const char*>(content.data()), std::ssize(content));
    };
    query.addItem(2);
    writeQuery();
    const std::string mayName = "[Reports]\nMayOpen=QueryFiles";
    EXPECT_TRUE(Converted(oldFileReference(queryPath, {})).code.failed()) << "A report alone can't name it.";
    {
        const MachineSettings settings(mayName);
        // The setting lets the report open the file. It is loaded from there, and saving it stores
        // a copy of the query.
        Converted old(oldFileReference(queryPath, {}));
        old.show({u"Query.name"});
        ASSERT_EQ(old.report.document.saveAs(reportPath), success);
    }
    query.addCondition(1, 1, {"Bob"});
    writeQuery();
    // The file now asks for Bob alone, but without the setting it is not used.
    EXPECT_EQ(DataReport<>(reportPath).rows(), "Ada|Bob|Cy") << "its own copy";
    const MachineSettings settings(mayName);
    // With the setting the file comes before the copy. This load saves nothing, so the old copy is
    // still there to be used once the file is gone.
    EXPECT_EQ(DataReport<>(reportPath).rows(), "Bob");
    std::remove(queryPath.c_str());
    EXPECT_EQ(DataReport<>(reportPath).rows(), "Ada|Bob|Cy");
    std::remove(reportPath.toUtf8().c_str());
}

// A pipe would hold whoever opens it, and any other file is none of the report's business.
TEST(OlderQuery, aReportAloneOpensNoFileOfAnyName)
{
    ShopFile file;
    const std::string path = file.getPath() + ".pipe";
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
    // The path stands in a fixed field of 520 bytes, and no copy comes with it, so the load has to
    // fail.
    const Tagged withoutCopy =
        Tagged().record(0x2000, Bytes().u16(1, 1, 0).u8('T')).record(0x201D, Bytes().zeros(164).add(narrow(path, 520)));
    EXPECT_TRUE(Converted(withoutCopy).code.failed());
    std::remove(path.c_str());

    OldQueryFile query {.database = file.getPath(), .linkType = 4};
    query.addItem(2);
    const std::string named = file.getPath() + ".qry";
    // This pipe even has the ending of a query file; the copy in the report must be read without
    // waiting for it.
    ASSERT_EQ(mkfifo(named.c_str(), 0600), 0);
    Converted old(oldFileReference(named, query.write()));
    old.show({u"Query.name"});
    EXPECT_EQ(old.rows(), "Ada|Bob|Cy") << "its own copy";
    std::remove(named.c_str());
}

TEST(OlderQuery, aTableMovesToAnotherQueryFile)
{
    ShopFile file;
    OldQueryFile query {.database = file.getPath(), .linkType = 4};
    query.addItem(2);
    Converted old(oldFileReference("gone.qry", query.write()));
    old.show({u"Query.name"});
    const std::string path = file.getPath() + ".qry";
    auto move = [&] {
        return old.database.setTableLocationWithConnectionString(
            u"Query", {}, makeConnectBufferEntry(db::dataFile, KTString::fromUtf8(path)));
    };
    // The failure must leave the table fit for another try: the same move succeeds once the file
    // is written.
    EXPECT_EQ(move(), codes::fileNotFound);

    query.addCondition(1, 1, {"Bob"});
    const Tagged content = query.write();
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(content.data()), std::ssize(content));
    EXPECT_EQ(move(), success);
    EXPECT_EQ(old.rows(), "Bob");

    DataReport plain;
    plain.add(file.getConnectionText(), {.location = u"customers"});
    plain.show({u"customers.name"});
    EXPECT_EQ(plain.rows(), "Ada|Bob|Cy");
    // This table comes from another driver, so the query driver has to be named. The move above
    // could do without, as its table was read from a query already.
    EXPECT_EQ(plain.database.setTableLocationWithConnectionString(
                  u"customers", {}, makeConnectBufferEntry(db::dataFile, KTString::fromUtf8(path)), db::queryDriver),
        success);
    EXPECT_EQ(plain.rows(), "Bob");
    std::remove(path.c_str());
}

} // namespace
