#pragma once

#include "ktlib/objects/KTObject.h"

// Receives the progress of long operations. Every holder registers with usingStatusSink; derived sinks release these
// uses and destroy themselves with the last one. Reading loops call a sink for every record, so it must not allocate
// while nothing changes.
class KTStatusSink : public KTObject {
public:
    virtual void showIdleMessage() { }
    virtual void showPercentage(std::uint32_t current, std::uint32_t total, std::uint32_t scale, KTCode message);
    virtual void clearStatusSink() { }
    virtual void usingStatusSink() { ++m_useCount; }

protected:
    std::uint32_t m_useCount = 0;
};
