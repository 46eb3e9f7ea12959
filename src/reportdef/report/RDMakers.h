#pragma once

#include "ktlib/automation/KTObjectWithProxy.h"
#include "reportdef/Forward.h"

// A proxy is the automation object of an element of the definition. The automation libraries register a function per
// class, once, at start-up: first that of a base class, then those of the classes that have a proxy of their own.
using RDProxyMaker = Ref<KTProxy> (*)(KTObjectWithProxy&);
void registerProxyMaker(KTClassTest, RDProxyMaker);
Ref<KTProxy> makeProxy(KTObjectWithProxy&); // null for a class without a function
