#pragma once

#include "lumo/RDReportDocumentProxy.h"

// These create Report objects complete with the interfaces through which containers embed and persist them.

Ref<RDReportDocumentProxy> createReportObject(CMApplication*); // its document has no definition yet
std::unique_ptr<RDReportDocumentProxy> createSubreportObject(RDReportDocumentProxy& main, RDReportDocument&);
