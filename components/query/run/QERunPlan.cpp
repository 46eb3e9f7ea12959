/*
 * Turns a query into an ordered list of SQL statements, the last of which yields the result rows.
 * Once the connections of the tables are logged on, it takes the first way that fits: the edited
 * clauses, a lone command run as written, one statement for the database that all tables share, or
 * copies in a scratch database that are queried there. The copying steps record in m_loaded and
 * m_loadedLinks where fields and link values went, and the final statement is written from these
 * records. For statements of the report's databases, m_session decides both dialect and
 * connection, so it must be set before makeWriter is called. Sorting and selecting that the
 * statements leave undone show in the plan's isSorted and isSelected.
 */
#include "query/run/QERunPlan.h"

#include "query/QEConnectionInfo.h"
#include "query/QEFieldSet.h"
#include "query/base/QESQLScanner.h"
#include "query/run/QERun.h"
#include "query/sql/QECommandWriter.h"
#include "query/sql/QESelectWriter.h"

static constexpr std::u16string_view joinedRows = u"Rows"; // the table that holds what one database joined

namespace {

// Keeps a reference to the query, which must outlive it. It serves a single run(), because that
// moves the plan out.
class Planner {
public:
    Planner(const QEQuery& query, QESQLWriter::Values values)
        : m_query(query)
        , m_values(values)
        , m_groups(QEPlanJoins(query))
    {
    }

    QEResult<QERunPlan> run();

private:
    QECode open();
    QESession* findSharedSession() const;
    const QETable* getOnlyCommand() const;
    QECode addCommand(const QETable&);
    QECode addWhole(); // adds no step when the database can't do all of it
    QECode addEdited();
    QECode loadJoined();
    QECode loadTable(const QETable&);
    QECode loadConstant(const QERef<QEField>&);
    QECode loadTables();
    QECode loadPairs(const QETableLink&);
    void indexLinks(QESelectWriter&);
    QECode finishHere(bool isJoined);

    bool canJoin() const;
    QECode checkLinks();
    QESQLWriter makeWriter() const { return QESQLWriter(m_session->getDatabase().getDialect(), m_values); }
    QECode writeRest(QESQLWriter&, QESelectWriter&);
    QECode addLastStep(QESQLWriter&);
    // The reference points into m_plan.steps, so it is good only until another step is added. The
    // target stays empty, as the last step needs it, unless the caller sets one as loadPairs does.
    QERunStep& addStep(QEStatementText text)
    {
        return m_plan.steps.emplace_back(QERunStep {.session = m_session, .text = std::move(text)});
    }
    void leaveToCaller(); // the sorts and the selection
    void addLoaded(QERunStep&, const QERef<QEField>&);

    const QEQuery& m_query;
    QESQLWriter::Values m_values;
    std::vector<QEJoinGroup> m_groups;
    QERef<QESession> m_session; // that all tables share; else none
    bool m_comparesLinks = true; // the database does
    QEFieldSet m_fields; // that the scratch database needs
    std::vector<QELoadedField> m_loaded;
    std::vector<QELoadedLink> m_loadedLinks;
    QERunPlan m_plan;
};

} // namespace

// Must come before anything that uses m_session or makes a writer. The first table that has joins
// of different kinds, can't log on or can't be located ends the planning with its error.
QECode Planner::open()
{
    for (const QEJoinGroup& group : m_groups) {
        for (const QEJoinStep& step : group) {
            if (step.hasOtherJoins)
                return QEFail(plat::E_INVALIDARG,
                    step.table->getName()
                        + u" is linked to several tables by joins of different kinds. Give them the same one.");
            TRY(step.table->getConnection().logOn());
            TRY(step.table->locate());
        }
    }
    m_session = findSharedSession(); // only now, since a logon can also replace the session of the tables before it
    return {};
}

// Sessions are compared by identity: tables on sessions A, A give A, while A, B give null, which
// sends the query to the scratch database.
QESession* Planner::findSharedSession() const
{
    QESession* shared = nullptr;
    for (const QEJoinGroup& group : m_groups) {
        for (const QEJoinStep& step : group) {
            QESession* session = step.table->getConnection().getSession();
            if (shared && session != shared)
                return nullptr;
            shared = session;
        }
    }
    return shared;
}

// --- A command by itself

const QETable* Planner::getOnlyCommand() const
{
    // This test also protects the use of m_session below: with a single table, the shared session
    // is that table's own, whereas with several it may be null.
    if (m_groups.size() != 1 || m_groups.front().size() != 1)
        return nullptr;
    const QETable& table = *m_groups.front().front().table;
    const QEQueryOptions& options = m_query.getOptions();
    const bool isCommand = table.getKind() == QETableKind::command || table.getKind() == QETableKind::procedure;
    // A command runs as written, so whatever would need SQL around it rules this way out: distinct
    // rows, groups and, if the result must be exact, a selection or sorts. Without isExact those
    // two don't matter here, because leaveToCaller passes them on.
    const bool needsMore = options.isDistinct || !m_query.getGroupFields().empty()
        || (options.isExact && (m_query.getSelection() || !m_query.getSorts().empty()));
    // Its rows are copied, so that subreports can use the connection.
    if (m_session->getDatabase().getDialect().isBlockedByCalls && !QEIsSelect(table.getCommandText()))
        return nullptr;
    auto isColumn = [](const auto& field) { return QEFieldAs<QETableField>(field.get()) != nullptr; };
    return isCommand && !needsMore && std::ranges::all_of(m_query.getResultFields(), isColumn) ? &table : nullptr;
}

// The rows of a command have all of its columns.
static void notePlace(QERunStep& step, const QETable& command, const QEField& field)
{
    // The position counts from zero among the command's known columns: with columns A, B and C,
    // the field C is noted with 2. A field that matches none gets the number of columns, here 3.
    const std::span<QETableField* const> columns = command.getFields();
    auto place = std::ranges::find_if(columns, [&](const auto& column) { return QEIsSameField(*column, field); });
    step.commandColumns.emplace_back(field.getSourceName(), static_cast<std::size_t>(place - columns.begin()));
}

QECode Planner::addCommand(const QETable& command)
{
    QESQLWriter out = makeWriter();
    TRY(QEWriteCommand(out, command, &m_query.getParameterValues()));
    QERunStep& step = addStep(TRY(out.take()));
    step.fields = m_query.getResultFields();
    // Types, fields and commandColumns must stay parallel, one entry for each result field in the
    // same order.
    for (const auto& field : step.fields) {
        step.types.push_back(field->getType());
        notePlace(step, command, *field);
    }
    leaveToCaller();
    return {};
}

// Each flag ends up true only if the query asks for nothing of that kind, so a query without sorts
// counts as sorted.
void Planner::leaveToCaller()
{
    if (QESelection* selection = m_query.getSelection())
        selection->leaveOut();
    m_plan.isSelected = !m_query.getSelection();
    m_plan.isSorted = m_query.getSorts().empty();
}

// --- All in one database

// What follows FROM, and the types of the columns.
QECode Planner::writeRest(QESQLWriter& out, QESelectWriter& select)
{
    // The calls follow the order of clauses in SQL: conditions, groups, sorts, limit. Anything but
    // an exact fit of the selection means that extra rows can come back, so isSelected turns
    // false. These assignments replace what an abandoned addWhole left in the flags.
    m_plan.isSelected = select.writeSelection() == QEFit::exact;
    select.writeGroups();
    m_plan.isSorted = select.canSort();
    if (m_plan.isSorted)
        select.writeSorts();
    select.writeLimit();
    return addLastStep(out);
}

// Takes the finished text, so nothing can be written to the writer afterwards. The step gets
// m_session, which finishHere has set to null for the scratch database.
QECode Planner::addLastStep(QESQLWriter& out)
{
    QERunStep& step = addStep(TRY(out.take()));
    step.fields = m_query.getResultFields();
    step.types.reserve(step.fields.size());
    for (const auto& field : step.fields)
        step.types.push_back(field->getType());
    return {};
}

bool Planner::canJoin() const
{
    QESQLWriter out = makeWriter();
    return QESelectWriter(out, m_query).canJoin(m_groups);
}

// Whether types with a name of their own can be compared, only the server knows.
QECode Planner::checkLinks()
{
    // Asks the server only if the links are of mixed kinds and could be joined there at all. The
    // trial statement is prepared but not run. Only a database error clears m_comparesLinks;
    // another failure, such as a cancelled check, leaves it true.
    QESQLWriter out = makeWriter();
    QESelectWriter select(out, m_query);
    if (select.hasLinksOfOneKind(m_groups) || !select.canJoin(m_groups))
        return {};
    out << u"SELECT 1";
    TRY(select.writeFrom(m_groups));
    QEStatementText text = TRY(out.take());
    const QERunStep step {.session = m_session, .text = std::move(text)};
    m_comparesLinks =
        !(QERun({.steps = {step}}, m_query.getOptions().cancellation).check().code() == qe::databaseError);
    return {};
}

QECode Planner::addWhole()
{
    QESQLWriter out = makeWriter();
    QESelectWriter select(out, m_query);
    const bool isExact = m_query.getOptions().isExact;
    // Returning without a step is no error: run() sees the empty plan and goes on to the scratch
    // database. Sorts that can't be written matter only for an exact result; otherwise isSorted
    // becomes false and the caller sorts.
    if (!select.canJoin(m_groups) || !select.canCombineRows() || (isExact && !select.canSort()))
        return {};
    out << u"SELECT ";
    select.writeResultFields();
    TRY(select.writeFrom(m_groups));
    TRY(writeRest(out, select));
    // How well the selection fits is known only after it is written, so the finished step is
    // dropped again if an exact result would contain extra rows.
    if (isExact && !m_plan.isSelected)
        m_plan.steps.clear();
    return {};
}

static bool beginsWithLimit(std::u16string_view orderBy, const QEDialect& dialect)
{
    // An edited order may hold only a limit: "LIMIT 10" then follows on a new line without ORDER
    // BY. A text of one token, such as a column named Limit, still gets ORDER BY.
    const std::vector<QESQLToken> tokens = QEScanSQL(orderBy, dialect);
    return tokens.size() > 1
        && (tokens[0].isKeyword("LIMIT") || tokens[0].isKeyword("OFFSET") || tokens[0].isKeyword("FETCH"));
}

QECode Planner::addEdited()
{
    // The session is tested first because canJoin makes a writer from it.
    if (!m_session || !canJoin())
        return QEFail(plat::E_INVALIDARG, u"An edited SQL query needs tables that one database can join.");
    QESQLWriter out = makeWriter();
    QESelectWriter select(out, m_query);
    if (select.groupsRows() && !select.canCombineRows()) // Distinct rows are then left to the database's own rules.
        return QEFail(plat::E_INVALIDARG, u"The database can't group the rows of an edited SQL query.");
    // An edited clause that is present but empty leaves the clause out, whereas one that is absent
    // is replaced by the generated clause.
    auto writeEdited = [&out](std::u16string_view keyword, const KTString& text) {
        if (!text.isEmpty())
            out << keyword << text;
    };

    const QEEditedClauses& edited = m_query.getOptions().edited;
    out << u"SELECT ";
    select.writeResultFields();
    if (edited.from)
        writeEdited(u"\nFROM ", *edited.from);
    else
        TRY(select.writeFrom(m_groups));
    // Starts from the cautious flags. The selection is upgraded only if it fits exactly and FROM
    // is the generated one. The sorts are never upgraded, so a query with sorts is sorted by the
    // caller even if ORDER BY was written.
    leaveToCaller();
    if (select.writeSelectionAnd(edited.where.value_or(KTString())) == QEFit::exact && !edited.from)
        m_plan.isSelected = true;
    select.writeGroups();
    if (edited.orderBy)
        writeEdited(beginsWithLimit(*edited.orderBy, out.getDialect()) ? u"\n" : u"\nORDER BY ", *edited.orderBy);
    else if (select.canSort())
        select.writeSorts();
    return addLastStep(out);
}

// --- Through the scratch database

void Planner::addLoaded(QERunStep& step, const QERef<QEField>& field)
{
    // Scratch columns are named by their position from 1, so the third field of a step becomes
    // column "3" and fields with equal names can't clash. The step's target must be set before
    // this call, since m_loaded records it.
    KTString column;
    column.formatInt32u(static_cast<std::uint32_t>(step.targetColumns.size() + 1));
    m_loaded.push_back({field, step.target, column});
    step.fields.push_back(field);
    step.types.push_back(field->getType());
    step.targetColumns.push_back({.name = std::move(column), .type = field->getType(), .length = field->getLength()});
}

QECode Planner::loadJoined()
{
    // Copies the result of the whole join into one table, with a column for each needed field.
    // DISTINCT is used only where the writer allows fewer rows.
    QESQLWriter out = makeWriter();
    QESelectWriter select(out, m_query);
    QERunStep step {.session = m_session, .target = joinedRows};
    std::u16string_view separator = select.canReduceRows(m_fields.getFields()) ? u"SELECT DISTINCT " : u"SELECT ";
    for (const auto& field : m_fields.getFields()) {
        out << separator;
        select.writeColumn(*field);
        addLoaded(step, field);
        separator = u", ";
    }
    TRY(select.writeFrom(m_groups));
    // The result is ignored because this only reduces the copied rows; finishHere writes the
    // selection again and judges its fit there.
    select.writeSelection();
    step.text = TRY(out.take());
    m_plan.steps.push_back(std::move(step));
    return {};
}

static bool belongsTo(const QEField& field, const QETable& table)
{
    // An expression belongs to a table only if it names that one alone. One that uses two tables
    // belongs to neither, and loadTables reports it if no other step has loaded it.
    auto isIt = [&table](const QETable& other) { return other.getName().equalsNoCase(table.getName()); };
    if (const auto* column = QEFieldAs<QETableField>(&field))
        return isIt(column->getTable());
    const auto* expression = QEFieldAs<QESQLExpression>(&field);
    return expression && expression->getTables().size() == 1 && isIt(*expression->getTables().front());
}

// Each table by itself. Its name is that in the report.
QECode Planner::loadTable(const QETable& table)
{
    m_session = table.getConnection().getSession();
    QESQLWriter out = makeWriter();
    QERunStep step {.session = m_session, .target = table.getName()};
    const bool isCommand = table.getKind() == QETableKind::command || table.getKind() == QETableKind::procedure;
    std::vector<QERef<QEField>> fields;
    // A command's text is written unchanged and can't compute an expression, so only its plain
    // columns are taken. For other tables, expressions over that table are computed by its
    // database.
    std::ranges::copy_if(m_fields.getFields(), std::back_inserter(fields), [&](const auto& field) {
        return belongsTo(*field, table) && (!isCommand || QEFieldAs<QETableField>(field.get()));
    });
    if (fields.empty() && !table.getFields().empty())
        fields.emplace_back(table.getFields().front()); // Its rows count all the same.
    if (isCommand) {
        TRY(QEWriteCommand(out, table, &m_query.getParameterValues()));
        for (const auto& field : fields) {
            notePlace(step, table, *field);
            addLoaded(step, field);
        }
    } else {
        QESelectWriter select(out, m_query);
        std::u16string_view separator = u"SELECT ";
        for (const auto& field : fields) {
            out << separator;
            select.writeColumn(*field);
            addLoaded(step, field);
            separator = u", ";
        }
        out << u"\nFROM ";
        TRY(select.writeTable(table));
        // Only the conditions for this table can be applied here; the full selection follows in
        // the scratch database.
        select.writeSelection(&table);
    }
    step.text = TRY(out.take());
    m_plan.steps.push_back(std::move(step));
    return {};
}

// An expression that names no table has one value for all rows.
QECode Planner::loadConstant(const QERef<QEField>& field)
{
    // Other fields are passed over without an error, so loadTables can call this for each field it
    // needs.
    const auto* expression = QEFieldAs<QESQLExpression>(field.get());
    if (!expression || !expression->getTables().empty())
        return {};
    TRY(expression->getConnection().logOn());
    m_session = expression->getConnection().getSession();
    QESQLWriter out = makeWriter();
    out << u"SELECT ";
    QESelectWriter(out, m_query).writeColumn(*field);
    // No table is named so.
    QERunStep step {
        .session = m_session, .target = KTString::fromUtf8("{Constant " + std::to_string(m_loaded.size()) + "}")};
    // Adds exactly one entry to m_loaded, which the next line marks, and which makes the number in
    // the next constant's name differ.
    addLoaded(step, field);
    m_loaded.back().isConstant = true;
    step.text = TRY(out.take());
    m_plan.steps.push_back(std::move(step));
    return {};
}

// A database joins its own tables by its own rules, and rarely are its texts equal by ours. So it is asked which of
// them match, and the tables of other databases in the same report don't change that.
QECode Planner::loadPairs(const QETableLink& link)
{
    const QETableField* fields[] = {&link.getFromField(), &link.getToField()};
    m_session = fields[0]->getTable().getConnection().getSession();
    QESQLWriter out = makeWriter();
    QESelectWriter select(out, m_query);
    auto isTextThere = [&](const QETableField* field) {
        // PostgreSQL doesn't compare its types that aren't texts with those that are.
        const bool isText =
            field->getType() == QEType::string && !(field->isMadeText() && out.getDialect().comparesTextsExactly);
        return isText && select.canSelectFrom(field->getTable())
            && field->getTable().getConnection().getSession() == m_session.get();
    };
    // Pairs need text at both ends, in tables that can be selected from through the same session.
    // Otherwise the link gets no entry in m_loadedLinks, and nothing is recorded or added to the
    // plan.
    if (out.getDialect().textBytesFunction.isEmpty() || !std::ranges::all_of(fields, isTextThere))
        return {};

    TRY(select.writePairs(link));
    // No table is named so.
    const KTString name = KTString::fromUtf8("{Pairs " + std::to_string(m_loadedLinks.size()) + "}");
    m_loadedLinks.push_back({&link, name});
    QERunStep& step = addStep(TRY(out.take()));
    // The fields stay empty, since the two columns hold the link's values and not fields of the
    // report.
    step.types = {QEType::string, QEType::string};
    step.target = name;
    step.targetColumns = {{QELoadedLink::from, QEType::string}, {QELoadedLink::to, QEType::string}};
    return {};
}

// Without indexes, each row of a table would be compared with all rows of the next one.
void Planner::indexLinks(QESelectWriter& select)
{
    for (const QEJoinGroup& group : m_groups) {
        for (const QEJoinStep& step : group) {
            // The search result is used unchecked, so each table named by writeIndexes must
            // already be the target of a step. That is why this runs after loadTables.
            for (auto& [table, sql] : select.writeIndexes(step))
                std::ranges::find(m_plan.steps, table, &QERunStep::target)->indexes.push_back(std::move(sql));
        }
    }
}

QECode Planner::loadTables()
{
    // The scratch database does the joining here, so it also needs both fields of each link, even
    // if the report doesn't show them. loadJoined can do without them.
    for (const QEJoinGroup& group : m_groups) {
        for (const QEJoinStep& step : group) {
            for (const auto& link : step.links) {
                m_fields.add(&link->getFromField());
                m_fields.add(&link->getToField());
            }
        }
    }
    for (const QEJoinGroup& group : m_groups) {
        for (const QEJoinStep& step : group) {
            TRY(loadTable(*step.table));
            for (const auto& link : step.links)
                TRY(loadPairs(*link));
        }
    }
    for (const auto& field : m_fields.getFields())
        TRY(loadConstant(field));
    // With A.x, B.y and an expression over A and B, the first two are loaded and the third is
    // reported as missing.
    auto isLoaded = [this](const auto& field) {
        return std::ranges::any_of(
            m_loaded, [&field](const QELoadedField& other) { return QEIsSameField(*other.field, *field); });
    };
    auto missing = std::ranges::find_if_not(m_fields.getFields(), isLoaded);
    if (missing == m_fields.getFields().end())
        return {};
    return QEFail(qe::databaseError,
        KTString(u"No single database can compute ") + (*missing)->getLongName() + u", which uses several tables.");
}

QECode Planner::finishHere(bool isJoined)
{
    // Null marks the last step as one for the scratch database, so this must precede writeRest.
    m_session = nullptr;
    m_plan.scratch = TRY(QEOpenScratchDatabase());
    QESQLWriter out(m_plan.scratch->getDialect(), m_values);
    QESelectWriter select(out, m_query, m_loaded, m_loadedLinks);
    out << u"SELECT ";
    select.writeResultFields();
    // Joined rows are already linked and need just their one table. Separate tables are joined
    // here, with indexes on their links, and the order of the first table is kept.
    if (isJoined) {
        out << u"\nFROM ";
        out.writeName(joinedRows);
    } else {
        TRY(select.writeFrom(m_groups));
        indexLinks(select);
        select.keepOrderOf(m_groups.front().front().table->getName());
    }
    TRY(writeRest(out, select));
    if (const QEField* field = m_query.getOptions().isExact ? select.getUnselected() : nullptr) // Nobody else selects.
        return QEFail(
            plat::E_INVALIDARG, field->getLongName() + u" can't be compared with the value of its condition.");
    return {};
}

QEResult<QERunPlan> Planner::run()
{
    if (m_query.getResultFields().empty() || m_groups.empty())
        return QEFail(plat::E_INVALIDARG, u"The query asks for no field of a table.");
    TRY(open());
    if (!m_query.getOptions().edited.isEmpty()) {
        TRY(addEdited());
        return std::move(m_plan);
    }
    if (const QETable* command = getOnlyCommand()) {
        TRY(addCommand(*command));
        return std::move(m_plan);
    }
    if (m_session && m_session->getDatabase().getDialect().hasStrictTypes)
        TRY(checkLinks());
    // If the server refused to compare the links, even tables of one database are copied singly
    // and joined in the scratch database.
    if (m_session && m_comparesLinks)
        TRY(addWhole());
    if (!m_plan.steps.empty())
        return std::move(m_plan);

    m_fields.add(m_query);
    // Has to be settled before loading, because loadTables changes m_session as it goes from table
    // to table.
    const bool isJoined = m_session && m_comparesLinks && canJoin();
    TRY(isJoined ? loadJoined() : loadTables());
    TRY(finishHere(isJoined));
    return std::move(m_plan);
}

QEResult<QERunPlan> QEPlanRun(const QEQuery& query, QESQLWriter::Values values) { return Planner(query, values).run(); }
