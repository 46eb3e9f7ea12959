#include "reportdef/grid/RDGridStyle.h"

void RDGridStyle::copyFromTemplate(const RDGridStyle& source)
{
    RDGridStyle copy = source;
    copy.hasLineStyles = source.showGrid;
    copy.styleWord = styleWord;
    copy.disableOlapHeaderExtras = disableOlapHeaderExtras;
    copy.totalLineFlags = totalLineFlags;
    *this = copy;
}

void RDGridStyle::transpose()
{
    suppressEmpty.transpose();
    totalsFirst.transpose();
    lineStyles.transpose();
}
