#include "reportdef/report/RDMakers.h"

#include <ranges>
#include <shared_mutex>

namespace {

// Hosts may work with several reports on several threads while a library registers its functions.
struct ProxyMakers {
    std::shared_mutex mutex; // guards the list
    std::vector<std::pair<KTClassTest, RDProxyMaker>> list;
};

} // namespace

static ProxyMakers& getProxyMakers()
{
    static ProxyMakers makers;
    return makers;
}

void registerProxyMaker(KTClassTest isOfClass, RDProxyMaker maker)
{
    ProxyMakers& makers = getProxyMakers();
    const std::unique_lock lock(makers.mutex);
    makers.list.emplace_back(isOfClass, maker);
}

static RDProxyMaker findProxyMaker(const KTObjectWithProxy& object)
{
    ProxyMakers& makers = getProxyMakers();
    const std::shared_lock lock(makers.mutex);
    for (const auto& [isOfClass, maker] : makers.list | std::views::reverse) {
        if (isOfClass(object))
            return maker;
    }
    return nullptr;
}

Ref<KTProxy> makeProxy(KTObjectWithProxy& object)
{
    const RDProxyMaker maker = findProxyMaker(object);
    return maker ? maker(object) : nullptr;
}
