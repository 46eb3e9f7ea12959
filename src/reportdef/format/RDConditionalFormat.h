#pragma once

#include "ktlib/base/KTResult.h"
#include "reportdef/fieldmgr/RDEvaluation.h"
#include "reportdef/format/RDFormatOptionsBase.h"

#include <memory>

// A conditional format that stands by itself. `Instance` is its plain struct, with getProperties() for the table; when
// it has formulasApplied(plain), that is called on what formulas have changed.
//
//   format->toolTipText                   reads
//   format.change().toolTipText = text    writes
//
// Plain values are shared by all who hold them, the formats of a page among them, and copied when one of them changes.
template <typename Instance>
class RDConditionalFormat : public RDFormatOptionsBase {
public:
    using Values = std::shared_ptr<const Instance>;

    const Instance& get() const { return *m_values; }
    const Instance* operator->() const { return m_values.get(); }
    const Values& getValues() const { return m_values; }
    Instance& change()
    {
        if (m_values.use_count() > 1)
            m_values = std::make_shared<Instance>(*m_values);
        return const_cast<Instance&>(*m_values); // made here, and nobody else's
    }

    // The values for one record. Without a formula that has something new to say they are the format's own.
    virtual KTResult<Values> evaluateConditionFormulas(const RDEvaluation& evaluation) const
    {
        Values values = m_values;
        TRY(evaluate(m_formulas, evaluation, values));
        return finish(std::move(values));
    }

    const void* getPlainValues() const override { return m_values.get(); }
    void* changePlainValues() override { return &change(); }

protected:
    RDConditionalFormat(RDFormatFamily family, const RDFormatRecord& record)
        : RDFormatOptionsBase(family, Instance::getProperties(), record)
        , m_values(std::make_shared<Instance>())
    {
    }
    RDConditionalFormat(const RDConditionalFormat& other, const RDFormatRecord& record)
        : RDFormatOptionsBase(other.getFamily(), Instance::getProperties(), record)
        , m_values(other.m_values)
    {
        copyFormulas(other);
    }
    void assign(const RDConditionalFormat& other)
    {
        m_values = other.m_values;
        copyFormulas(other);
    }

    // One list after the other; each begins with what the one before has given.
    KTCode evaluate(const RDConditionFormulas& formulas, const RDEvaluation& evaluation, Values& values) const
    {
        if (formulas.isEmpty() || !evaluation.record)
            return success;
        RDFormatChanges changes;
        TRY(formulas.evaluate(evaluation, values.get(), changes));
        if (changes.isEmpty())
            return success;
        auto changed = std::make_shared<Instance>(*values);
        changes.applyTo(changed.get());
        values = std::move(changed);
        return success;
    }
    Values finish(Values values) const
    {
        if constexpr (requires(Instance & changed) { changed.formulasApplied(changed); }) {
            if (values != m_values)
                const_cast<Instance&>(*values).formulasApplied(*m_values); // made by evaluate
        }
        return values;
    }

private:
    Values m_values;
};
