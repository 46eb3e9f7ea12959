// Plain data in which a host collects the parameter values of a stored procedure. It belongs to no report.
#include "automation/base/VCOMBases.h"
#include "automation/fields/Fields.h"
#include "interfaces/IParameterValueFront.h"
#include "interfaces/IParameterValueInfoFront.h"
#include "interfaces/IParameterValueInfosFront.h"
#include "interfaces/IParameterValuesFront.h"

namespace {

class CMPlainObject : public KTDualObject {
public:
    KTCode check(VCOMGuard) const { return success; }
};

class CMParameterValue : public CMPlainObject {
public:
    Variant getStartValue() const { return m_start; }
    void setStartValue(const Variant& value) { m_start = value.dereferenced(); }
    Variant getEndValue() const { return m_end; }
    void setEndValue(const Variant& value) { m_end = value.dereferenced(); }
    bool getRangeValue() const { return m_isRange; }
    void setRangeValue(bool isRange) { m_isRange = isRange; }
    VXRangeInfo getRangeInfo() const { return m_bounds; }
    void setRangeInfo(VXRangeInfo bounds) { m_bounds = bounds; }

private:
    Variant m_start;
    Variant m_end;
    bool m_isRange = false;
    VXRangeInfo m_bounds {};
};

class CMParameterValueInfo : public CMPlainObject {
public:
    Ref<IParameterValues> getParameterValues() const { return m_values; }
    KTCode setParameterValues(IParameterValues* values)
    {
        if (!values)
            return refusals::invalidArgument;
        m_values = values;
        return success;
    }
    KTString getParameterName() const { return m_name; }
    void setParameterName(std::u16string_view name) { m_name = name; }

private:
    Ref<IParameterValues> m_values;
    KTString m_name;
};

template <typename Item, template <typename> class Front>
class CMList : public CMPlainObject {
public:
    static Ref<CMList> create() { return makeAutomationObject<CMList, Front>(); }

    // An enumerator walks over a copy of the list.
    Ref<KTCollection> getNewEnum() const
    {
        const Ref<CMList> copy = create();
        copy->m_items = m_items;
        return VCOMCollection::enumerate(*copy);
    }
    std::size_t getCount() const { return m_items.size(); }
    KTResult<Ref<Item>> getItem(std::int32_t position) const
    {
        return m_items[TRY(indexOfPosition(position, m_items.size()))];
    }
    KTCode add(Item* item)
    {
        if (!item)
            return refusals::invalidArgument;
        m_items.emplace_back(item);
        return success;
    }
    KTCode remove(std::int32_t position)
    {
        m_items.erase(m_items.begin() + TRY(indexOfPosition(position, m_items.size())));
        return success;
    }

private:
    std::vector<Ref<Item>> m_items;
};

} // namespace

Ref<KTDualObject> createParameterValue() { return makeAutomationObject<CMParameterValue, IParameterValueFront>(); }

Ref<KTDualObject> createParameterValues() { return CMList<IParameterValue, IParameterValuesFront>::create(); }

Ref<KTDualObject> createParameterValueInfo()
{
    return makeAutomationObject<CMParameterValueInfo, IParameterValueInfoFront>();
}

Ref<KTDualObject> createParameterValueInfos()
{
    return CMList<IParameterValueInfo, IParameterValueInfosFront>::create();
}
