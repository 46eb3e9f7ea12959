/*
 * Reads the members and figures of a cube from one database table with grouped SELECT statements.
 * open() logs on and checks the columns. Later, readMembers() reads one dimension and
 * readAggregates() one combination of levels, both by handing runSelect() a function that takes
 * the rows. The two are joined by unique names built from key texts, so both must get these texts
 * from readBlockText(). The connection may be closed after any use, so a query logs on first.
 */
#include "cube/OlapDatabase.h"

#include "cube/OlapNames.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "messages/definition.h"
#include "messages/olap.h"
#include "platform/com/ErrorInfo.h"
#include "query/QERoot.h"
#include "query/run/QERun.h"
#include "query/sql/QESelectWriter.h"

// Records the code on top of the database's own message.
static KTCode recordQueryFailure(KTCode code)
{
    // Must run right after the failed call, before another one replaces the error object.
    const plat::Ref<QEErrorRecords> records = plat::query<QEErrorRecords>(plat::getErrorInfo().get());
    if (!records || records->getRecords().empty())
        return KTRStoreError(code);
    const QEErrorRecord& latest = records->getRecords().front();
    // These two failures may pass, so they get a code of their own, apart from a message about the
    // statement or the data.
    const bool mayAnswerLater = latest.code == qe::stopped || latest.code == qe::sourceNotReached;
    return KTRStoreError(
        code, KTRStoreError(mayAnswerLater ? codes::olapQueryStopped : codes::olapDatabaseMessage, {}, latest.text));
}

// --- Opening

static QERef<QEConnectionInfo> makeConnection(const OlapConnectionText& text)
{
    const bool isFile = text.head.view() == OlapConnectionText::sqliteHead;
    // A root of its own keeps the session from being shared with a report's tables, which log off by other rules.
    QERef<QEConnectionInfo> connection = plat::makeObject<QERoot>()->makeConnectionInfo();
    connection->setDriverName((isFile ? QEGetSQLiteDriver() : QEGetODBCDriver())->getName());
    KTString properties;
    for (const auto& [name, value] : text.parameters) {
        // A text inside the text isn't read, since a password in it would be stored.
        if (name.equalsNoCase(OlapConnectionText::cubeKey) || name.equalsNoCase(u"PROVIDER")
            || name.equalsNoCase(u"PreQEConnectionString"))
            continue;
        const bool isSource = name.equalsNoCase(OlapConnectionText::dataSourceKey);
        // DATASOURCE="sales.db" becomes the property "Data File" for SQLite and "DSN" for ODBC.
        // Other names are passed on as they are.
        properties += (isSource ? KTString(isFile ? u"Data File" : u"DSN") : name) + u"=";
        properties += QEQuoteConnectionValue(value) + u";";
    }
    connection->setConnectionText(properties);
    // Only DATASOURCE is shown to the user, who is asked for the password.
    QEPropertyBag& logon = connection->getLogonProperties();
    if (const QEProperty* source = logon.find(isFile ? u"Data File" : u"DSN"))
        QELogon::followChange(logon, *source);
    QEMarkAsOfReport(logon);
    return connection;
}

KTResult<std::unique_ptr<OlapDatabase>> OlapDatabase::open(const OlapConnectionText& text, const KTString& folder,
    const OlapDescription& description, QERef<QECancellation> cancellation)
{
    auto database = std::make_unique<OlapDatabase>();
    // The cancellation and the folder must be set before check(), which logs on and asks whether
    // to stop. If it fails, the half-made object is destroyed and the caller gets only the error.
    database->m_cancellation = std::move(cancellation);
    database->m_connection = makeConnection(text);
    database->m_connection->setReportFolder(folder);
    TRY(database->check(description));
    return database;
}

void OlapDatabase::closeIfMany()
{
    constexpr int mostOpen = 10;
    // With a count of 10 the connection stays open for the next query, with 11 it is closed after
    // each use.
    if (m_count.ofAll > mostOpen)
        m_connection->close();
}

KTCode OlapDatabase::check(const OlapDescription& description)
{
    // Runs on every return, but after the returned code has been made, so recordQueryFailure()
    // still finds the error when the connection is closed.
    const KTAtEnd leave([this] { closeIfMany(); });
    const auto isCancelled = [this] { return m_cancellation && m_cancellation->isRequested(); };
    const QEPatience patience(isCancelled); // The columns of a view may take for ever.
    if (m_connection->logOn().failed())
        return recordQueryFailure(codes::olapConnectionFailed);
    QEResult<QERef<QETable>> table = m_connection->findTable(description.table);
    if (table.failed()) {
        // This code means that the database has no such table. The description is then at fault,
        // so its table name is recorded as the cause instead of a database message.
        if (table.code() != plat::DISP_E_BADINDEX)
            return recordQueryFailure(codes::olapConnectionFailed);
        const KTCode cause = KTRStoreError(codes::olapBadDescription, {}, description.table);
        return KTRStoreError(codes::olapConnectionFailed, cause);
    }
    // findColumn() searches this table, and the fields it returns belong to it.
    m_table = table.take();

    std::vector<const KTString*> columns;
    for (const OlapMeasure& measure : description.measures)
        columns.push_back(&measure.column);
    for (const OlapDimensionInfo& dimension : description.dimensions) {
        for (const OlapLevel& level : dimension.levels)
            columns.insert(columns.end(), {&level.keyColumn, &level.captionColumn});
    }
    for (const KTString* column : columns) {
        // An empty name is no error: a measure without a column counts rows, and a level without a
        // caption column shows its keys.
        if (const KTCode code = column->isEmpty() ? success : findColumn(*column).code(); code.failed())
            return KTRStoreError(codes::olapConnectionFailed, code);
    }
    return success;
}

KTResult<const QETableField*> OlapDatabase::findColumn(const KTString& name) const
{
    // Some databases have columns that differ only in letter case.
    const std::span<QETableField* const> fields = m_table->getFields();
    // With both "Name" and "NAME" in the table, the exact spelling must win. The looser search is
    // only for a description whose spelling differs from the table's.
    auto exact = std::ranges::find(fields, name, &QETableField::getName);
    const QETableField* field = exact != fields.end() ? *exact : m_table->findField(name);
    // A blob can't serve as a key or caption, because readBlockText() has no text for bytes.
    if (!field || field->getType() == QEType::blob)
        return KTRStoreError(codes::olapBadDescription, {}, name);
    return field;
}

// --- Queries

KTCode OlapDatabase::logOn()
{
    // Callers log on here before runSelect() does, so that a failed logon is reported as an
    // unavailable cube and not as a failed query.
    return m_connection->logOn().failed() ? recordQueryFailure(codes::olapCubeUnavailable) : success;
}

static bool isTextColumn(const QETableField& field)
{
    return (field.getType() == QEType::string || field.getType() == QEType::memo) && !field.isMadeText();
}

// Texts that the database takes for equal must stay apart. Otherwise it would name such a group by any of them, and not
// by the same one in each query.
static void writeGroupTerm(QESQLWriter& sql, const QETableField& field)
{
    const QEDialect& dialect = sql.getDialect();
    sql.writeName(field.getSourceName());
    if (!dialect.exactCollation.isEmpty()) {
        sql << u" COLLATE BINARY"; // SQLite's own, which is far quicker than the engine's text order
    } else if (isTextColumn(field) && !dialect.comparesTextsExactly && !dialect.textBytesFunction.isEmpty()) {
        // If the database takes "Ann" and "ANN" for equal, grouping by the name alone gives one
        // row, and by its bytes as well gives two. The plain name stays in the list because the
        // SELECT names it, and SQL wants selected columns to be grouped.
        sql << u", " << dialect.textBytesFunction << u"(";
        sql.writeName(field.getSourceName());
        sql << u")";
    }
}

// Each measure takes two columns: its value and its count. A null field counts the rows.
static void writeMeasure(QESQLWriter& sql, OlapMeasure::Function function, QETableField* field)
{
    using enum OlapMeasure::Function;
    const auto query = plat::makeObject<QEQuery>();
    QESelectWriter select(sql, *query);
    auto write = [&](std::u16string_view name, QEAggregate aggregate) {
        sql << u", ";
        if (field && sql.getDialect().hasNaN) { // as a report has it
            select.writeField(*plat::makeObject<QESummary>(aggregate, QERef<QEField>(field)));
            return;
        }
        sql << name << u"(";
        if (field)
            sql.writeName(field->getSourceName());
        sql << (field ? u")" : u"*)");
    };
    // A count has no value, but its column must be there to keep two for each measure. It is 0 and
    // not null, because readAggregates() drops the count beside a null value.
    if (function == count)
        sql << u", 0";
    else if (function == minimum)
        write(u"MIN", QEAggregate::minimum);
    else if (function == maximum)
        write(u"MAX", QEAggregate::maximum);
    else
        write(u"SUM", QEAggregate::sum);
    // With a field this counts the rows where it isn't null, without one it is COUNT(*).
    write(u"COUNT", QEAggregate::count);
}

// The order of the columns is a contract with runSelect(), which lists their types, and with the
// functions that read the rows. Two grouped columns and one sum give SELECT a, b, COUNT(*),
// SUM(c), COUNT(c) FROM t GROUP BY a, b.
QEResult<QEStatementText> OlapDatabase::writeSelect(
    std::span<const QETableField* const> grouped, std::span<const MeasuredColumn> measured) const
{
    QESQLWriter sql(m_connection->getSession()->getDatabase().getDialect());
    sql << u"SELECT ";
    for (const QETableField* field : grouped) {
        sql.writeName(field->getSourceName());
        sql << u", ";
    }
    // Without grouped columns there is no GROUP BY, and SQL then returns one row even for an empty
    // table. This count of 0 is what tells that case apart.
    sql << u"COUNT(*)";
    for (const auto& [function, field] : measured)
        writeMeasure(sql, function, field ? m_table->findField(field->getName()) : nullptr);
    sql << u" FROM ";
    sql.writePlace(m_table->getPlace());
    sql << u" ";
    sql.writeName(m_table->getName());
    std::u16string_view separator = u" GROUP BY ";
    for (const QETableField* field : grouped) {
        sql << separator;
        writeGroupTerm(sql, *field);
        separator = u", ";
    }
    return sql.take();
}

// The result has the grouped columns, the number of rows, and two numbers for each measure.
QECode OlapDatabase::runSelect(
    std::span<const QETableField* const> grouped, std::span<const MeasuredColumn> measured, const RowReader& readRow)
{
    std::vector<QEType> types;
    for (const QETableField* field : grouped)
        types.push_back(field->getType() == QEType::unknown ? QEType::string : field->getType());
    // Two grouped columns and three measures make 2 + 1 + 6 = 9 types, the last seven of them
    // numbers.
    types.resize(grouped.size() + 1 + 2 * measured.size(), QEType::number);

    // Declared before `run`, so that the run is destroyed before the connection may be closed.
    const KTAtEnd leave([this] { closeIfMany(); });
    std::optional<QERun> run;
    TRY(QEAsk(*m_connection, m_cancellation.get(), [&]() -> QECode {
        // The logon has to come first, because writeSelect() takes the dialect from the session.
        TRY(m_connection->logOn());
        QEStatementText text = TRY(writeSelect(grouped, measured));
        QERunPlan plan;
        plan.steps.push_back({.session = m_connection->getSession(), .text = std::move(text), .types = types});
        return run.emplace(std::move(plan), m_cancellation).start();
    }));
    // start() has already filled the first block, and an empty block is the end. If a later fetch
    // fails, `readRow` has seen part of the rows, so callers must discard what they have gathered.
    for (; run->getBlock().rowCount > 0; TRY(run->fetch())) {
        for (std::size_t row = 0; row < run->getBlock().rowCount; ++row)
            readRow(run->getBlock(), row);
    }
    return {};
}

static std::optional<double> readBlockNumber(const QEBlockColumn& column, std::size_t row)
{
    if (column.isNull(row))
        return {};
    // Above 2^53 neighbouring integers can become the same double. As keys they still stay apart,
    // since MemberNode::comesBefore() then compares their texts.
    if (column.storage == QEStorage::integer)
        return static_cast<double>(column.at<std::int64_t>(row));
    if (column.storage == QEStorage::real && !std::isnan(column.at<double>(row))) // which has no place in an order
        return column.at<double>(row);
    if (column.storage != QEStorage::decimal)
        return {};
    return column.isLarge(row) ? column.largeNumbers[row] : QEReadNumber(QEWriteDecimal(column.at<plat::Decimal>(row)));
}

// The same in every locale. Dates and times have a form that sorts as text.
static std::optional<KTString> readBlockText(const QEBlockColumn& column, std::size_t row)
{
    // A null isn't an empty text: as a key it makes a member of its own.
    if (column.isNull(row))
        return {};
    switch (column.storage) {
    case QEStorage::integer:
        return QETextOf(column.at<std::int64_t>(row));
    case QEStorage::real:
        return QETextOf(column.at<double>(row));
    case QEStorage::decimal: {
        if (column.isLarge(row))
            return QETextOf(column.largeNumbers[row]);
        std::string text = QEWriteDecimal(column.at<plat::Decimal>(row)); // 1.50 and 1.5 are one key
        // The test for a point protects whole numbers: "100" stays, "1.50" becomes "1.5", and
        // "2.00" loses its zeros and then the point.
        while (text.find('.') != text.npos && (text.back() == '0' || text.back() == '.'))
            text.pop_back();
        return KTString::fromUtf8(text);
    }
    case QEStorage::moment:
        return QETextOf(column.at<QEMoment>(row));
    case QEStorage::text:
        return column.at<std::u16string_view>(row);
    case QEStorage::utf8:
        return KTString::fromUtf8(column.at<std::string_view>(row));
    case QEStorage::bytes:
        break;
    }
    return {};
}

// --- Members

namespace {

// A member while its dimension is read.
struct MemberNode {
    std::optional<KTString> key;
    std::optional<double> number; // of a numeric key
    std::optional<KTString> caption;
    // Indices in MemberTree::m_nodes, which stay valid when that vector grows.
    std::vector<std::uint32_t> children;

    bool comesBefore(const MemberNode& other) const
    {
        // A null key comes before all others. Two null keys are equal, so neither comes first.
        if (!key || !other.key)
            return other.key.has_value();
        // Numeric keys sort by value, 9 before 10, although their texts would sort the other way.
        // Text keys have no number on either side and go on to the comparison below.
        if (number != other.number)
            return number < other.number;
        const int order = key->Compare(*other.key);
        // Texts that Compare() finds equal are ordered by their characters, so different keys
        // never tie and the order is the same each time.
        return order != 0 ? order < 0 : key->view() < other.key->view();
    }
};

// Gathers rows into a tree and then lists it. All levels share one vector of nodes, and m_byPath
// finds a child by its parent and key, so that the many rows below one member don't repeat it.
class MemberTree {
public:
    static constexpr std::uint32_t root = 0;

    // Returns the index of the parent's child with that key. Of several captions the first in text order holds.
    std::uint32_t add(std::uint32_t parent, MemberNode node)
    {
        // The parent's index takes exactly two characters, so the key behind it may hold anything:
        // parent 65538 gives 1 and 2. A null key adds nothing and an empty one adds "=", which
        // keeps them apart.
        std::u16string path = {static_cast<char16_t>(parent >> 16), static_cast<char16_t>(parent)};
        if (node.key)
            path += u'=' + node.key->string();
        // The size is the index that the node gets when it is appended below.
        auto [entry, isNew] = m_byPath.try_emplace(std::move(path), static_cast<std::uint32_t>(m_nodes.size()));
        if (isNew) {
            m_nodes[parent].children.push_back(entry->second);
            m_nodes.push_back(std::move(node));
        } else if (auto& caption = m_nodes[entry->second].caption;
                   node.caption && (!caption || node.caption->view() < caption->view())) {
            // The SELECT has no ORDER BY, so taking the caption of the first row could give
            // another one each time.
            caption = std::move(node.caption);
        }
        return entry->second;
    }

    // The last of `members` must be the parent's own member, because its name and level are taken
    // from there. A member is followed directly by its descendants: 2023, its months, then 2024.
    void listDescendants(std::uint32_t parent, std::vector<OlapMember>& members)
    {
        // A copy, since adding members may move the vector's elements.
        const KTString parentName = members.back().uniqueName;
        const auto level = static_cast<std::uint16_t>(members.back().level + 1);
        std::vector<std::uint32_t>& children = m_nodes[parent].children;
        std::ranges::sort(children, [&](auto a, auto b) { return m_nodes[a].comesBefore(m_nodes[b]); });
        for (const std::uint32_t child : children) {
            const MemberNode& node = m_nodes[child];
            KTString uniqueName = parentName;
            OlapMemberName::appendKey(uniqueName, node.key);
            const KTString name = node.key.value_or(KTString());
            members.push_back(
                {.caption = node.caption.value_or(name), .name = name, .uniqueName = uniqueName, .level = level});
            // Must follow push_back() at once, while the child is the last member.
            listDescendants(child, members);
        }
    }

private:
    // Starts with one empty node, the root.
    std::vector<MemberNode> m_nodes {1};
    std::unordered_map<std::u16string, std::uint32_t> m_byPath;
};

} // namespace

KTResult<std::vector<OlapMember>> OlapDatabase::readMembers(const OlapDimensionInfo& dimension)
{
    // For each level the key comes first, then the caption if it has one. `readRow` steps through
    // the columns in the same order.
    std::vector<const QETableField*> grouped;
    for (const OlapLevel& level : dimension.levels) {
        grouped.push_back(TRY(findColumn(level.keyColumn)));
        if (!level.captionColumn.isEmpty())
            grouped.push_back(TRY(findColumn(level.captionColumn)));
    }

    MemberTree tree;
    // A row holds the whole path from the top level down. Twelve rows for the months of 2023 add
    // the year once, with twelve children.
    auto readRow = [&](const QEBlock& block, std::size_t row) {
        const QEBlockColumn* column = block.columns.data();
        std::uint32_t parent = MemberTree::root;
        for (const OlapLevel& level : dimension.levels) {
            MemberNode node {readBlockText(*column, row), readBlockNumber(*column, row), {}, {}};
            ++column;
            if (!level.captionColumn.isEmpty())
                node.caption = readBlockText(*column++, row);
            parent = tree.add(parent, std::move(node));
        }
    };
    TRY(logOn());
    if (runSelect(grouped, {}, readRow).failed())
        return recordQueryFailure(codes::olapMetaDataFailed);

    // Level 0 is the dimension itself and comes from no row. The unique names of all other members
    // begin with its name.
    std::vector<OlapMember> members {
        {.caption = dimension.caption, .name = dimension.name, .uniqueName = bracketOlapName(dimension.name)}};
    tree.listDescendants(MemberTree::root, members);
    return members;
}

// --- Figures

KTResult<OlapAggregates> OlapDatabase::readAggregates(std::u16string_view levels,
    std::span<const std::shared_ptr<const OlapHierarchy>> hierarchies, std::span<const OlapMeasure> measures)
{
    std::vector<const QETableField*> grouped;
    for (std::size_t i = 0; i < levels.size(); ++i) {
        // Takes the keys of all levels down to the chosen one, because a key need only be unique
        // under its parent: month 1 occurs in each year. Slots at level 0 are passed over, so
        // their hierarchies may be null.
        for (std::size_t level = 0; level < levels[i]; ++level)
            grouped.push_back(TRY(findColumn(hierarchies[i]->getInfo().levels[level].keyColumn)));
    }
    std::vector<MeasuredColumn> measured;
    for (const OlapMeasure& measure : measures)
        measured.push_back({measure.function, measure.column.isEmpty() ? nullptr : TRY(findColumn(measure.column))});

    OlapAggregates aggregates(measures.size());
    // Slots at level 0 keep index 0, which is also what OlapCells::findFigures() looks up for
    // them.
    OlapAggregates::Key key(levels.size(), 0);
    KTString name;
    auto readRow = [&](const QEBlock& block, std::size_t row) {
        const QEBlockColumn* column = block.columns.data();
        for (std::size_t i = 0; i < levels.size(); ++i) {
            if (levels[i] == 0)
                continue;
            // Builds the name just as MemberTree::listDescendants() does. Any difference would
            // leave the row without its member.
            name.assign(hierarchies[i]->getMembers().front().uniqueName);
            for (std::size_t level = 0; level < levels[i]; ++level)
                OlapMemberName::appendKey(name, readBlockText(*column++, row));
            const OlapMember* member = hierarchies[i]->findMember(name);
            // The table may have gained a key since the hierarchy was read. Such a row belongs to
            // no known member and is left out.
            if (!member)
                return;
            key[i] = member->index;
        }
        const bool hasRows = readBlockNumber(*column++, row) > 0.0;
        const std::span<OlapFigure> figures = aggregates.findOrAdd(key);
        for (std::size_t i = 0; i < measures.size(); ++i) {
            const std::optional<double> value = readBlockNumber(*column++, row);
            const double count = readBlockNumber(*column++, row).value_or(0);
            // A null or NaN value comes with a count of 0, so it has no weight in the result.
            // Merging instead of assigning keeps the figures right if two rows lead to the same
            // key.
            figures[i].merge({value.value_or(0), value ? count : 0, hasRows}, measures[i].function);
        }
    };
    TRY(logOn());
    if (runSelect(grouped, measured, readRow).failed())
        return recordQueryFailure(codes::olapCellDataFailed);
    return aggregates;
}
