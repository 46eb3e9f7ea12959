#pragma once

#include "ktlib/base/KTResult.h"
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
