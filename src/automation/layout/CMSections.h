#pragma once

#include "automation/base/VCOMFront.h"
#include "reportdef/containers/Forward.h"

Ref<KTDualObject> createSections(RDArea&);

// Finds a section of the report by its object, its position, its name or its code.
KTResult<RDSection*> sectionFromVariant(RDReportDefinition&, const Variant&);
