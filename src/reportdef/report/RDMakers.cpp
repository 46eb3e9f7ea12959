#include "reportdef/report/RDMakers.h"

#include <shared_mutex>

namespace {

// Hosts may work with several reports on several threads while a library registers its functions.
struct ProxyMakers {
    std::shared_mutex mutex; // guards the table
    std::unordered_map<const KTRuntimeClass*, RDProxyMaker> byClass;
};

} // namespace

static ProxyMakers& getProxyMakers()
{
    static ProxyMakers makers;
    return makers;
}

void registerProxyMaker(const KTRuntimeClass& runtimeClass, RDProxyMaker maker)
{
    ProxyMakers& makers = getProxyMakers();
    std::unique_lock lock(makers.mutex);
    makers.byClass.insert_or_assign(&runtimeClass, maker);
}

static RDProxyMaker findProxyMaker(const KTRuntimeClass& runtimeClass)
{
    ProxyMakers& makers = getProxyMakers();
    std::shared_lock lock(makers.mutex);
    for (const KTRuntimeClass* candidate = &runtimeClass; candidate; candidate = candidate->base) {
        if (auto found = makers.byClass.find(candidate); found != makers.byClass.end())
            return found->second;
    }
    return nullptr;
}

Ref<KTProxy> makeProxy(KTObjectWithProxy& object)
{
    RDProxyMaker maker = findProxyMaker(object.GetRuntimeClass());
    return maker ? maker(object) : nullptr;
}
