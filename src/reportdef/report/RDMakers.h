#pragma once

#include "ktlib/automation/KTObjectWithProxy.h"
#include "reportdef/Forward.h"

#include <memory>

// What upper rooms make for objects of the definition. Each registers a function for a class, once, at its start. The
// one for the nearest base class serves those without one of their own.

// Proxies. Without a function for its class an object has no automation.
using RDProxyMaker = Ref<KTProxy> (*)(KTObjectWithProxy&);
void registerProxyMaker(const KTRuntimeClass&, RDProxyMaker);
Ref<KTProxy> makeProxy(KTObjectWithProxy&);

// The formatted state of an object on a page. notSupported without a function for its class.
using RDFormattedState = std::shared_ptr<PFFormattedReportObjectState>;
using RDFormattedStateMaker = KTResult<RDFormattedState> (*)(RDReportObject&, DSDataContext*);
void registerFormattedStateMaker(const KTRuntimeClass&, RDFormattedStateMaker);
KTResult<RDFormattedState> makeFormattedState(RDReportObject&, const KTRuntimeClass&, DSDataContext*);
