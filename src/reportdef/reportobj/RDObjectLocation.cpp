/*
 * Converts between report objects and their paths, which consist of a section index, an object
 * index and, for objects inside another one, an inner part. getObjectAtLocation() follows a path
 * and getObjectLocation() builds one. The XML part looks up the objects whose field supplies the
 * value of an attribute.
 */
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/report/RDObjectPath.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/sections/RDSection.h"

std::vector<RDReportObject*> getObjectsOf(std::span<RDSection* const> sections)
{
    std::vector<RDReportObject*> result;
    for (const RDSection* section : sections) {
        for (const std::unique_ptr<RDReportObject>& object : section->getObjects())
            result.push_back(object.get());
    }
    return result;
}

// A section or object index out of range gives null, so a path may be outdated.
RDReportObject* getObjectAtLocation(RDReportDefinition& report, const RDObjectPath& path)
{
    const std::span<RDSection* const> sections = report.getSections();
    return path.section < sections.size() ? getObjectAtLocation(*sections[path.section], path) : nullptr;
}

RDReportObject* getObjectAtLocation(RDSection& section, const RDObjectPath& path)
{
    auto objects = section.getObjects();
    if (path.object >= objects.size())
        return nullptr;
    RDReportObject* object = objects[path.object].get();
    return path.isInner() ? object->getContainedObjectAt(path) : object;
}

RDObjectPath getObjectLocation(RDReportDefinition& report, const RDReportObject& object)
{
    // Returned with its defaults when the object's section isn't in the report.
    RDObjectPath path;
    const std::span<RDSection* const> sections = report.getSections();
    auto section = std::ranges::find(sections, object.getSection());
    if (section == sections.end())
        return path;
    path.section = static_cast<std::uint16_t>(section - sections.begin());
    auto objects = (*section)->getObjects();
    auto found = std::ranges::find_if(objects, [&](const std::unique_ptr<RDReportObject>& candidate) {
        // For an object inside the candidate, getPathOfContainedObject() fills in the inner part
        // of the path; the candidate's own index is added below.
        return candidate.get() == &object || candidate->getPathOfContainedObject(object, path);
    });
    if (found != objects.end())
        path.object = static_cast<std::uint16_t>(found - objects.begin());
    return path;
}

// --- XML attributes that take the value of a field

static RDReportObject* findObjectOfField(RDReportDefinition& report, const KTString& fieldName)
{
    // With several objects for one field, the first in the order of sections wins.
    for (RDReportObject* object : getObjectsOf(report.getSections())) {
        const RDFieldDefinition* field = isA<RDFieldObject>(*object) ? object->getFieldDefinition() : nullptr;
        if (field && field->getName() == fieldName)
            return object;
    }
    return nullptr;
}

void RDXmlTag::resolveAttributes(RDReportDefinition& report)
{
    for (RDXmlAttribute& attribute : attributes) {
        if (attribute.valueKind != RDXmlAttribute::ValueKind::fieldObject)
            continue;
        attribute.boundObject = findObjectOfField(report, attribute.text);
        // The attribute becomes plain text, so the field's name in attribute.text is then its
        // value.
        if (!attribute.boundObject)
            attribute.valueKind = RDXmlAttribute::ValueKind::text;
    }
}
