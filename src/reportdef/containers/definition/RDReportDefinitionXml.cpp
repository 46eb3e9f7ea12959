/*
 * Gives the elements of a report their names for XML output and keeps those names apart. The
 * passes that rebuild, clear or resolve tags run over the list from getXmlTags, which points into
 * the report's own elements and so holds only while they exist. Names in use are kept in
 * m_xmlTagNames, and makeUniqueTagName compares new ones with them. Before a save,
 * prepareXmlTagsForSave fills in names that are still empty.
 */
#include "messages/document.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"

// The names of the report's elements in XML output.

KTString RDReportDefinition::makeUniqueTagName(const KTString& name, bool isFieldName)
{
    std::u16string stem = name.string();
    if (isFieldName) {
        // Without a colon, find returns npos and the whole name is kept.
        stem = stem.substr(0, stem.find(u':'));
        std::erase_if(stem, std::not_fn(isXmlNameChar));
    }
    // The number of taken names that begin with the stem is a good first suffix and spares trying
    // the lower ones. With Sales and SalesTax taken, the counter is 2 and the result is Sales_2,
    // although Sales_1 was free too.
    std::uint32_t counter = 0;
    for (auto taken = m_xmlTagNames.find(stem); taken != m_xmlTagNames.end() && taken->starts_with(stem); ++taken)
        ++counter;
    KTString candidate = stem;
    while (!isXmlTagNameFree(candidate)) {
        KTString number;
        number.formatInt32u(counter++);
        candidate = KTString(stem) + u"_" + number;
    }
    return candidate;
}

std::vector<RDXmlTag*> RDReportDefinition::getXmlTags()
{
    std::vector<RDXmlTag*> tags {&xmlTag};
    for (RDAreaPair* pair : getAreaPairs())
        tags.insert(tags.end(),
            {&RDAreaPairBase::of(*pair).xmlTag, &pair->getHeaderArea().xmlTag, &pair->getFooterArea().xmlTag});
    for (RDSection* section : m_sections)
        tags.push_back(&section->xmlTag);
    for (RDReportObject* object : getObjects())
        tags.push_back(&object->getXmlTag());
    return tags;
}

void RDReportDefinition::rebuildXmlTagNames()
{
    m_xmlTagNames.clear();
    for (const RDXmlTag* tag : getXmlTags()) {
        if (!tag->name.isEmpty())
            addXmlTagName(tag->name);
    }
}

void RDReportDefinition::clearXmlTags()
{
    for (RDXmlTag* tag : getXmlTags()) {
        if (!tag->isNamed)
            tag->name.clear();
    }
    // This has to follow the loop, or the names just cleared would still count as taken.
    rebuildXmlTagNames();
}

void RDReportDefinition::registerXmlTags()
{
    for (RDXmlTag* tag : getXmlTags())
        tag->resolveAttributes(*this);
}

static bool hasNoText(const RDReportObject& object)
{
    // A field object may lack a definition, so the pointer is tested before its value type is
    // read.
    const RDFieldDefinition* field = isA<RDFieldObject>(object) ? object.getFieldDefinition() : nullptr;
    return isA<RDDrawingObject>(object) || isA<RDAnalysisObject>(object) || isA<RDOleObject>(object)
        || isA<RDBlobFieldObject>(object) || (field && isBinaryType(field->getValueType()));
}

void RDReportDefinition::prepareXmlTagsForSave()
{
    if (xmlTag.name.isEmpty() && settings.usesUniqueTagNames)
        xmlTag.name.loadString(codes::reportTagName);
    else if (xmlTag.name.isEmpty())
        xmlTag.name = u"FormattedReport";

    for (RDAreaPair* pair : getAreaPairs()) {
        RDAreaPairBase::of(*pair).ensureXmlTagName();
        pair->getHeaderArea().ensureXmlTagName();
        // A footer area without sections gets no name here.
        if (!pair->getFooterArea().getSections().empty())
            pair->getFooterArea().ensureXmlTagName();
    }
    for (RDSection* section : m_sections) {
        section->ensureXmlTagName();
        for (const auto& object : section->getObjects()) {
            RDXmlTag& tag = object->getXmlTag();
            // An existing name is kept and only entered as taken. If no default can be assigned,
            // the error is reported and the remaining objects are still handled.
            if (!tag.name.isEmpty())
                addXmlTagName(tag.name);
            else if (KTCode code = object->assignDefaultXmlTag(); code.failed())
                reportError(code);
            if (hasNoText(*object))
                tag.flag = 1;
        }
    }
}
