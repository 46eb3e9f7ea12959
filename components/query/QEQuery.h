#pragma once

#include "query/QEParameter.h"
#include "query/QESelection.h"
#include "query/QETableLink.h"
#include "query/base/QEProperty.h"
#include "query/run/QECancellation.h"
#include "query/run/QERowset.h"

enum class QESortOrder : std::uint8_t { ascending, descending };

struct QESort {
    QERef<QEField> field;
    QESortOrder order = QESortOrder::ascending;
};

// How the groups of one level will be ordered and cut. It is a hint, which none of the built-in drivers uses.
struct QEGroupSort {
    QERef<QEField> field;
    QERef<QESummary> summary; // null if the groups are ordered by the field
    QESortOrder order = QESortOrder::ascending;
    std::int32_t groupCount = -1; // -1: all
    bool includesTies = false;
    bool keepsOthers = false;
};

// SQL of the host in the generated statement, without the keywords. With any of it the query must fit into one
// statement for one session, and its sorts count as not taken. Neither does its selection if another FROM could let
// other rows through.
struct QEEditedClauses {
    std::optional<KTString> from; // in place of the generated clause
    std::optional<KTString> where; // in addition to the selection
    std::optional<KTString> orderBy; // in place of the generated clause, maybe with a LIMIT; an empty text drops it

    bool isEmpty() const { return !from && !where && !orderBy; }
    bool operator==(const QEEditedClauses&) const = default;
};

struct QEQueryOptions {
    std::uint32_t maximumRows = 0; // 0: all
    bool isDistinct = false;
    KTCase textCase = KTCase::exact; // whether letter case counts when texts are compared
    // If set, sorts and conditions that a database can't do by the engine's rules are done here before the first row is
    // returned. Otherwise they are left to the caller; see getCapabilities() and QESelection::isTaken().
    bool isExact = false;
    QEEditedClauses edited;
    QERef<QECancellation> cancellation; // stops the runs of the query; may be null
    bool operator==(const QEQueryOptions&) const = default;
};

// A query on one or more databases.
class QEQuery final : public QEObject {
public:
    // --- Fields
    void addResultField(QERef<QEField> field) { changed(m_resultFields).push_back(std::move(field)); }
    const std::vector<QERef<QEField>>& getResultFields() const { return m_resultFields; }
    void addUsedField(QERef<QEField> field)
    {
        changed(m_usedFields).push_back(std::move(field));
    } // joined, but not returned
    const std::vector<QERef<QEField>>& getUsedFields() const { return m_usedFields; }

    // --- Sorting, grouping, links and selection
    void addSort(QERef<QEField> field, QESortOrder order) { changed(m_sorts).push_back({std::move(field), order}); }
    const std::vector<QESort>& getSorts() const { return m_sorts; }
    void addGroupField(QERef<QEField> field) { changed(m_groupFields).push_back(std::move(field)); }
    const std::vector<QERef<QEField>>& getGroupFields() const { return m_groupFields; }
    void addGroupSort(QEGroupSort sort) { changed(m_groupSorts).push_back(std::move(sort)); }
    // Offers a table. It is joined only if a field, a link path or an edited clause needs it.
    void addTable(QERef<QETable> table) { changed(m_offeredTables).push_back(std::move(table)); }
    const std::vector<QERef<QETable>>& getOfferedTables() const { return m_offeredTables; }
    void addLink(QERef<QETableLink> link) { changed(m_links).push_back(std::move(link)); }
    const std::vector<QERef<QETableLink>>& getLinks() const { return m_links; }
    void setSelection(QERef<QESelection> selection) { changed(m_selection) = std::move(selection); }
    QESelection* getSelection() const { return m_selection.get(); }
    QEParameterValues& getParameterValues() { return *changed(m_parameterValues); }
    const QEParameterValues& getParameterValues() const { return *m_parameterValues; }
    QEQueryOptions& getOptions() { return m_options; }
    const QEQueryOptions& getOptions() const { return m_options; }

    // Returns the tables of its fields and those on the link paths between them, in join order.
    std::vector<QERef<QETable>> getTables() const;
    bool hasLostSession() const; // to the database of one of these tables; see QEConnectionInfo
    // Returns which of its sorting, grouping and selection can be left to the databases of these tables, with the same
    // names as for a connection. Logs on where needed.
    QERef<QEPropertyBag> getCapabilities() const;

    // Returns the statements that it will run, for display, with the values written in.
    QEResult<std::vector<KTString>> getSQL() const;
    const QETable* findOnlyCommand() const; // whose own text is the whole statement; null if there is more to it
    // Has the databases compile the statements that read them, and returns what they refuse. Logs on where needed.
    QECode check() const;
    enum class Run { waiting, asynchronous };
    // Logs on where needed and runs the query. Each binding receives its value whenever the rowset moves to a row. Who
    // runs it asynchronously waits for it within a QEAsk.
    QEResult<QERef<QERowset>> execute(std::span<const QEBinding> = {}, Run = Run::waiting) const;

private:
    // Each change of the query goes through this.
    template <typename T>
    T& changed(T& member)
    {
        m_plan = nullptr;
        return member;
    }
    QEResult<QERunPlan> takePlan() const;

    std::vector<QERef<QEField>> m_resultFields;
    std::vector<QERef<QEField>> m_usedFields;
    std::vector<QESort> m_sorts;
    std::vector<QERef<QEField>> m_groupFields;
    std::vector<QEGroupSort> m_groupSorts;
    std::vector<QERef<QETable>> m_offeredTables;
    std::vector<QERef<QETableLink>> m_links;
    QERef<QESelection> m_selection;
    QERef<QEParameterValues> m_parameterValues = plat::makeObject<QEParameterValues>();
    QEQueryOptions m_options;
    // What getCapabilities() has planned with these options. The run that follows at once takes it.
    mutable std::shared_ptr<QERunPlan> m_plan;
    mutable QEQueryOptions m_plannedOptions;
};
