#pragma once

#include "ktlib/automation/KTObjectWithProxy.h"
#include "reportdef/Forward.h"

// A proxy is the automation object of an element of the definition. The automation libraries register a function per
// class, once, at start-up. A class without a function uses that of its nearest base class, or else has no proxy.
using RDProxyMaker = Ref<KTProxy> (*)(KTObjectWithProxy&);
void registerProxyMaker(const KTRuntimeClass&, RDProxyMaker);
Ref<KTProxy> makeProxy(KTObjectWithProxy&);
