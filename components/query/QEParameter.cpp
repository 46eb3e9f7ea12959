#include "query/QEParameter.h"

#include "query/QETable.h"

std::uint32_t QEParameter::addRef() { return m_table.addRef(); }
std::uint32_t QEParameter::release() { return m_table.release(); }

void QEParameterValues::set(QERef<QEParameter> parameter, plat::Variant value)
{
    auto place = std::ranges::find(m_values, parameter, &std::pair<QERef<QEParameter>, plat::Variant>::first);
    if (place == m_values.end())
        m_values.emplace_back(std::move(parameter), std::move(value));
    else
        place->second = std::move(value);
}

const plat::Variant* QEParameterValues::find(const QEParameter& parameter) const
{
    auto isMeant = [&parameter](const auto& entry) {
        const QEParameter& other = *entry.first;
        return &other == &parameter
            || (other.getName().equalsNoCase(parameter.getName())
                && other.getTable().getName().equalsNoCase(parameter.getTable().getName()));
    };
    auto place = std::ranges::find_if(m_values, isMeant);
    return place == m_values.end() ? nullptr : &place->second;
}
