/*
 * Swaps options of the rows with those of the columns.
 */
#include "reportdef/grid/RDGridStyle.h"

void RDGridStyle::transpose()
{
    suppressEmpty.transpose();
    totalsFirst.transpose();
    lineStyles.transpose();
}
