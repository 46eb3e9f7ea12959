#pragma once

#include "ktlib/automation/KTObjectWithProxy.h"
#include "reportdef/Forward.h"

#include <memory>

// Upper libraries create objects for the elements of the definition. Each registers a function per class, once, at
// start-up. A class without a function uses that of its nearest base class.

// A proxy is the automation object of an element. An element whose class has no function has no proxy.
using RDProxyMaker = Ref<KTProxy> (*)(KTObjectWithProxy&);
void registerProxyMaker(const KTRuntimeClass&, RDProxyMaker);
Ref<KTProxy> makeProxy(KTObjectWithProxy&);

// The formatted state is an object's appearance on a page. Creating it fails with notSupported for a class without a
// function.
using RDFormattedState = std::shared_ptr<PFFormattedReportObjectState>;
using RDFormattedStateMaker = KTResult<RDFormattedState> (*)(RDReportObject&, DSDataContext*);
void registerFormattedStateMaker(const KTRuntimeClass&, RDFormattedStateMaker);
KTResult<RDFormattedState> makeFormattedState(RDReportObject&, const KTRuntimeClass&, DSDataContext*);
