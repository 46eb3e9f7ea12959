#pragma once

#include "interfaces/Enumerations.h"
#include "platform/com/Dispatch.h"
#include "reportdef/Forward.h"
#include "values/RDValueType.h"

// Copies texts and formats into and out of an outside object model of report definitions: a component that is no part
// of the engine. RDModelObject.h lists its classes. Only designers use this folder.
//
// Each function returns the result of the first call that failed. What was copied before that stays.

// A null model gives E_INVALIDARG. One that is no text object is skipped by the export, and refused by the import.
plat::HResult exportToObjectModel(const RDTextObject&, plat::IDispatch* model);
plat::HResult importFromObjectModel(RDTextObject&, plat::IDispatch* model); // the object must be in a report

// `keptAttributes` are the bits of KTFontDesc's mask that stay as they are.
enum class RDImportColour { yes, no };
plat::HResult exportToFontColorObject(const RDFontColour&, plat::IDispatch* model);
plat::HResult importFromFontColorObject(RDFontColour&, plat::IDispatch* model, FontManager&,
    std::uint32_t keptAttributes = 0, RDImportColour = RDImportColour::yes);

// These include the condition formulas. A null model gives E_POINTER.
plat::HResult exportToObjectFormatObject(const RDReportObjectFormat&, plat::IDispatch* model);
plat::HResult importFromObjectFormatObject(RDReportObjectFormat&, plat::IDispatch* model, RDFieldManager&);

// Saving writes the common part and the part for values of the type. Loading replaces the parts that the model has.
plat::HResult saveToObjectModel(const RDFieldFormat&, RDValueType, plat::IDispatch* model);
plat::HResult loadFromObjectModel(RDFieldFormat&, plat::IDispatch* model);

std::int32_t horizontalAlignmentToObjectModel(std::int32_t alignment);
VXAlignment horizontalAlignmentFromObjectModel(std::int32_t alignment);
