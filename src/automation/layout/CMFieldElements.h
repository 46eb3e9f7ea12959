/*
 * Declares the factory for the automation object over a text object's field elements.
 */
#pragma once

#include "automation/base/VCOMFront.h"
#include "reportdef/Forward.h"

Ref<KTDualObject> createFieldElements(RDTextObject&);
