#include "query/QEQuery.h"

#include "query/QEConnectionInfo.h"
#include "query/run/QEQueryPlan.h"
#include "query/run/QERunRowset.h"

std::vector<QERef<QETable>> QEQuery::getTables() const
{
    std::vector<QERef<QETable>> tables;
    for (const QEJoinGroup& group : QEPlanJoins(*this)) {
        for (const QEJoinStep& step : group)
            tables.push_back(step.table);
    }
    return tables;
}

bool QEQuery::hasLostSession() const
{
    // All are asked, so that the next attempt finds none that is lost.
    const std::vector<QERef<QETable>> tables = getTables();
    return std::ranges::count_if(tables, [](const auto& each) { return each->getConnection().hasLostSession(); }) > 0;
}

QERef<QEPropertyBag> QEQuery::getCapabilities() const
{
    // A database that doesn't sort, group or select texts as the engine does may do so for this query's fields. Where
    // that can't be found out, the answer is "no", which costs time, never rows.
    auto capabilities = plat::makeObject<QEPropertyBag>();
    m_plan = nullptr;
    QEResult<QERunPlan> plan = QEPlanRun(*this);
    if (!m_sorts.empty())
        capabilities->set(u"Can Push Down Sorting", plan.succeeded() && plan->isSorted);
    if (!m_groupFields.empty())
        capabilities->set(u"Can Push Down Grouping", plan.succeeded() && !plan->scratch);
    if (m_selection)
        capabilities->set(u"Can Push Down Selection", plan.succeeded() && plan->isSelected);
    if (plan.succeeded()) {
        m_plannedOptions = m_options;
        m_plan = std::make_shared<QERunPlan>(plan.take());
    }
    return capabilities;
}

QEResult<QERunPlan> QEQuery::takePlan() const
{
    const std::shared_ptr<QERunPlan> known = std::exchange(m_plan, nullptr);
    return known && m_plannedOptions == m_options ? std::move(*known) : QEPlanRun(*this);
}

QEResult<std::vector<KTString>> QEQuery::getSQL() const
{
    QERunPlan plan = TRY(QEPlanRun(*this, QESQLWriter::Values::shown));
    std::vector<KTString> statements;
    for (QERunStep& step : plan.steps) {
        if (step.session)
            statements.push_back(std::move(step.text.sql));
    }
    return statements;
}

const QETable* QEQuery::findOnlyCommand() const
{
    QEResult<QERunPlan> plan = QEPlanRun(*this, QESQLWriter::Values::shown);
    if (plan.failed() || plan->steps.size() != 1 || plan->steps.front().commandColumns.empty())
        return nullptr;
    return &QEFieldAs<QETableField>(plan->steps.front().fields.front().get())->getTable();
}

QECode QEQuery::check() const
{
    return QEAsk(*this, m_options.cancellation.get(),
        [this]() -> QECode { return QERun(TRY(QEPlanRun(*this)), m_options.cancellation).check().code(); });
}

QEResult<QERef<QERowset>> QEQuery::execute(std::span<const QEBinding> bindings, Run run) const
{
    auto start = [&]() -> QEResult<QERef<QERowset>> {
        auto rowset = plat::makeObject<QERunRowset>(TRY(takePlan()), *this, bindings);
        if (run == Run::asynchronous)
            rowset->startInBackground();
        else
            TRY(rowset->start());
        return QERef<QERowset>(rowset);
    };
    return run == Run::asynchronous ? start() : QEAsk(*this, m_options.cancellation.get(), start);
}
