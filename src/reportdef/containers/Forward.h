#pragma once

#include "reportdef/Forward.h"

class DSReportDefinitionInterface;
class RDBurstingField;
class RDDatabase;
class RDDataSources;
class RDDetailArea;
class RDDocumentProxy;
class RDGroupAreaPair;
class RDPageAreaPair;
class RDPageInfos;
class RDReportAlert;
class RDReportAreaPair;
class RDReportDefinition;
class RDReportDocument;
