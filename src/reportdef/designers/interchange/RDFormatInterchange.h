#pragma once

#include "reportdef/designers/interchange/RDInterchange.h"
#include "reportdef/designers/interchange/RDModelObject.h"

// These export or import one format, for callers that exchange a whole object or text.
void exportFontColour(const RDFontColour&, const RDModelObject&);
void importFontColour(RDFontColour&, const RDModelObject&, FontManager&, std::uint32_t keptAttributes = 0,
    RDImportColour = RDImportColour::yes);
void exportObjectFormat(const RDReportObjectFormat&, const RDModelObject&);
void importObjectFormat(RDReportObjectFormat&, const RDModelObject&, RDFieldManager&);

// Reads the property "Alignment". After a failure it returns the given value.
VXAlignment importAlignment(const RDModelObject&, VXAlignment unchanged);

// A function that lists pairs of a property and a member serves both directions when it is given one of these.
inline auto writerOf(const RDModelObject& model)
{
    return [&model](std::u16string_view name, const auto& value) { model.put(name, value); };
}
inline auto readerOf(const RDModelObject& model)
{
    return [&model](std::u16string_view name, auto& value) { model.get(name, value); };
}
