/*
 * Describes for a message where an object is; an object other than a subreport must lie in a
 * section, since getSection() is dereferenced.
 */
#include "reportdef/reportobj/RDObjectPlace.h"

#include "messages/pages.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

KTString describePlace(RDReportObject& object)
{
    if (const auto* subreport = castTo<RDSubreportObject>(&object))
        return KTString::fromMessage(codes::subreportPlace, {subreport->getSubreportName()});
    return KTString::fromMessage(codes::objectPlace, {object.getName(), object.getSection()->getShortName()});
}
