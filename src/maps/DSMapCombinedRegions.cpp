// When the groups of a map are named groups, each is drawn as one region that is combined from those of its members.

#include "formulas/parser/FLScanner.h"
#include "maps/DSMapControl.h"
#include "messages/ktlib.h"
#include "messages/maps.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/map/RDMapObject.h"

namespace {

class MemberScanner final : FLScanner {
public:
    MemberScanner(FLFormulaInterface& interface, std::u16string_view list)
        : FLScanner(interface, nullptr, FLSyntax::vortane, list)
    {
    }

    // Keeps the strings in their order, duplicates included, and passes over every other token. An
    // invalid token ends the scan just as the end does, so the texts before it still count.
    std::vector<KTString> readTexts()
    {
        std::vector<KTString> texts;
        for (nextToken(); !is(FLTokenKind::end) && !is(FLTokenKind::invalid); nextToken()) {
            if (is(FLTokenKind::string))
                texts.push_back(m_token.leaf->low.text);
        }
        return texts;
    }
};

const RDGroupOptions& getNamedGroups(const DSMapState& instance)
{
    return *instance.getMapDefinition()->getValueGridDefinition()->getConditions()[0];
}

RDOlapValueGridDefinition* findOlapValues(const DSMapState& instance)
{
    return castTo<RDOlapValueGridDefinition>(instance.getMapDefinition()->getValueGridDefinition());
}

} // namespace

KTString DSMapControl::getCombinedLayerName() const
{
    // The name must be the same for the same grouping, as bindCombinedRegions finds its earlier
    // layer by it. Without a field the prefix is the whole name.
    const KTString name = KTString::fromStringTable(codes::combinedLayerPrefix);
    if (const RDOlapValueGridDefinition* olap = findOlapValues(*m_instance))
        return name + olap->conditions[0].dimensionName;
    const RDFieldDefinition* field = getNamedGroups(*m_instance).getConditionField();
    return field ? name + field->getName() : name;
}

// A value outside the named groups may have a group of its own, which is its only member.
std::vector<KTString> DSMapControl::getNamedGroupMembers(const KTString& group) const
{
    const RDGroupOptions& options = getNamedGroups(*m_instance);
    for (const RDValueRange& range : options.getValueRanges()->ranges) {
        KTString name = range.name;
        // Range names are compared without trailing blanks, and the first range of that name
        // decides.
        name.trimRight();
        if (name != group)
            continue;
        // Only what follows the closing brace is scanned, so nothing inside the braces is taken
        // for a member: {T.F} in ["A", "B"] yields A and B.
        const KTString list = range.condition.mid(range.condition.find(u"}") + 1);
        return MemberScanner(m_instance->getMapDefinition()->getReport().getFormulaInterface(), list).readTexts();
    }
    return options.keepsOtherValuesInOwnGroups() ? std::vector {group} : std::vector<KTString>();
}

// The members of a cube that are no regions may consist of regions on a deeper level. Looking for them needs the cube.
KTCode DSMapControl::bindOlapMembers(const MapDataset& groups, const Layers& installed)
{
    RDOlapValueGridDefinition* olap = findOlapValues(*m_instance);
    if (!olap || olap->valueKind == RDOlapGridConditions::asShown)
        return codes::notSupported;
    const std::uint16_t deepest = TRY(olap->matchGridDimensions(0));
    // The search starts one level below that of the condition: with 1 there and a deepest level of
    // 3, it tries 2 and then 3. The counter is wider than 16 bits, so it can pass a deepest level
    // of 65535 and end.
    for (std::uint32_t level = olap->conditions[0].value + 1; level <= deepest; ++level) {
        auto findMembers = [&](const KTString& group) {
            return olap->getChildMemberNames(group, static_cast<std::uint16_t>(level));
        };
        // Only notSupported leads to the next level. Success and any other failure end the search.
        if (const KTCode code = bindCombinedRegions(groups, installed, findMembers); code != codes::notSupported)
            return code;
    }
    return codes::notSupported;
}

KTCode DSMapControl::bindCombinedRegions(
    const MapDataset& groups, const Layers& installed, const FindMembers& findMembers)
{
    KTString name = getCombinedLayerName();
    // This comes before the steps that can fail, so after a failure the old combined layer is gone
    // as well.
    std::erase_if(m_control.layers, [&](const MapControl::Layer& layer) { return layer.data->getName() == name; });

    // The members decide on the layer.
    std::vector<std::vector<KTString>> membersByGroup;
    MapDataset members;
    for (const MapDataset::Row& group : groups.rows) {
        // Each group adds one entry, even an empty one, so that membersByGroup has the same
        // indexes as groups.rows.
        for (const KTString& member : membersByGroup.emplace_back(TRY(findMembers(group.name))))
            members.rows.push_back({member, {}});
    }
    TRY(bindData(members, installed));
    auto base = std::ranges::find(
        m_control.layers, m_control.getBoundLayer(), [](const MapControl::Layer& layer) { return layer.data.get(); });
    // The bound layer moves to the front and the others keep their order: A, B, C with B bound
    // becomes B, A, C.
    std::rotate(m_control.layers.begin(), base, base + 1);

    // As in the report, a member of two groups belongs to the first.
    const MapLayer& layer = *m_control.getBoundLayer();
    const MapNames& names = layer.chooseNames(members.getNames());
    std::vector<bool> isTaken(layer.getFeatures().size());
    std::vector<MapFeature> regions;
    for (std::size_t group = 0; group < groups.rows.size(); ++group) {
        std::vector<const MapFeature*> parts;
        for (const KTString& member : membersByGroup[group]) {
            // The mark is on the feature and not on the name, so two members that lead to one
            // feature add it once.
            if (std::optional<std::size_t> feature = names.find(member); feature && !isTaken[*feature]) {
                isTaken[*feature] = true;
                parts.push_back(&layer.getFeatures()[*feature]);
            }
        }
        if (!parts.empty())
            regions.push_back(combineFeatures(groups.rows[group].name, parts));
    }
    const std::vector<std::size_t> unmatched =
        m_control.bind(groups, std::make_shared<MapLayer>(name, KTString(), std::move(regions)));
    // The list is filled again from this last binding, whose row numbers count in groups, so it
    // names groups and not members.
    m_instance->unmatchedRows.clear();
    for (const std::size_t row : unmatched)
        m_instance->unmatchedRows.push_back(groups.rows[row].name);
    m_instance->hasUnmatchedRows = false;
    return success;
}
