/*
 * Writes a small report's tables, links and connection into a session file in memory and reads
 * them back, holding the round trip to its rules. Report builds the objects, a QESessionWriter
 * stores them and knows their ids, and a QESessionReader made on the same root hands out the
 * restored objects by those ids. The writer that wrote the file is therefore still needed after
 * reading. The tests cover what must come back, what must stay out of the file, and how cut or
 * changed bytes are answered.
 */
#include "ktlib/archive/ExpandedRecords.h"
#include "ktlib/files/KTMemFile.h"
#include "platform/com/SafeArray.h"
#include "query/QEConnectionInfo.h"
#include "query/QERoot.h"
#include "query/stored/QESessionFile.h"

namespace {

struct Report {
    Report()
    {
        QEPropertyBag& logon = connection->getLogonProperties();
        connection->setDriverName(u"vxdb_unknown.dll");
        logon.set(u"PreQEServerName", u"Sales");
        // The word secret enters in three ways: flagged as a secret property, unflagged under PWD,
        // and inside a connection string. The search in comesBackAsItWas fails if one of them
        // reaches the file.
        logon.set(u"Password", u"secret", qe::secretProperty);
        logon.set(u"PWD", u"secret");
        logon.set(u"PreQEConnectionString", u"DSN=Sales;PWD=secret");
        logon.set(u"Old Description", plat::SafeArray(std::vector<std::uint8_t> {1, 2, 3}));
        logon.set(u"Amount", plat::Decimal {.scale = 2, .low = 1234});
        for (const char16_t* name : {u"Orders", u"Customers"}) {
            tables.push_back(
                plat::makeObject<QETable>(connection, name, QETableInfo {.qualifiers = {u"dbo"}, .name = name}));
            tables.back()->addField(u"id", QEType::string).setMadeText(true);
            tables.back()->addField(u"name", QEType::string, 42);
        }
        tables.front()->addField(u"weight", QEType::single);
        // The removed field moves to the table's former fields, which comesBackAsItWas reads, so
        // this has to follow the addField calls.
        tables.back()->removeField(*tables.back()->findField(u"name"));
        tables.back()->setConnection(connection); // where it is looked up when it is needed
        QEParameter& parameter = tables.front()->addParameter(u"Region", QEType::string);
        parameter.setValue(plat::SafeArray(std::vector<plat::Variant> {u"North", std::int32_t {5}}));
        parameter.getPrompting().text = u"Which region?";
        // As verifying leaves it: the link holds a field of a copy.
        links.push_back(plat::makeObject<QETableLink>(tables[0]->copy()->findField(u"id"), tables[1]->findField(u"id"),
            QELinkOperator::less, QEJoin::leftOuter, 8));
    }

    // Members are initialized in the order of declaration, and connection is made by root, so root
    // has to stay first.
    QERef<QERoot> root = plat::makeObject<QERoot>();
    QERef<QEConnectionInfo> connection = root->makeConnectionInfo();
    std::vector<QERef<QETable>> tables;
    std::vector<QERef<QETableLink>> links;
};

} // namespace

// Otherwise a host would give its password to a server that it isn't shown.
TEST(SessionFile, hidesNoServerFromTheHost)
{
    Report report;
    // Whichever flag the server's name carries, the logon shown to the host must name elsewhere
    // exactly when the connection text holds it: both have it or both lack it.
    for (const std::uint32_t flag : {qe::hiddenProperty, qe::internalProperty, qe::secretProperty}) {
        report.connection->getLogonProperties().set(u"Dictionary Location", u"elsewhere", flag);
        KTMemFile file;
        auto writer = plat::makeObject<QESessionWriter>();
        ASSERT_TRUE(writer->write(file, report.tables, report.links).succeeded());
        ASSERT_TRUE(file.seek(0).succeeded());
        auto reader = plat::makeObject<QESessionReader>(*report.root);
        ASSERT_TRUE(reader->read(file).succeeded());
        const auto& table = dynamic_cast<QETable&>(**reader->getObject(*writer->getId(*report.tables[0])));
        const QELogon logon = table.getConnection().getLogon();
        EXPECT_TRUE(logon.isPlaceOfReport);
        // A secret isn't stored.
        EXPECT_EQ(table.getConnection().getConnectionText().find(u"elsewhere") != KTString::notFound,
            logon.server == u"elsewhere");
    }
}

TEST(SessionFile, comesBackAsItWas)
{
    Report report;
    QERef<QETableField> former = report.tables[1]->getFormerFields().front();
    KTMemFile file;
    auto writer = plat::makeObject<QESessionWriter>();
    ASSERT_TRUE(writer->write(file, report.tables, report.links).succeeded());
    // The names are UTF-16, where each ASCII letter comes with a zero byte. With the zeros
    // dropped, a plain search can match Orders, and the search for secret means something.
    const std::string text = withoutZeros(expandRecords(file));
    EXPECT_NE(text.find("Orders"), text.npos);
    EXPECT_EQ(text.find("secret"), text.npos);

    ASSERT_TRUE(file.seek(0).succeeded());
    auto reader = plat::makeObject<QESessionReader>(*report.root);
    ASSERT_TRUE(reader->read(file).succeeded());
    // Takes an object of the original report to its restored twin: the writer gives the id, the
    // reader the object under it. A twin of another type becomes a null reference through the
    // pointer cast.
    auto find = [&]<typename T>(const QERef<T>& object) {
        return QERef<T>(dynamic_cast<T*>(reader->getObject(*writer->getId(*object))->get()));
    };
    std::vector<QERef<QETable>> tables {find(report.tables[0]), find(report.tables[1])};
    std::vector<QERef<QETableLink>> links {find(report.links[0])};
    EXPECT_EQ(QEDescribeSession(tables, links).toUtf8(), QEDescribeSession(report.tables, report.links).toUtf8());
    EXPECT_EQ(tables[0]->findField(u"weight")->getType(), QEType::single);
    // Compares addresses, not contents: the link was made with a field of a copied table, yet it
    // must come back attached to the one restored table. In the same way both tables must share a
    // single connection.
    EXPECT_EQ(&links[0]->getFromTable(), tables[0].get());
    EXPECT_EQ(&tables[0]->getConnection(), &tables[1]->getConnection());
    EXPECT_EQ(find(former)->getLongName(), u"Customers.name");
    EXPECT_EQ(*writer->getId(*report.tables[0]->copy()->findField(u"name")),
        *writer->getId(*report.tables[0]->findField(u"name")));
    EXPECT_EQ(reader->getObject(99).code(), plat::DISP_E_BADINDEX);

    QEPropertyBag& logon = tables[0]->getConnection().getLogonProperties();
    EXPECT_TRUE(plat::equal(logon.find(u"Amount")->getValue(), plat::Decimal {.scale = 2, .low = 1234}));
    EXPECT_EQ(logon.find(u"Old Description")->getValue().getArray()->getIf<std::uint8_t>()->size(), 3u);
    EXPECT_EQ(tables[0]->getConnection().logOn(), qe::sourceNotReached);
}

TEST(SessionFile, survivesDamage)
{
    Report report;
    KTMemFile file;
    ASSERT_TRUE(plat::makeObject<QESessionWriter>()->write(file, report.tables, report.links).succeeded());
    std::vector<std::byte> whole(file.getContent().begin(), file.getContent().end());
    // Tries each proper prefix, from the empty file up to one byte short of the whole.
    for (std::size_t length = 0; length < whole.size(); ++length) {
        KTMemFile part(std::vector<std::byte>(whole.begin(), whole.begin() + length));
        EXPECT_EQ(plat::makeObject<QESessionReader>(*report.root)->read(part), qe::damagedSession) << length;
    }
    constexpr std::size_t headerSize = KTRecordArchive::headerSize + sizeof(KTRecordArchive::Vector);
    for (std::size_t place = headerSize; place < whole.size(); ++place) {
        std::vector<std::byte> changed = whole;
        // Flips all eight bits, so the byte is sure to differ, as 0x41 becomes 0xBE. Behind the
        // header, each such change must be noticed.
        changed[place] ^= std::byte {0xFF};
        KTMemFile other(std::move(changed));
        EXPECT_EQ(plat::makeObject<QESessionReader>(*report.root)->read(other), qe::damagedSession) << place;
    }

    // Here the bytes are changed after expanding, so the damage lands in the records themselves.
    // Such a change may still make a readable session, so the test only asks that reading returns.
    const std::vector<std::byte> records = expandRecords(file);
    for (std::size_t place = headerSize; place < records.size(); ++place) {
        std::vector<std::byte> changed = records;
        changed[place] ^= std::byte {0xFF};
        KTMemFile other(std::move(changed));
        (void)plat::makeObject<QESessionReader>(*report.root)->read(other); // any answer, but one
    }
}
