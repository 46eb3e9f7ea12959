#pragma once

#include "reportdef/olap/RDOLAPCubeManager.h"

class RDReportDocument;

// The cubes of a report and its subreports whose files need other names when the report is in another folder.
class RDCubeFiles {
public:
    RDCubeFiles(RDReportDocument&, const KTString& newPath); // empty if it isn't known
    void exchangeNames(); // the first call sets the new names, the second restores the former ones

private:
    std::vector<std::pair<RDOLAPCubeManager::Cube, KTString>> m_texts;
};
