/*
 * Connects tables by links and puts links into the order that a query needs. Tables are told apart
 * by their names, so these must be unique among the tables passed in. linkTables spreads from
 * table to table, makes links where it may, and counts the groups that remain; it returns the new
 * links and adds them to no report. orderLinks first builds a chain in which related links are
 * neighbours, then sorts it by join type or by level if asked to.
 */
#include "data/tables/DBSmartLink.h"

#include "data/DBValues.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

#include <deque>

namespace DBSmartLink {

using Link = QERef<QETableLink>;

static const KTString& sourceOf(const Link& link) { return link->getFromTable().getName(); }
static const KTString& destinationOf(const Link& link) { return link->getToTable().getName(); }
static bool isInner(const Link& link) { return link->getJoin() == QEJoin::inner; }

// --- Groups and automatic links

static bool touches(const Link& link, const QETable& table)
{
    return sourceOf(link) == table.getName() || destinationOf(link) == table.getName();
}

// Returns whether a link was made, so a pair that is already joined gives false. A driver with
// read-only links forbids them only within one connection; a link between two connections is still
// possible.
static bool linkFields(QETableField& from, QETableField& to, Links& newLinks)
{
    QEConnectionInfo& connection = from.getTable().getConnection();
    if (&connection == &to.getTable().getConnection() && connection.getCapabilities().getFlag(u"Links Are Read Only"))
        return false;
    auto joinsThem = [&](const Link& link) {
        // Sorting the two addresses makes the direction irrelevant: a link from A to B also counts
        // as one from B to A.
        return std::minmax(&link->getFromField(), &link->getToField()) == std::minmax(&from, &to);
    };
    if (engineTypeToValueType(from.getType()) != engineTypeToValueType(to.getType())
        || std::ranges::any_of(newLinks, joinsThem))
        return false;
    newLinks.push_back(plat::makeObject<QETableLink>(&from, &to));
    return true;
}

// One column of an index is enough. With an index on Country and City, a table that has only City
// is linked by City. The loops don't stop at the first hit, so all matching key columns are
// linked.
static bool linkByIndex(const QETable& from, const QETable& indexed, Links& newLinks)
{
    bool isLinked = false;
    for (const QEIndex& index : indexed.getIndexes()) {
        for (QETableField* key : index.fields) {
            if (QETableField* field = from.findField(key->getName()))
                isLinked |= linkFields(*field, *key, newLinks);
        }
    }
    return isLinked;
}

static bool linkTablePair(const QETable& a, const QETable& b, const Links& existing, Linking linking, Links& newLinks)
{
    // Two tables that already have a link get no further ones.
    if (std::ranges::any_of(existing, [&](const Link& link) { return touches(link, a) && touches(link, b); }))
        return true;
    if (linking == Linking::none)
        return false;
    // The second direction is tried only if the first gave no link, and names only if neither did.
    if (linking == Linking::byIndexThenName && (linkByIndex(a, b, newLinks) || linkByIndex(b, a, newLinks)))
        return true;
    bool isLinked = false;
    for (QETableField* field : a.getFields()) {
        QETableField* partner = field->isComparable() ? b.findField(field->getName()) : nullptr;
        if (partner)
            isLinked |= linkFields(*field, *partner, newLinks);
    }
    return isLinked;
}

Groups linkTables(std::span<const QERef<QETable>> tables, const Links& existing, Linking linking)
{
    std::deque<const QETable*> reached;
    std::deque<const QETable*> remaining;
    for (const auto& table : tables) {
        // With linking on, all tables that have links start out as reached and thus form one
        // group. With linking off, groups are found from the links alone. Take A, B, C and D with
        // a link from A to B, and C sharing a field with A only: without linking there are three
        // groups, by name there are two, {A, B, C} and {D}.
        const bool isLinked = linking != Linking::none
            && std::ranges::any_of(existing, [&](const Link& link) { return touches(link, *table); });
        (isLinked ? reached : remaining).push_back(table.get());
    }

    Groups groups;
    for (; !remaining.empty() || !reached.empty(); ++groups.count) {
        if (reached.empty()) {
            reached.push_back(remaining.front());
            remaining.pop_front();
        }
        for (; !reached.empty(); reached.pop_front()) {
            // A table that gets joined leaves `remaining` at once, so it is linked only to the
            // first reached table that it fits. It is appended to `reached` and later spreads the
            // group itself.
            std::erase_if(remaining, [&](const QETable* other) {
                const bool isJoined = linkTablePair(*reached.front(), *other, existing, linking, groups.newLinks);
                if (isJoined)
                    reached.push_back(other);
                return isJoined;
            });
        }
    }
    return groups;
}

// --- Ordering

std::optional<Ordering> getLinkOrderingOptions(std::span<const DBConnectionInfo> connections)
{
    for (const DBConnectionInfo& connection : connections) {
        Ordering options {
            .innerJoinsFirst = connection.hasCapability(u"Apply Inner Joins First"),
            .byJoinType = connection.hasCapability(u"Sort Links By Join Type"),
            .byLevel = connection.hasCapability(u"Sort Links By Level"),
        };
        if (options.innerJoinsFirst || options.byJoinType || options.byLevel)
            return options;
    }
    return std::nullopt;
}

// Returns where a link belongs in the chain, or nothing if it has no relative there.
static std::optional<Links::const_iterator> findPlace(const Links& chain, const Link& link, bool innerJoinsFirst)
{
    // The places are tried from the closest relative to the farthest: behind links of the same two
    // tables, among links with the same source, behind the links out of the parent's source, and
    // in front of the first link out of its own destination. In the chain A-B, A-C, a link B-D
    // goes to the end, because A-C has the same source as its parent A-B.
    auto hasSource = [](const KTString& name) { return [&name](const Link& each) { return sourceOf(each) == name; }; };
    auto hasSameSource = hasSource(sourceOf(link));
    auto hasSamePair = [&](const Link& each) {
        return hasSameSource(each) && destinationOf(each) == destinationOf(link);
    };

    if (auto same = std::ranges::find_if(chain, hasSamePair); same != chain.end())
        return std::find_if_not(same, chain.end(), hasSamePair);
    if (auto sibling = std::ranges::find_if(chain, hasSameSource); sibling != chain.end()) {
        auto end = std::find_if_not(sibling, chain.end(), hasSameSource);
        return innerJoinsFirst && isInner(link) ? std::find_if_not(sibling, end, isInner) : end;
    }
    if (auto parent = std::ranges::find(chain, sourceOf(link), destinationOf); parent != chain.end())
        return std::find_if_not(parent, chain.end(), hasSource(sourceOf(*parent)));
    if (auto child = std::ranges::find(chain, destinationOf(link), sourceOf); child != chain.end())
        return child;
    return std::nullopt;
}

static Links buildChain(Links pending, bool innerJoinsFirst)
{
    Links chain;
    // A link may find a relative only after others have been placed, so passes are repeated. If
    // one places nothing, the first pending link goes to the front and starts a new part; without
    // that the loop would never end. From C-D, A-B, B-C, the first pass makes B-C, C-D, and the
    // second puts A-B in front.
    for (bool hasPlaced = false; !pending.empty();) {
        if (!hasPlaced) {
            chain.insert(chain.begin(), pending.front());
            pending.erase(pending.begin());
        }
        hasPlaced = std::erase_if(pending, [&](const Link& link) {
            auto place = findPlace(chain, link, innerJoinsFirst);
            if (place)
                chain.insert(*place, link);
            return place.has_value();
        }) > 0;
    }
    return chain;
}

// Only the outer joins keep the order of the chain. Inner joins are taken from the input in their
// original order.
static Links orderByJoinType(const Links& input, const Links& chain, bool innerJoinsFirst)
{
    Links ordered;
    std::ranges::remove_copy_if(chain, std::back_inserter(ordered), isInner);
    std::ranges::copy_if(input, std::inserter(ordered, innerJoinsFirst ? ordered.begin() : ordered.end()), isInner);
    return ordered;
}

// Among the links out of one table, inner joins with "equal" come first, then other inner joins, then the rest.
static void addToLevel(Links& level, const Link& link, bool innerJoinsFirst)
{
    auto isEqual = [](const Link& each) { return each->getOperator() == QELinkOperator::equal; };
    auto comesAfter = [&](const Link& other) {
        return sourceOf(other) == sourceOf(link) && (!isInner(other) || (isEqual(link) && !isEqual(other)));
    };
    // Searches backwards from the end and stops at a link of another table, so levels don't mix.
    // With an equal inner join, another inner join and an outer join present, a new equal inner
    // join lands second. Links of the same rank keep their order.
    auto place = level.end();
    if (innerJoinsFirst && isInner(link))
        place = std::find_if_not(level.rbegin(), level.rend(), comesAfter).base();
    level.insert(place, link);
}

static Links orderByLevel(Links work, bool innerJoinsFirst)
{
    Links ordered;
    auto takeLinksOutOf = [&](KTString source) {
        std::erase_if(work, [&](const Link& link) {
            if (sourceOf(link) == source)
                addToLevel(ordered, link, innerJoinsFirst);
            return sourceOf(link) == source;
        });
    };
    while (!work.empty()) {
        std::size_t next = ordered.size();
        takeLinksOutOf(sourceOf(work.front()));
        // `ordered` grows while it is walked, hence an index and not an iterator. All links out of
        // a table are taken in one go and land behind `next`, so no link is skipped. Cycles end
        // because taken links have left `work`.
        for (; next < ordered.size(); ++next)
            takeLinksOutOf(destinationOf(ordered[next]));
    }
    return ordered;
}

KTResult<Links> orderLinks(const Links& links, Ordering options)
{
    if (options.byJoinType && options.byLevel)
        return KTRStoreError(codes::notSupported);
    // The chain is needed for sorting by level too: its first link decides at which table the
    // levels begin.
    Links chain = buildChain(links, options.innerJoinsFirst);
    if (options.byJoinType)
        return orderByJoinType(links, chain, options.innerJoinsFirst);
    return options.byLevel ? orderByLevel(std::move(chain), options.innerJoinsFirst) : chain;
}

} // namespace DBSmartLink
