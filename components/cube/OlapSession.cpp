/*
 * Opens a cube from its connection text and serves its members and figures from two caches.
 * Hierarchies are kept by the index of their dimension in the description, aggregates by their
 * combination of levels. Aggregates depend on the hierarchies that the caller passes in, so they
 * are shared only while those are still the cached ones. `refresh` empties both caches together;
 * whoever holds an older hierarchy or aggregate keeps it alive through its shared pointer.
 */
#include "cube/OlapSession.h"

#include "cube/OlapDatabase.h"
#include "cube/OlapNames.h"
#include "cube/OlapXml.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/olap.h"
#include "platform/files/Path.h"

// The size is taken from the member, since the parameter has been moved from by then. This relies
// on `m_description` being declared before `m_hierarchies`.
OlapSession::OlapSession(KTString connectionText, OlapDescription description, std::unique_ptr<OlapDatabase> database)
    : m_connectionText(std::move(connectionText))
    , m_description(std::move(description))
    , m_database(std::move(database))
    , m_hierarchies(m_description.dimensions.size())
{
}

// Defined here because the header only declares OlapDatabase, and the unique pointer needs the
// complete type to delete it.
OlapSession::~OlapSession() = default;

KTResult<std::shared_ptr<OlapSession>> OlapSession::open(
    const KTString& connectionText, const KTString& folder, QERef<QECancellation> cancellation)
{
    const OlapConnectionText text = OlapConnectionText::parse(connectionText);
    if (text.head.view() != OlapConnectionText::sqliteHead && text.head.view() != OlapConnectionText::odbcHead)
        return KTRStoreError(codes::olapConnectionFailed);
    OlapDescription description =
        TRY(OlapDescription::read(plat::makeAbsolutePath(text.get(OlapConnectionText::cubeKey), folder)));
    std::unique_ptr<OlapDatabase> database =
        TRY(OlapDatabase::open(text, folder, description, std::move(cancellation)));
    return std::shared_ptr<OlapSession>(new OlapSession(connectionText, std::move(description), std::move(database)));
}

const OlapDimensionInfo* OlapSession::findDimension(std::u16string_view name) const
{
    // Plain names take precedence over the whole list: with dimensions called A and [A], the text
    // [A] finds the second, although it is also the unique name of the first.
    const auto& dimensions = m_description.dimensions;
    auto found = std::ranges::find_if(dimensions, [&](const auto& each) { return each.name.view() == name; });
    if (found == dimensions.end())
        found = std::ranges::find_if(
            dimensions, [&](const auto& each) { return bracketOlapName(each.name).view() == name; });
    return found == dimensions.end() ? nullptr : &*found;
}

static std::vector<OlapMember> listMeasures(const OlapDescription& description)
{
    const KTString& name = description.dimensions.back().name;
    // Member 0 stands for the dimension itself, and the measures follow on level 1 in the order of
    // the description. With two measures there are three members, and the first measure has index
    // 1, on which OlapView::getCurrentMember relies.
    std::vector<OlapMember> members {{.caption = name, .name = name, .uniqueName = bracketOlapName(name)}};
    for (const OlapMeasure& measure : description.measures) {
        const KTString uniqueName = OlapMemberName {name, {measure.name}}.format();
        members.push_back({.caption = measure.caption, .name = measure.name, .uniqueName = uniqueName, .level = 1});
    }
    return members;
}

KTResult<std::shared_ptr<const OlapHierarchy>> OlapSession::getHierarchy(std::u16string_view name)
{
    const OlapDimensionInfo* dimension = findDimension(name);
    if (!dimension)
        return KTRStoreError(codes::olapMetaDataFailed, KTRStoreError(codes::olapDimensionNotFound));
    auto& hierarchy = m_hierarchies[static_cast<std::size_t>(dimension - m_description.dimensions.data())];
    // A failed read leaves the slot null, so the next call tries again.
    if (!hierarchy) {
        const bool isMeasures = dimension == &m_description.dimensions.back();
        std::vector<OlapMember> members =
            isMeasures ? listMeasures(m_description) : TRY(m_database->readMembers(*dimension));
        hierarchy = std::make_shared<OlapHierarchy>(*dimension, std::move(members));
    }
    return hierarchy;
}

KTResult<std::shared_ptr<const OlapAggregates>> OlapSession::getAggregates(
    const std::u16string& levels, std::span<const std::shared_ptr<const OlapHierarchy>> hierarchies)
{
    // Keys are indexes into the hierarchies, so a result from before a refresh has figures of its own.
    bool isCurrent = true;
    for (std::size_t i = 0; i < levels.size(); ++i)
        isCurrent &= levels[i] == 0 || hierarchies[i] == m_hierarchies[i];
    if (auto kept = m_aggregates.find(levels); isCurrent && kept != m_aggregates.end())
        return kept->second;
    auto aggregates = std::make_shared<const OlapAggregates>(
        TRY(m_database->readAggregates(levels, hierarchies, m_description.measures)));
    if (isCurrent)
        m_aggregates[levels] = aggregates;
    return aggregates;
}

KTCode OlapSession::check() { return m_database->check(m_description); }

void OlapSession::refresh()
{
    // Both must go: with the old aggregates left, newly read hierarchies would count as current
    // and get figures whose keys belong to the former member lists.
    std::ranges::fill(m_hierarchies, nullptr);
    m_aggregates.clear();
}

// --- The state

static constexpr const char* stateElement = "CubeConnection";

KTString OlapSession::getState() const
{
    OlapXml xml;
    const pugi::xml_node root = xml.createRoot(stateElement);
    for (const auto& [name, value] : properties) {
        const pugi::xml_node node = OlapXml::add(root, "Property");
        OlapXml::setText(node, "Name", name);
        OlapXml::setText(node, "Value", value);
    }
    return xml.toText();
}

KTCode OlapSession::setState(std::u16string_view text)
{
    OlapXml xml;
    if (!xml.load(text))
        return KTRStoreError(codes::olapLoadFailed);
    // Cleared only after the text has loaded, so a failure leaves the properties as they were. Of
    // two with the same name, the later one wins.
    properties.clear();
    for (const pugi::xml_node node : xml.getRoot().children("Property"))
        properties[OlapXml::getText(node, "Name").string()] = OlapXml::getText(node, "Value");
    return success;
}
