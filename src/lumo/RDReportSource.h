#pragma once

#include "platform/com/Guid.h"

class RDReportDocumentProxy;

// The part of a Report object that implements ViewerInterfaces.h. It shares that object's identity and reference count.
class RDReportSource {
public:
    static std::unique_ptr<RDReportSource> create(RDReportDocumentProxy&);
    virtual ~RDReportSource() = default;

    virtual void* findInterface(const plat::Guid&) = 0; // null for other interfaces
};
