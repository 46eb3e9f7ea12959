#pragma once

#include "print/Forward.h"

class RDReportObject;

// Says at which records an object is printed, for walking the records without making pages.
class DSPlacement {
public:
    explicit DSPlacement(const RDReportObject&);

    bool isDueAt(const DSDataContext&) const;
    bool isPrintedOnce() const { return m_level == 0 && !m_isInDetails; }

private:
    std::uint16_t m_level; // the number of groups plus 1 for the details
    bool m_isInFooter;
    bool m_isInDetails;
};
