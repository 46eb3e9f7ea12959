#pragma once

#include "cube/OlapConnectionText.h"
#include "cube/OlapHierarchy.h"
#include "query/run/QECancellation.h"

class OlapAggregates;
class OlapDatabase;

// An open cube. It reads members and figures when they are first needed, and keeps them until `refresh`. It is used by
// one thread at a time.
class OlapSession {
public:
    // Relative paths in the text start from the folder. The cancellation stops all queries of the session. Fails with
    // olapConnectionFailed.
    static KTResult<std::shared_ptr<OlapSession>> open(
        const KTString& connectionText, const KTString& folder = {}, QERef<QECancellation> = nullptr);
    ~OlapSession();

    const KTString& getConnectionText() const { return m_connectionText; }
    const OlapDescription& getDescription() const { return m_description; }
    // Dimensions are found by their name or their unique name.
    const OlapDimensionInfo* findDimension(std::u16string_view) const;
    KTResult<std::shared_ptr<const OlapHierarchy>> getHierarchy(std::u16string_view dimension);

    KTCode check(); // whether the database still has all that the description names
    void refresh(); // results and hierarchies that were handed out stay valid

    // Named settings, which a report stores as the connection's state.
    std::map<std::u16string, KTString> properties;
    KTString getState() const;
    KTCode setState(std::u16string_view xml); // fails with olapLoadFailed

private:
    friend class OlapCells;

    OlapSession(KTString connectionText, OlapDescription, std::unique_ptr<OlapDatabase>);
    // One grouped query gives the figures for a combination of levels, one for each dimension but the measures.
    KTResult<std::shared_ptr<const OlapAggregates>> getAggregates(
        const std::u16string& levels, std::span<const std::shared_ptr<const OlapHierarchy>>);

    KTString m_connectionText;
    OlapDescription m_description;
    std::unique_ptr<OlapDatabase> m_database;
    std::vector<std::shared_ptr<const OlapHierarchy>> m_hierarchies; // null until they are read
    std::map<std::u16string, std::shared_ptr<const OlapAggregates>> m_aggregates;
};
