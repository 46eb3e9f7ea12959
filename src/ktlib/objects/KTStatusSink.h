#pragma once

#include "ktlib/objects/KTObject.h"

// Where long operations tell how far they are. Every holder announces itself with usingStatusSink; sinks that
// give up their uses again are derived and destroy themselves with the last one.
// Reading loops call these for every record, so a sink allocates nothing while nothing changes.
class KTStatusSink : public KTObject {
public:
    static const KTRuntimeClass runtimeClass;

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }

    virtual void showIdleMessage() { }
    virtual void showPercentage(std::uint32_t current, std::uint32_t total, std::uint32_t scale, KTCode message);
    virtual void clearStatusSink() { }
    virtual void usingStatusSink() { ++m_useCount; }

protected:
    std::uint32_t m_useCount = 0;
};
