#pragma once

#include "ktlib/base/Geometry.h"
#include "reportdef/report/RDNamedObjectWithProxy.h"

#include <memory>
#include <span>

// One band of the page. It owns the objects placed in it.
class RDSection : public RDNamedObjectWithProxy {
public:
    static const KTRuntimeClass runtimeClass;

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }

    virtual RDAreaPair& getAreaPair() const = 0;
    virtual bool isHeader() const = 0; // also true for the details
    // Returns true while the host handles the section's format event. Setters then write temporary overrides and leave
    // the design unchanged.
    virtual bool isFormatting() const = 0;

    virtual Twips getHeight() const = 0;
    // Notifies the listeners. Unless forced, the section stays high enough for its objects.
    virtual KTCode setHeight(Twips, bool force) = 0;
    virtual Twips getWidth() const = 0; // of the page without its margins, or of one column

    virtual const RDSectionOptions& getSectionOptions() const = 0; // those in force
    virtual const RDSectionOptions& getAreaOptions() const = 0; // of the area that it belongs to

    virtual std::span<const std::unique_ptr<RDReportObject>> getObjects() const = 0; // in drawing order
    virtual RDVerticalRulerDefinition* getRuler() const = 0; // null until the section gets guidelines

    // Lines and boxes that begin elsewhere or here, and end here.
    virtual std::span<RDDrawingObject* const> getEndingObjects() const = 0;
    virtual void addEndingObject(RDDrawingObject&) = 0;
    virtual void removeEndingObject(RDDrawingObject&) = 0;
};
