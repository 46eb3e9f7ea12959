#pragma once

#include "reportdef/grid/RDGridAxis.h"
#include "reportdef/reportobj/RDReportObject.h"

// These size an object inside a grid directly, whereas its setSize asks the grid to make room.

inline void setLengthAlong(RDGridAxis axis, RDReportObject& object, RDGridLength length)
{
    const Twips twips = toTwips(std::max<RDGridLength>(length, 0));
    axis == RDGridAxis::rows ? object.setHeight(twips) : object.setWidth(twips);
}

inline void setLengthAcross(RDGridAxis axis, RDReportObject& object, RDGridLength length)
{
    setLengthAlong(otherAxis(axis), object, length);
}

inline void setOwnSize(RDReportObject& object, TwipSize size)
{
    object.setWidth(size.width);
    object.setHeight(size.height);
}
