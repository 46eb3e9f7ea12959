#pragma once

#include "interfaces/Changes.h"

// A host that wants to follow the changes of a report connects a sink to this connection point of the Report object.
struct IReportChangeSink : plat::IUnknown {
    static constexpr plat::Guid iid {"{AF376801-6120-4E28-96DD-63FD2DC27B7A}"};

    // `data` is null, or implements the interface below that belongs to the code. A result other than S_OK keeps the
    // sinks that connected later from being called.
    //
    // The change isn't finished yet. A sink may read the report and set plain properties, but a member that adds,
    // deletes, restructures, saves or runs something gives E_ACCESSDENIED.
    //
    // The data may be kept. After the call its values can still be read, but asking for an object gives E_POINTER.
    // getUndoing always gives false.
    virtual plat::HResult onChange(std::int32_t code, plat::IUnknown* data) = 0;

protected:
    ~IReportChangeSink() = default;
};
