#include "lumo/RDReportMembers.h"
#include "charts/object/RDChartObject.h"

#include "interfaces/IReport.h"
#include "interfaces/Types.h"
#include "platform/com/MemberIndex.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/map/RDMapObject.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

namespace {

struct Member {
    RDNamedObjectWithProxy* object;
    RDSubreportObject* subreport; // that contains it, or null

    KTString getName() const { return subreport ? subreport->getName() + u"_" + object->getName() : object->getName(); }
};

} // namespace

static void appendMembers(RDReportDefinition& report, RDSubreportObject* subreport, std::vector<Member>& members)
{
    for (RDSection* section : report.getSections()) {
        members.push_back({section, subreport});
        for (const std::unique_ptr<RDReportObject>& object : section->getObjects())
            members.push_back({object.get(), subreport});
    }
}

static std::vector<Member> listMembers(RDReportDefinition& definition)
{
    std::vector<Member> members;
    appendMembers(definition, nullptr, members);
    for (RDSubreportObject* subreport : definition.getSubreportObjects()) {
        if (RDReportDefinition* inner = subreport->getSubreportDefinition())
            appendMembers(*inner, subreport, members);
    }
    return members;
}

// --- Lookups

// Areas have names too, but are no members.
static RDNamedObjectWithProxy* findNamed(RDReportDefinition& report, std::u16string_view name)
{
    KTNamedObjectWithProxy* object = report.getNameManager().lookupNamedObject(name);
    if (RDSection* section = castTo<RDSection>(object))
        return section;
    return castTo<RDReportObject>(object);
}

RDNamedObjectWithProxy* findSubreportMember(RDReportDefinition& definition, std::u16string_view name)
{
    for (RDSubreportObject* subreport : definition.getSubreportObjects()) {
        const KTString prefix = subreport->getName() + u"_";
        RDReportDefinition* inner = subreport->getSubreportDefinition();
        if (!inner || !prefix.equalsNoCase(name.substr(0, prefix.view().size())))
            continue;
        if (RDNamedObjectWithProxy* object = findNamed(*inner, name.substr(prefix.view().size())))
            return object;
    }
    return nullptr;
}

bool isInterfaceMember(std::u16string_view name) { return plat::MemberIndex::of<IReport>().contains(name); }

RDNamedObjectWithProxy* findMemberByName(RDReportDefinition& definition, std::u16string_view name)
{
    if (RDNamedObjectWithProxy* object = findNamed(definition, name))
        return object;
    if (isInterfaceMember(name))
        return nullptr;
    // The walk also finds objects that get their default name only now.
    for (const Member& member : listMembers(definition)) {
        if (member.getName().equalsNoCase(name))
            return member.object;
    }
    return nullptr;
}

RDNamedObjectWithProxy* findMemberById(RDReportDefinition& definition, std::int32_t id)
{
    if (id < RDReportDocument::firstMemberID)
        return nullptr;
    for (const Member& member : listMembers(definition)) {
        if (member.object->getId() == id)
            return member.object;
    }
    return nullptr;
}

// --- The type

// Returns null for an object that has no class in the object model.
static const plat::TypeDescription* findClass(RDNamedObjectWithProxy& named)
{
    static constexpr struct {
        KTClassTest isOfKind;
        const plat::TypeDescription* type;
    } kinds[] = {
        {&isA<RDFieldObject>, &types::FieldObject},
        {&isA<RDTextObject>, &types::TextObject},
        {&isA<RDSubreportObject>, &types::SubreportObject},
        {&isA<RDBlobFieldObject>, &types::BlobFieldObject},
        {&isA<RDOleObject>, &types::OleObject},
        {&isA<RDLineObject>, &types::LineObject},
        {&isA<RDBoxObject>, &types::BoxObject},
        {&isA<RDCrossTabObject>, &types::CrossTabObject},
        {&isA<RDOlapGridObject>, &types::OlapGridObject},
        {&isA<RDChartObject>, &types::GraphObject},
        {&isA<RDMapObject>, &types::MapObject},
    };
    const RDReportObject* object = castTo<RDReportObject>(&named);
    if (!object)
        return findType(interfaces::getTypes(), named.getCoclassID());
    const auto* kind = std::ranges::find_if(kinds, [&](const auto& row) { return row.isOfKind(*object); });
    return kind == std::end(kinds) ? nullptr : kind->type;
}

RDDynamicClassInfo::RDDynamicClassInfo(RDReportDocument& document)
    : m_document(document)
{
    for (plat::Guid& id : document.getMainReport().getTypeIdentifiers()) {
        if (id.isNull())
            id = plat::newGuid();
    }
    const auto& [libraryId, interfaceId] = document.getMainReport().getTypeIdentifiers();
    m_interface = plat::makeObject<plat::TypeInfo>(plat::TypeKind::interface, u"IReport", interfaceId, libraryId);
    m_interface->copyMembers(types::IReport);
    m_class = plat::makeObject<plat::TypeInfo>(plat::TypeKind::object, u"Report", plat::Guid(), libraryId);
    m_class->addInterface(m_interface, false);
    m_class->addInterface(plat::makeObject<plat::TypeInfo>(types::IReportEvent, interfaces::libraryId), true);
    setMembers(nullptr);
}

void RDDynamicClassInfo::update(const RDNamedObjectWithProxy* leaving)
{
    ++m_document.getMainReport().getShapeCookie();
    setMembers(leaving);
}

void RDDynamicClassInfo::setMembers(const RDNamedObjectWithProxy* leaving)
{
    std::map<std::int32_t, KTString> stale = std::exchange(m_names, {});
    for (const Member& member :
        m_document.hasDefinition() ? listMembers(m_document.getDefinition()) : std::vector<Member>()) {
        const plat::TypeDescription* type = findClass(*member.object);
        if (!type || member.object == leaving || (leaving && member.subreport == leaving))
            continue;
        const std::int32_t id = m_document.assignMemberID(*member.object);
        const KTString& name = m_names[id] = member.getName();
        const auto old = stale.extract(id);
        if (old && old.mapped() == name)
            continue;
        m_interface->deleteFunction(id, plat::CallKind::get);
        m_interface->addFunction(0,
            {.id = id,
                .kind = plat::CallKind::get,
                .name = name,
                .result = {plat::vt::pointer, type},
                .isSource = true});
    }
    for (const auto& [id, name] : stale)
        m_interface->deleteFunction(id, plat::CallKind::get);
}
