#include "reportdef/report/RDObjectPath.h"
#include "reportdef/report/RDReport.h"
#include "reportdef/report/RDSection.h"
#include "reportdef/reportobj/RDReportObject.h"

RDReportObject* getObjectAtLocation(RDReport& report, const RDObjectPath& path)
{
    std::span<RDSection* const> sections = report.getSections();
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

RDObjectPath getObjectLocation(RDReport& report, const RDReportObject& object)
{
    RDObjectPath path;
    std::span<RDSection* const> sections = report.getSections();
    auto section = std::ranges::find(sections, object.getSection());
    if (section == sections.end())
        return path;
    path.section = static_cast<std::uint16_t>(section - sections.begin());
    auto objects = (*section)->getObjects();
    for (std::size_t i = 0; i < objects.size(); ++i) {
        bool isInside = objects[i].get() != &object;
        if (isInside && !objects[i]->getPathOfContainedObject(object, path))
            continue;
        path.object = static_cast<std::uint16_t>(i);
        break;
    }
    return path;
}

// --- XML attributes that take the value of a field

static RDReportObject* findObjectOfField(RDReport& report, const KTString& fieldName)
{
    for (RDSection* section : report.getSections()) {
        for (const std::unique_ptr<RDReportObject>& object : section->getObjects()) {
            const RDFieldDefinition* field = object->isFieldObject() ? object->getFieldDefinition() : nullptr;
            if (field && field->getName() == fieldName)
                return object.get();
        }
    }
    return nullptr;
}

void RDXmlTag::resolveAttributes(RDReport& report)
{
    for (RDXmlAttribute& attribute : attributes) {
        if (attribute.valueKind != RDXmlAttribute::ValueKind::fieldObject)
            continue;
        attribute.boundObject = findObjectOfField(report, attribute.text);
        if (!attribute.boundObject)
            attribute.valueKind = RDXmlAttribute::ValueKind::text;
    }
}
