/*
 * Turns the XML text of a cube into an OlapDescription, or refuses it as a whole with an error
 * that names the offending part. read() fetches the file within a size limit and hands its text to
 * parse(), which takes dimensions and measures in the order of the file. parse() then adds the
 * dimension of the measures itself and compares names last, so that this one is included.
 */
#include "cube/OlapDescription.h"

#include "cube/OlapXml.h"
#include "ktlib/base/KTError.h"
#include "messages/olap.h"
#include "platform/files/File.h"
#include "platform/system/OutsideNames.h"

#include <unordered_set>

static constexpr std::size_t maxCubeDimensions = 64;
static constexpr std::size_t maxCubeLevels = 64; // of one dimension
static constexpr std::size_t maxDescriptionSize = 1 << 20;

// The reason goes into an inner error; the caller gets the outer one, a failed connection.
static KTCode refuseDescription(const KTString& reason)
{
    return KTRStoreError(codes::olapConnectionFailed, KTRStoreError(codes::olapBadDescription, {}, reason));
}

static KTResult<KTString> getRequiredText(pugi::xml_node node, const char* attribute)
{
    KTString text = OlapXml::getText(node, attribute);
    if (text.isEmpty())
        return refuseDescription(KTString::fromUtf8(std::string("<") + node.name() + " " + attribute + "=\"\">"));
    return text;
}

static KTString getCaptionOr(pugi::xml_node node, const KTString& name)
{
    const KTString caption = OlapXml::getText(node, "caption");
    return caption.isEmpty() ? name : caption;
}

static KTResult<OlapDimensionInfo> readDimensionInfo(pugi::xml_node node)
{
    OlapDimensionInfo dimension;
    dimension.name = TRY(getRequiredText(node, "name"));
    dimension.caption = getCaptionOr(node, dimension.name);
    // Only the key is required. An empty name or caption of a level is kept as it is, unlike the
    // caption of the dimension, which falls back to its name.
    for (const pugi::xml_node level : node.children("Level")) {
        const KTString key = TRY(getRequiredText(level, "key"));
        dimension.levels.push_back({OlapXml::getText(level, "name"), key, OlapXml::getText(level, "caption")});
    }
    if (dimension.levels.empty() || dimension.levels.size() > maxCubeLevels)
        return refuseDescription(dimension.name);
    return dimension;
}

static KTResult<OlapMeasure> readMeasure(pugi::xml_node node)
{
    using enum OlapMeasure::Function;
    static constexpr std::pair<std::u16string_view, OlapMeasure::Function> functions[] = {
        {u"sum", sum}, {u"count", count}, {u"minimum", minimum}, {u"maximum", maximum}, {u"average", average}};

    OlapMeasure measure;
    measure.name = TRY(getRequiredText(node, "name"));
    measure.caption = getCaptionOr(node, measure.name);
    KTString function = TRY(getRequiredText(node, "function"));
    // The match is exact: "sum" is known, "Sum" is refused.
    auto known = std::ranges::find_if(functions, [&](const auto& row) { return row.first == function.view(); });
    if (known == std::end(functions))
        return refuseDescription(function);
    measure.function = known->second;
    measure.column = OlapXml::getText(node, "column");
    // A count can do without a column, the other functions can't. The call is made only for its
    // refusal; its text is dropped.
    if (measure.function != count)
        TRY(getRequiredText(node, "column"));
    return measure;
}

template <typename Named>
static KTCode checkNamesDiffer(const std::vector<Named>& list)
{
    std::unordered_set<KTString> names;
    for (const Named& entry : list) {
        if (!names.insert(entry.name).second)
            return refuseDescription(entry.name);
    }
    return success;
}

KTResult<OlapDescription> OlapDescription::parse(std::u16string_view text)
{
    OlapXml xml;
    if (!xml.load(text) || !OlapXml::isNamed(xml.getRoot(), "Cube"))
        return refuseDescription(u"<Cube>");

    OlapDescription cube;
    cube.name = OlapXml::getText(xml.getRoot(), "name");
    cube.table = TRY(getRequiredText(xml.getRoot(), "table"));
    for (const pugi::xml_node node : xml.getRoot().children("Dimension"))
        cube.dimensions.push_back(TRY(readDimensionInfo(node)));
    for (const pugi::xml_node node : xml.getRoot().children("Measure"))
        cube.measures.push_back(TRY(readMeasure(node)));
    // Tested before the dimension of the measures is added, so 64 described ones still pass and
    // make 65 in all.
    if (cube.dimensions.size() > maxCubeDimensions)
        return refuseDescription(u"<Dimension>");
    if (cube.measures.empty())
        return refuseDescription(u"<Measure>");
    // Its level has no key column, as its members are the measures and not values in the table. A
    // described dimension of the same name is refused below as a duplicate.
    cube.dimensions.push_back({measuresName, measuresName, {{measuresName, {}, {}}}});
    TRY(checkNamesDiffer(cube.dimensions));
    TRY(checkNamesDiffer(cube.measures));
    return cube;
}

KTResult<OlapDescription> OlapDescription::read(const KTString& path)
{
    plat::FileStatus status;
    std::string content;
    // The order matters: the path must be allowed before the disk is asked about it, and the size
    // must be within the limit before the content is loaded.
    if (!plat::refuseOutside(plat::Outside::file, plat::NamedBy::report, path).empty()
        || plat::getFileStatus(path, status).failed() || status.size == 0 || status.size > maxDescriptionSize
        || plat::readFile(path, content).failed())
        return refuseDescription(path);
    return parse(KTString::fromUtf8(content));
}
