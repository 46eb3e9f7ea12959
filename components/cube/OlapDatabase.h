#pragma once

#include "cube/OlapAggregates.h"
#include "cube/OlapConnectionText.h"
#include "cube/OlapHierarchy.h"
#include "query/QEConnectionInfo.h"

// The table of a cube, and all SQL that is run on it. Keys are only read, never sent, and names are always quoted.
class OlapDatabase {
public:
    static KTResult<std::unique_ptr<OlapDatabase>> open(
        const OlapConnectionText&, const KTString& folder, const OlapDescription&, QERef<QECancellation>);

    KTCode check(const OlapDescription&);
    KTResult<std::vector<OlapMember>> readMembers(const OlapDimensionInfo&);
    // `levels` has a level for each of the hierarchies. Rows of members that they don't have are left out.
    KTResult<OlapAggregates> readAggregates(std::u16string_view levels,
        std::span<const std::shared_ptr<const OlapHierarchy>>, std::span<const OlapMeasure>);

private:
    using RowReader = std::function<void(const QEBlock&, std::size_t row)>;
    struct MeasuredColumn {
        OlapMeasure::Function function;
        const QETableField* field; // null: the rows are counted
    };

    KTResult<const QETableField*> findColumn(const KTString& name) const;
    KTCode logOn(); // the server may have ended the session
    QEResult<QEStatementText> writeSelect(
        std::span<const QETableField* const> grouped, std::span<const MeasuredColumn>) const;
    QECode runSelect(std::span<const QETableField* const> grouped, std::span<const MeasuredColumn>, const RowReader&);

    // A report can have any number of cubes, and servers often allow only a hundred connections, for all who use them.
    // So those of many cubes are closed between questions.
    struct Count {
        Count() { ++ofAll; }
        Count(const Count&) = delete;
        ~Count() { --ofAll; }
        static inline std::atomic<int> ofAll = 0;
    } m_count;
    void closeIfMany();

    QERef<QEConnectionInfo> m_connection;
    QERef<QETable> m_table;
    QERef<QECancellation> m_cancellation; // may be null
};
