#include "query/run/QEQueryPlan.h"

#include "query/QEConnectionInfo.h"
#include "query/QEFieldSet.h"
#include "query/QEQuery.h"
#include "query/base/QESQLScanner.h"

namespace {

// Tables are nodes and links are edges. Links that hold tables of one source together are no way between them.
struct Node {
    QERef<QETable> table;
    bool isUsed = false; // by a field
    bool isDropped = false;
    bool isPlaced = false;
};

struct Edge {
    std::size_t from;
    std::size_t to;
    QEJoin join; // the kind of the first link between the two tables, which counts for all of them
    QERef<QETableLink> link;
};

class Plan {
public:
    explicit Plan(const QEQuery&);
    std::vector<QEJoinGroup> run();

private:
    std::size_t getNode(QETable&);
    void use(const QEField&);
    void useTablesNamedIn(std::u16string_view sql, std::span<const QERef<QETable>> offered);
    std::vector<std::size_t> getUsedAround(std::size_t start) const;
    bool isNeeded(std::size_t node);
    void addEdge(std::size_t from, std::size_t to, const QERef<QETableLink>&);
    std::optional<QEJoin> getJoin(const Edge&, std::size_t node) const;
    bool isOpen(std::size_t node) const { return !m_nodes[node].isDropped && !m_nodes[node].isPlaced; }
    bool comesTooEarly(std::size_t node);
    std::size_t findTop(std::size_t node) const;
    QEJoinStep place(std::size_t node);
    bool addNext(QEJoinGroup&);

    std::vector<Node> m_nodes;
    std::vector<Edge> m_edges;
};

} // namespace

// As the table that is added sees it: `leadsHere` when the link ends there.
static QEJoin joinOf(QEJoin join, bool leadsHere)
{
    switch (join) {
    case QEJoin::leftOuter:
    case QEJoin::lookupParallel:
    case QEJoin::lookupSeries:
    case QEJoin::lookupProduct:
        return leadsHere ? QEJoin::leftOuter : QEJoin::rightOuter;
    case QEJoin::rightOuter:
        return leadsHere ? QEJoin::rightOuter : QEJoin::leftOuter;
    case QEJoin::fullOuter:
        return QEJoin::fullOuter;
    case QEJoin::inner:
    case QEJoin::together:
        break;
    }
    return QEJoin::inner;
}

std::size_t Plan::getNode(QETable& table)
{
    auto isIt = [&table](const Node& node) {
        return node.table.get() == &table || node.table->getName().equalsNoCase(table.getName());
    };
    auto place = std::ranges::find_if(m_nodes, isIt);
    if (place == m_nodes.end())
        place = m_nodes.insert(place, {.table = &table});
    return static_cast<std::size_t>(place - m_nodes.begin());
}

void Plan::use(const QEField& field)
{
    if (const auto* column = QEFieldAs<QETableField>(&field)) {
        m_nodes[getNode(column->getTable())].isUsed = true;
    } else if (const auto* expression = QEFieldAs<QESQLExpression>(&field)) {
        for (const auto& table : expression->getTables())
            m_nodes[getNode(*table)].isUsed = true;
    }
}

void Plan::useTablesNamedIn(std::u16string_view sql, std::span<const QERef<QETable>> offered)
{
    // All tables of such a query lie in one database.
    const auto read = std::ranges::find_if(m_nodes, &Node::isUsed);
    const QETable* table = read != m_nodes.end() ? read->table.get()
        : offered.empty()                        ? nullptr
                                                 : offered.front().get();
    const QESession* session = table ? table->getConnection().getSession() : nullptr;
    const std::vector<QESQLToken> tokens = QEScanSQL(sql, session ? session->getDatabase().getDialect() : QEDialect());
    for (std::size_t i = 1; i < tokens.size(); ++i) {
        if (tokens[i].text != u".")
            continue;
        const KTString name = tokens[i - 1].getName();
        for (const auto& table : offered) {
            if (table->getName().equalsNoCase(name))
                m_nodes[getNode(*table)].isUsed = true;
        }
    }
}

Plan::Plan(const QEQuery& query)
{
    QEFieldSet fields;
    fields.add(query);
    for (const auto& field : query.getUsedFields())
        fields.add(field.get());
    for (const auto& field : fields.getFields())
        use(*field);
    const QEEditedClauses& edited = query.getOptions().edited;
    for (const auto* clause : {&edited.where, &edited.orderBy}) {
        if (*clause)
            useTablesNamedIn(**clause, query.getOfferedTables());
    }
    for (const auto& link : query.getLinks()) {
        if (link->getJoin() != QEJoin::together)
            addEdge(getNode(link->getFromTable()), getNode(link->getToTable()), link);
    }
}

void Plan::addEdge(std::size_t from, std::size_t to, const QERef<QETableLink>& link)
{
    auto first = std::ranges::find_if(m_edges,
        [&](const Edge& edge) { return (edge.from == from && edge.to == to) || (edge.from == to && edge.to == from); });
    const QEJoin join = first == m_edges.end() ? link->getJoin() : joinOf(first->join, first->to == to);
    m_edges.push_back({from, to, join, link});
}

// The tables in use that can be reached from this one over all that are not dropped.
std::vector<std::size_t> Plan::getUsedAround(std::size_t start) const
{
    std::vector<std::size_t> reached {start};
    std::vector<bool> isReached(m_nodes.size());
    isReached[start] = true;
    auto add = [&](std::size_t node) {
        if (!m_nodes[node].isDropped && !isReached[node]) {
            isReached[node] = true;
            reached.push_back(node);
        }
    };
    for (std::size_t i = 0; i < reached.size(); ++i) {
        for (const Edge& edge : m_edges) {
            if (edge.from == reached[i])
                add(edge.to);
            else if (edge.to == reached[i])
                add(edge.from);
        }
    }
    std::erase_if(reached, [this](std::size_t node) { return !m_nodes[node].isUsed; });
    return reached;
}

// Whether tables in use would lose their connection without this one.
bool Plan::isNeeded(std::size_t node)
{
    std::vector<std::size_t> used = getUsedAround(node);
    if (used.empty())
        return false;
    m_nodes[node].isDropped = true;
    const std::size_t left = getUsedAround(used.front()).size();
    m_nodes[node].isDropped = false;
    return left != used.size();
}

// Returns the kind of join with which the edge adds the table to those that are placed, if it does.
std::optional<QEJoin> Plan::getJoin(const Edge& edge, std::size_t node) const
{
    const bool leadsHere = edge.to == node && m_nodes[edge.from].isPlaced;
    if (!leadsHere && !(edge.from == node && m_nodes[edge.to].isPlaced))
        return {};
    return joinOf(edge.join, leadsHere);
}

QEJoinStep Plan::place(std::size_t node)
{
    QEJoinStep step {.table = m_nodes[node].table};
    for (const Edge& edge : m_edges) {
        const std::optional<QEJoin> join = getJoin(edge, node);
        if (!join)
            continue;
        if (step.links.empty())
            step.join = *join;
        step.hasOtherJoins |= *join != step.join;
        step.links.push_back(edge.link);
    }
    m_nodes[node].isPlaced = true;
    return step;
}

// Whether a table that is linked to this one and to those before it would then need joins of different kinds. With
// "A left B, C left B, A inner C", B has to wait for C.
bool Plan::comesTooEarly(std::size_t node)
{
    m_nodes[node].isPlaced = true;
    const bool isEarly = std::ranges::any_of(m_edges, [&](const Edge& edge) {
        if (edge.from != node && edge.to != node)
            return false;
        const std::size_t other = edge.from == node ? edge.to : edge.from;
        const std::optional<QEJoin> join = isOpen(other) ? getJoin(edge, other) : std::nullopt;
        return join && std::ranges::any_of(m_edges, [&](const Edge& each) {
            return getJoin(each, other).value_or(*join) != *join;
        });
    });
    m_nodes[node].isPlaced = false;
    return isEarly;
}

// Follows outer joins from the table that may lack rows to the one that keeps all of its own.
std::size_t Plan::findTop(std::size_t node) const
{
    for (std::size_t steps = 0; steps < m_nodes.size(); ++steps) { // Links can form a circle.
        const auto above = std::ranges::find_if(m_edges, [&](const Edge& edge) {
            return (edge.to == node && isOpen(edge.from) && joinOf(edge.join, true) == QEJoin::leftOuter)
                || (edge.from == node && isOpen(edge.to) && joinOf(edge.join, false) == QEJoin::leftOuter);
        });
        if (above == m_edges.end())
            break;
        node = above->from == node ? above->to : above->from;
    }
    return node;
}

// The links' order is that of the joins: each link adds the table that isn't there yet, unless it comes too early.
bool Plan::addNext(QEJoinGroup& group)
{
    std::optional<std::size_t> next;
    for (const Edge& edge : m_edges) {
        const bool hasFrom = m_nodes[edge.from].isPlaced;
        const std::size_t node = hasFrom ? edge.to : edge.from;
        if (hasFrom == m_nodes[edge.to].isPlaced || !isOpen(node))
            continue;
        const bool isEarly = comesTooEarly(node);
        if (!next || !isEarly)
            next = node;
        if (!isEarly)
            break;
    }
    if (next)
        group.push_back(place(*next));
    return next.has_value();
}

std::vector<QEJoinGroup> Plan::run()
{
    for (std::size_t node = m_nodes.size(); node-- > 0;) {
        if (!m_nodes[node].isUsed && !isNeeded(node))
            m_nodes[node].isDropped = true;
    }

    std::vector<QEJoinGroup> groups;
    auto joinFrom = [&](std::size_t first) {
        QEJoinGroup group {place(first)};
        while (addNext(group)) { }
        return group;
    };
    auto addGroup = [&](std::size_t first) {
        QEJoinGroup group = joinFrom(first);
        if (std::ranges::any_of(group, &QEJoinStep::hasOtherJoins)) { // Another order may need none.
            for (const QEJoinStep& step : group)
                m_nodes[getNode(*step.table)].isPlaced = false;
            group = joinFrom(findTop(first));
        }
        groups.push_back(std::move(group));
    };
    for (const Edge& edge : m_edges) {
        if (isOpen(edge.from) && isOpen(edge.to))
            addGroup(edge.from);
    }
    for (std::size_t node = 0; node < m_nodes.size(); ++node) {
        if (isOpen(node))
            addGroup(node);
    }
    return groups;
}

std::vector<QEJoinGroup> QEPlanJoins(const QEQuery& query) { return Plan(query).run(); }
