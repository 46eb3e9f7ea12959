#pragma once

#include "ktlib/base/KTResult.h"
#include "query/stored/QEQueryDefinition.h"

class TLVDescriptor;

// These read a query file of the older query designer and convert it. No database is asked.
KTResult<QEQueryDefinition> convertOlderQuery(TLVDescriptor&, QERoot&);
KTResult<QEQueryDefinition> makeQueryDefinitionFromFile(const KTString& path, QERoot&); // a ".qry" or ".tmp" file
