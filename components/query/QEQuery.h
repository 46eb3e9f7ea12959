#pragma once

#include "query/QEParameter.h"
#include "query/QERowset.h"
#include "query/QESelection.h"
#include "query/QETableLink.h"
#include "query/base/QEProperty.h"

enum class QESortOrder : std::uint8_t { ascending, descending };

struct QESort {
    QERef<QEField> field;
    QESortOrder order = QESortOrder::ascending;
};

struct QEQueryOptions {
    std::uint32_t maximumRows = 0; // 0: all
    bool isDistinct = false;
    KTCase textCase = KTCase::exact; // whether letter case counts when texts are compared
    // Sorts and selection that a database can't do as the engine does are done here, before the first row comes.
    // Otherwise they are left to the caller: getCapabilities() and QESelection::isTaken() tell.
    bool isExact = false;
};

// What a caller wants to know of one or several databases, and the SQL that asks for it.
class QEQuery final : public QEObject {
public:
    // --- What it gives
    void addResultField(QERef<QEField> field) { m_resultFields.push_back(std::move(field)); }
    const std::vector<QERef<QEField>>& getResultFields() const { return m_resultFields; }
    void addUsedField(QERef<QEField> field) { m_usedFields.push_back(std::move(field)); } // reached, but not given
    const std::vector<QERef<QEField>>& getUsedFields() const { return m_usedFields; }

    // --- How
    void addSort(QERef<QEField> field, QESortOrder order) { m_sorts.push_back({std::move(field), order}); }
    const std::vector<QESort>& getSorts() const { return m_sorts; }
    void addGroupField(QERef<QEField> field) { m_groupFields.push_back(std::move(field)); }
    const std::vector<QERef<QEField>>& getGroupFields() const { return m_groupFields; }
    void addLink(QERef<QETableLink> link) { m_links.push_back(std::move(link)); }
    const std::vector<QERef<QETableLink>>& getLinks() const { return m_links; }
    void setSelection(QERef<QESelection> selection) { m_selection = std::move(selection); }
    QESelection* getSelection() const { return m_selection.get(); }
    QEParameterValues& getParameterValues() const { return *m_parameterValues; }
    QEQueryOptions& getOptions() { return m_options; }
    const QEQueryOptions& getOptions() const { return m_options; }

    // The tables that its fields and the links between them reach, in the order in which they are joined.
    std::vector<QERef<QETable>> getTables() const;
    // What can be left to the databases of these tables, as for one connection.
    QERef<QEPropertyBag> getCapabilities() const;

    // The statements that it will run, for people to read: with their values.
    QEResult<std::vector<KTString>> getSQL() const;
    enum class Run { waiting, asynchronous };
    // Logs on where nobody did. Each value that is bound goes to its place whenever the rowset comes to a row.
    QEResult<QERef<QERowset>> execute(std::span<const QEBinding> = {}, Run = Run::waiting) const;

private:
    std::vector<QERef<QEField>> m_resultFields;
    std::vector<QERef<QEField>> m_usedFields;
    std::vector<QESort> m_sorts;
    std::vector<QERef<QEField>> m_groupFields;
    std::vector<QERef<QETableLink>> m_links;
    QERef<QESelection> m_selection;
    QERef<QEParameterValues> m_parameterValues = plat::makeObject<QEParameterValues>();
    QEQueryOptions m_options;
};
