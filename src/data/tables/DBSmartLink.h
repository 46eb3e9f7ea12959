#pragma once

#include "data/connections/DBConnectionInfo.h"
#include "query/QETableLink.h"

// Finds out how tables are connected by links, links them automatically, and orders links for a query.
namespace DBSmartLink {

using Links = std::vector<QERef<QETableLink>>;

enum class Linking { none, byName, byIndexThenName };
struct Groups {
    std::size_t count = 0; // of groups of tables that are connected by links
    Links newLinks;
};
// Unless linking is off, this joins unconnected tables by fields of the same name and type. All tables that had links
// before then count as one group.
Groups linkTables(std::span<const QERef<QETable>>, const Links& existing, Linking);

struct Ordering {
    bool innerJoinsFirst = false;
    bool byJoinType = false;
    bool byLevel = false; // breadth first over the tables; it can't be combined with byJoinType
};
// Returns the options of the first connection that asks for any.
std::optional<Ordering> getLinkOrderingOptions(std::span<const DBConnectionInfo>);
// Keeps links of the same tables together, and puts each link after those that lead to its source table.
KTResult<Links> orderLinks(const Links&, Ordering);

} // namespace DBSmartLink
