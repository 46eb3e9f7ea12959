/*
 * Keeps the set of element names taken in a report's XML output and fills in or removes names on
 * the elements themselves. The tags are gathered afresh by getTags for each pass, so elements
 * added since the last one are included. A name counts as taken only once it has been passed to
 * add. While complete runs, names of objects that have one are added as they are reached, and the
 * other objects are asked for a default.
 */
#include "reportdef/containers/definition/RDXmlTagNames.h"

#include "messages/document.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"

// The result is not entered in the set, so the caller has to add it before asking for another
// name.
KTString RDXmlTagNames::makeUnique(const KTString& name, bool isFieldName) const
{
    std::u16string stem = name.string();
    if (isFieldName) {
        stem = stem.substr(0, stem.find(u':'));
        std::erase_if(stem, std::not_fn(isXmlNameChar));
    }
    std::uint32_t counter = 0;
    // The set is sorted, so names that begin with the stem directly follow it. If Total, Total_1
    // and Total_2 are taken, the counter is 3 and Total_3 is tried first. If the stem itself is
    // free, the count is 0 and it is returned as it is.
    for (auto taken = m_names.find(stem); taken != m_names.end() && taken->starts_with(stem); ++taken)
        ++counter;
    KTString candidate = stem;
    while (!isFree(candidate)) {
        KTString number;
        number.formatInt32u(counter++);
        candidate = KTString(stem) + u"_" + number;
    }
    return candidate;
}

std::vector<RDXmlTag*> RDXmlTagNames::getTags()
{
    std::vector<RDXmlTag*> tags {&m_report.xmlTag};
    for (RDAreaPair* pair : m_report.getAreaPairs())
        tags.insert(tags.end(), {&pair->xmlTag, &pair->getHeaderArea().xmlTag, &pair->getFooterArea().xmlTag});
    for (RDSection* section : m_report.getSections())
        tags.push_back(&section->xmlTag);
    for (RDReportObject* object : m_report.getObjects())
        tags.push_back(&object->getXmlTag());
    return tags;
}

void RDXmlTagNames::clearGenerated()
{
    // The set is emptied first and refilled only with the names that stay, so generated ones can
    // be given out again.
    m_names.clear();
    for (RDXmlTag* tag : getTags()) {
        if (!tag->isNamed)
            tag->name.clear();
        else if (!tag->name.isEmpty())
            add(tag->name);
    }
}

void RDXmlTagNames::resolveAttributes()
{
    for (RDXmlTag* tag : getTags())
        tag->resolveAttributes(m_report);
}

static bool hasNoText(const RDReportObject& object)
{
    const RDFieldDefinition* field = isA<RDFieldObject>(object) ? object.getFieldDefinition() : nullptr;
    return isA<RDDrawingObject>(object) || isA<RDAnalysisObject>(object) || isA<RDOleObject>(object)
        || isA<RDBlobFieldObject>(object) || (field && isBinaryType(field->getValueType()));
}

void RDXmlTagNames::complete()
{
    // A reference, so the assignments below name the report itself. A name that is already there
    // is kept.
    KTString& own = m_report.xmlTag.name;
    if (own.isEmpty() && m_report.settings.usesUniqueTagNames)
        own.loadString(codes::reportTagName);
    else if (own.isEmpty())
        own = u"FormattedReport";

    for (RDAreaPair* pair : m_report.getAreaPairs()) {
        pair->ensureXmlTagName();
        pair->getHeaderArea().ensureXmlTagName();
        if (!pair->getFooterArea().getSections().empty())
            pair->getFooterArea().ensureXmlTagName();
    }
    for (RDSection* section : m_report.getSections()) {
        section->ensureXmlTagName();
        for (const auto& object : section->getObjects()) {
            RDXmlTag& tag = object->getXmlTag();
            // A failed default is reported without ending the loop, so the other elements still
            // get their names.
            if (!tag.name.isEmpty())
                add(tag.name);
            else if (const KTCode code = object->assignDefaultXmlTag(); code.failed())
                m_report.reportError(code);
            // The mark is only set here and never taken back.
            if (hasNoText(*object))
                tag.isLeftOut = 1;
        }
    }
}
