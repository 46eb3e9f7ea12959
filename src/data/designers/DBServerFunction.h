#pragma once

#include "data/DBValues.h"

// Describes a function that a database server computes.
class DBServerFunction {
public:
    static constexpr std::uint32_t needsEscape = 2; // a flag: calls are written in ODBC's portable form

    DBServerFunction(std::uint32_t flags, QEType resultType)
        : m_flags(flags)
        , m_resultType(resultType)
    {
    }

    std::uint32_t getFlags() const { return m_flags; }
    RDValueType getValueType() const { return engineTypeToValueType(m_resultType); }
    // A call is written between these two.
    std::u16string_view getEscapePrefix() const { return m_flags & needsEscape ? u"{fn " : u""; }
    std::u16string_view getEscapeSuffix() const { return m_flags & needsEscape ? u"}" : u""; }

private:
    std::uint32_t m_flags;
    QEType m_resultType;
};
