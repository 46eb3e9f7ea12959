#include "reportdef/report/RDMakers.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

#include <shared_mutex>

// A table of functions by class. Hosts may work with several reports on several threads while a library registers its
// own.
template <typename Maker>
class Makers {
public:
    void add(const KTRuntimeClass& runtimeClass, Maker maker)
    {
        std::unique_lock lock(m_mutex);
        m_makers.insert_or_assign(&runtimeClass, maker);
    }

    Maker find(const KTRuntimeClass& runtimeClass)
    {
        std::shared_lock lock(m_mutex);
        for (const KTRuntimeClass* candidate = &runtimeClass; candidate; candidate = candidate->base) {
            if (auto found = m_makers.find(candidate); found != m_makers.end())
                return found->second;
        }
        return nullptr;
    }

private:
    std::shared_mutex m_mutex; // guards m_makers
    std::unordered_map<const KTRuntimeClass*, Maker> m_makers;
};

static Makers<RDProxyMaker>& proxyMakers()
{
    static Makers<RDProxyMaker> makers;
    return makers;
}

static Makers<RDFormattedStateMaker>& formattedStateMakers()
{
    static Makers<RDFormattedStateMaker> makers;
    return makers;
}

void registerProxyMaker(const KTRuntimeClass& runtimeClass, RDProxyMaker maker)
{
    proxyMakers().add(runtimeClass, maker);
}

Ref<KTProxy> makeProxy(KTObjectWithProxy& object)
{
    RDProxyMaker maker = proxyMakers().find(object.GetRuntimeClass());
    return maker ? maker(object) : nullptr;
}

void registerFormattedStateMaker(const KTRuntimeClass& runtimeClass, RDFormattedStateMaker maker)
{
    formattedStateMakers().add(runtimeClass, maker);
}

KTResult<RDFormattedState> makeFormattedState(
    RDReportObject& object, const KTRuntimeClass& runtimeClass, DSDataContext* context)
{
    RDFormattedStateMaker maker = formattedStateMakers().find(runtimeClass);
    return maker ? maker(object, context) : KTRStoreError(codes::notSupported);
}
