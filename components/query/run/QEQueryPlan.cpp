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
    QEJoinStep place(std::size_t node);

    std::vector<Node> m_nodes;
    std::vector<Edge> m_edges;
};

} // namespace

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
    const QESession* session = offered.empty() ? nullptr : offered.front()->getConnection().getSession();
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
            m_edges.push_back({getNode(link->getFromTable()), getNode(link->getToTable()), link});
    }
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

QEJoinStep Plan::place(std::size_t node)
{
    QEJoinStep step {.table = m_nodes[node].table};
    for (const Edge& edge : m_edges) {
        const bool leadsHere = edge.to == node && m_nodes[edge.from].isPlaced;
        if (!leadsHere && !(edge.from == node && m_nodes[edge.to].isPlaced))
            continue;
        const QEJoin join = joinOf(edge.link->getJoin(), leadsHere);
        if (step.links.empty())
            step.join = join;
        step.hasOtherJoins |= join != step.join;
        step.links.push_back(edge.link);
    }
    m_nodes[node].isPlaced = true;
    return step;
}

std::vector<QEJoinGroup> Plan::run()
{
    for (std::size_t node = m_nodes.size(); node-- > 0;) {
        if (!m_nodes[node].isUsed && !isNeeded(node))
            m_nodes[node].isDropped = true;
    }

    // The links' order is that of the joins: each link adds the table that isn't there yet.
    std::vector<QEJoinGroup> groups;
    auto isOpen = [this](std::size_t node) { return !m_nodes[node].isDropped && !m_nodes[node].isPlaced; };
    auto addNext = [&](QEJoinGroup& group) {
        for (const Edge& edge : m_edges) {
            const bool hasFrom = m_nodes[edge.from].isPlaced;
            if (hasFrom != m_nodes[edge.to].isPlaced && isOpen(hasFrom ? edge.to : edge.from)) {
                group.push_back(place(hasFrom ? edge.to : edge.from));
                return true;
            }
        }
        return false;
    };
    auto addGroup = [&](std::size_t first) {
        QEJoinGroup& group = groups.emplace_back();
        group.push_back(place(first));
        while (addNext(group)) { }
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
