/*
 * Builds seven sets of defaults from the settings, one for each group of value types, and looks up
 * the set for a type. The constructor reads a format and a border into each set, and both public
 * functions go through findDefaults. What they return points into the option group, so callers
 * must not free it.
 */
#include "reportdef/format/RDNewObjectDefaults.h"

#include "main/OptionGroups.h"

namespace {

struct ObjectDefaults {
    RDReportObjectFormatInstance format;
    RDAdornmentTypeInstance border;
};

struct NewObjectDefaults {
    ObjectDefaults numeric, currency, boolean, date, time, dateTime, text;

    NewObjectDefaults();
};

} // namespace

static void readFormat(const OptionReader& options, RDReportObjectFormatInstance& format)
{
    options.read(u"Visible", format.visible);
    options.read(
        u"HorizontalAlignment", {u"Default", u"Left", u"Centre", u"Right", u"Justified"}, format.horizontalAlignment);
    options.read(u"KeepObjectTogether", format.keepTogether);

    // Each of the two flags defaults to the one before it.
    format.splitAdornment = format.keepTogether;
    // Without any of these settings keepTogether is true as in a plain format, and so
    // splitAdornment and canGrow become true too, although both are false in a plain format.
    options.read(u"SplitAdornment", format.splitAdornment);
    format.canGrow = format.splitAdornment;
    options.read(u"Expand", format.canGrow);

    // Read as 32 bits so that the test below sees the whole number: cut to 16 bits, 65626 would
    // pass as 90.
    std::int32_t rotation = 0;
    options.read(u"Rotation", rotation);
    // Other angles are ignored, so 45 leaves the text level and canGrow as read. This must follow
    // the reading of Expand, because rotated text may not grow whatever that setting says.
    if (rotation == 90 || rotation == 270) {
        format.textRotation = static_cast<std::uint16_t>(rotation);
        format.canGrow = false;
    }
}

static void readBorder(const OptionReader& options, RDAdornmentTypeInstance& border)
{
    const std::initializer_list<std::u16string_view> styles = {u"None", u"Single", u"Double", u"Dashed", u"Dotted"};
    options.read(u"LeftLineStyle", styles, border.leftLineStyle);
    options.read(u"RightLineStyle", styles, border.rightLineStyle);
    options.read(u"TopLineStyle", styles, border.topLineStyle);
    options.read(u"BottomLineStyle", styles, border.bottomLineStyle);
    options.read(u"TightHorizontal", border.tightHorizontal);
    options.read(u"DropShadow", border.hasDropShadow);
    options.readColour(u"ForegroundColour", border.borderColour);
    options.readColour(u"BackgroundColour", border.backgroundColour);
}

NewObjectDefaults::NewObjectDefaults()
{
    // The pairs hold references, so the loop fills the members themselves.
    const std::pair<const char16_t*, ObjectDefaults&> slots[] = {{u"Numeric", numeric}, {u"Currency", currency},
        {u"Boolean", boolean}, {u"Date", date}, {u"Time", time}, {u"DateTime", dateTime}, {u"Text", text}};
    for (const auto& [prefix, defaults] : slots) {
        const OptionReader options(u"NewObject", prefix);
        readFormat(options, defaults.format);
        readBorder(options, defaults.border);
    }
}

static const ObjectDefaults* findDefaults(RDValueType type)
{
    const NewObjectDefaults& all = getOptionGroup<NewObjectDefaults>();
    switch (type) {
    // Currency has a case of its own, so it never reaches the numeric set in the default branch.
    case RDValueType::currency:
        return &all.currency;
    case RDValueType::boolean:
        return &all.boolean;
    case RDValueType::date:
        return &all.date;
    case RDValueType::time:
        return &all.time;
    case RDValueType::dateTime:
        return &all.dateTime;
    default:
        return isNumericType(type) ? &all.numeric : isTextType(type) ? &all.text : nullptr;
    }
}

const RDReportObjectFormatInstance* getObjectFormatDefaults(RDValueType type)
{
    const ObjectDefaults* defaults = findDefaults(type);
    return defaults ? &defaults->format : nullptr;
}

const RDAdornmentTypeInstance* getBorderDefaults(RDValueType type)
{
    const ObjectDefaults* defaults = findDefaults(type);
    return defaults ? &defaults->border : nullptr;
}
