/*
 * Checks which tables a query joins, in what order and with what kind of join, without opening a
 * database. planOf builds a query from letters, lets QEPlanJoins work out the groups and steps,
 * and writes them as a short text that the table of cases compares. A further test counts the
 * tables a query finds when they are named only inside a summary or a condition.
 */
#include "query/QEConnectionInfo.h"
#include "query/QEQuery.h"
#include "query/QERoot.h"
#include "query/run/QEQueryPlan.h"

namespace {

// Tables A to F, each with a field "x"; links are written as "A>B left".
struct Tables {
    Tables()
    {
        for (char16_t name : std::u16string_view(u"ABCDEF")) {
            tables.push_back(
                plat::makeObject<QETable>(connection, KTString(name), QETableInfo {.name = KTString(name)}));
            tables.back()->addField(u"x", QEType::int32);
        }
    }
    // The letter gives the place: 'C' - 'A' is 2, the third table made by the constructor. So the
    // constructor must go through the letters in order, and only A to F are valid.
    QETableField& field(char table) const { return *tables[table - 'A']->getFields().front(); }

    // The order of the members matters: the connection is made from root, and the constructor's
    // body needs the connection for its tables.
    QERef<QERoot> root = plat::makeObject<QERoot>();
    QERef<QEConnectionInfo> connection = root->makeConnectionInfo();
    std::vector<QERef<QETable>> tables;
};

} // namespace

// Groups are parted by "; " and the tables of a group by the kind of their join, where a plain
// space stands for a kind without a word here. Used "AB" with the link "A>B left" gives "A left
// B".
static std::string planOf(const Tables& tables, std::string_view used, std::string_view links)
{
    static const std::pair<std::string_view, QEJoin> joins[] = {{"left", QEJoin::leftOuter},
        {"right", QEJoin::rightOuter}, {"full", QEJoin::fullOuter}, {"lookup", QEJoin::lookupSeries},
        {"together", QEJoin::together}};
    auto query = plat::makeObject<QEQuery>();
    for (char table : used)
        query->addResultField(&tables.field(table));
    // Without a further comma, find gives npos, which min turns into the length. For "A>B,B>C" the
    // links end at 3 and 7, and start then becomes 8, which ends the loop.
    for (std::size_t start = 0; start < links.size();) {
        std::size_t end = std::min(links.find(',', start), links.size());
        std::string_view link = links.substr(start, end - start);
        QEJoin join = QEJoin::inner;
        for (const auto& [word, each] : joins) {
            // A link that ends with none of the words stays an inner join. The letters of the
            // tables are read from places 0 and 2, so a link needs at least the form "A>B".
            if (link.ends_with(word))
                join = each;
        }
        query->addLink(
            plat::makeObject<QETableLink>(&tables.field(link[0]), &tables.field(link[2]), QELinkOperator::equal, join));
        start = end + 1;
    }

    std::string text;
    for (const QEJoinGroup& group : QEPlanJoins(*query)) {
        text += text.empty() ? "" : "; ";
        for (const QEJoinStep& step : group) {
            // The first table of a group has nothing before it to be joined to, so its kind of
            // join isn't written. The addresses are compared because group is walked by reference.
            if (&step != &group.front()) {
                text += step.join == QEJoin::leftOuter ? " left "
                    : step.join == QEJoin::rightOuter  ? " right "
                    : step.join == QEJoin::fullOuter   ? " full "
                                                       : " ";
            }
            text += step.table->getName().toUtf8();
            // A single link is the usual case and gets no number; "B2" means that two links lead
            // to B.
            if (step.links.size() > 1)
                text += std::to_string(step.links.size());
            if (step.hasOtherJoins)
                text += " of different kinds";
        }
    }
    return text;
}

TEST(QueryPlan, joinsOnlyWhatIsNeeded)
{
    Tables tables;
    struct {
        const char* used;
        const char* links;
        const char* plan; // a number tells how many links lead to the table
    } const cases[] = {
        {"A", "A>B,B>C", "A"},
        {"AC", "A>B,B>C", "A B C"},
        {"AC", "A>B,B>C,C>D,D>E", "A B C"},
        {"AB", "A>B,B>C,C>A", "A B"}, // C lies on another way, which isn't needed
        {"AC", "", "A; C"},
        {"AC", "A>B together,B>C together", "A; C"},
        {"AB", "A>B,A>B left", "A B2"},
        {"ABC", "A>B,A>C,B>C", "A B C2"},
        {"AB", "A>B left", "A left B"},
        {"AB", "A>B lookup", "A left B"},
        {"ABC", "A>B right,C>B left", "A right B right C"},
        {"ABC", "B>C full,A>B", "B full C A"},
        {"ABCD", "C>D,A>B", "C D; A B"},
        // The first link between two tables tells the kind of their join.
        {"AB", "A>B left,A>B", "A left B2"},
        {"AB", "A>B,B>A left", "A B2"},
        {"AB", "A>B left,B>A left", "A left B2"},
        // A table to which several lead waits for them.
        {"ABC", "A>B left,A>C,C>B left", "A C left B2"},
        {"ABC", "C>B left,A>B left,A>C", "C A left B2"},
        {"ABCD", "B>D left,A>B left,C>B left,A>C", "A C left B2 left D"},
        {"ABC", "A>B,A>C,B>C left", "A B C2 of different kinds"},
    };
    for (const auto& [used, links, plan] : cases)
        EXPECT_EQ(planOf(tables, used, links), plan) << used << " with " << links;
}

TEST(QueryPlan, findsTheFieldsOfConditionsAndSummaries)
{
    // Each table is named in one place only: A in a sum, B as the field of the condition, C as the
    // value B is compared with. A size of 3 therefore shows that each of these places is searched.
    Tables tables;
    auto query = plat::makeObject<QEQuery>();
    query->addResultField(plat::makeObject<QESummary>(QEAggregate::sum, &tables.field('A')));
    auto other = QEVariantOf(tables.field('C'));
    query->setSelection(plat::makeObject<QESelection>(&tables.field('B'), QEComparison::equal, other));
    EXPECT_EQ(query->getTables().size(), 3u);
}
