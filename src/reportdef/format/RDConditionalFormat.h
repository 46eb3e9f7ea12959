#pragma once

#include "ktlib/base/KTResult.h"
#include "reportdef/format/RDFormatOptionsBase.h"

// A conditional format that is not part of a larger one. `Instance` is its plain struct, with getProperties() for the
// table; when it has formulasApplied(plain), that function is called after formulas have changed the values.
//
//   format->toolTipText                   reads
//   format.change().toolTipText = text    writes
//
// Plain values are shared between copies and formatted pages, and are copied on write.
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
        return const_cast<Instance&>(*m_values); // created non-const, and no longer shared
    }

    // Returns the values for one record: the format's own when no formula changes anything.
    virtual KTResult<Values> evaluateConditionFormulas(const RDEvaluation& evaluation) const
    {
        return evaluate({&m_formulas}, evaluation);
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

    KTResult<Values> evaluate(
        std::initializer_list<const RDConditionFormulas*> lists, const RDEvaluation& evaluation) const
    {
        std::shared_ptr<Instance> changed;
        TRY(evaluateFormulas(lists, evaluation, *m_values, changed));
        if (!changed)
            return m_values;
        if constexpr (requires { changed->formulasApplied(*m_values); })
            changed->formulasApplied(*m_values);
        return Values(std::move(changed));
    }

private:
    Values m_values;
};
