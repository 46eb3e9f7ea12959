// Risers and surfaces on a floor of groups and series, seen from the front right.

#include "chart/ChartPlots.h"
#include "chart/ChartScale.h"

#include <numbers>

namespace {

// One viewing angle. A perspective of 0 gives a parallel projection; above 0, project draws what
// is farther away smaller.
struct View {
    double turn; // degrees round the vertical
    double rise; // degrees above the floor
    double height; // these two as shares of the floor's width
    double depth;
    double groupShare; // how much of its place a riser covers
    double seriesShare;
    double perspective;
};

// The graph's viewing angle counts from 1 and picks the row, so moving a row changes the look of
// charts that use its number. Each turn lies between 0 and 90 degrees, and the drawing order
// relies on that: the front and the right are then the near sides.
constexpr View views[] = {
    {26, 27, 0.6, 0.65, 0.45, 0.45, 0}, // standard
    {28, 20, 0.95, 0.6, 0.55, 0.55, 0}, // tall
    {28, 55, 0.45, 0.7, 0.55, 0.55, 0}, // top
    {35, 28, 0.55, 0.8, 0.55, 0.55, 0.45}, // distorted
    {28, 24, 0.35, 0.6, 0.55, 0.55, 0}, // short
    {12, 12, 0.55, 0.6, 0.55, 0.55, 0.1}, // group eye
    {14, 28, 0.55, 0.45, 0.7, 0.4, 0}, // group emphasis
    {28, 24, 0.55, 0.3, 0.55, 0.55, 0}, // few series
    {42, 24, 0.8, 1.4, 0.55, 0.55, 0}, // few groups
    {28, 24, 0.55, 0.6, 0.55, 0.55, 0.3}, // distorted standard
    {28, 24, 0.55, 0.6, 0.9, 0.5, 0}, // thick groups
    {28, 24, 0.22, 0.6, 0.55, 0.55, 0}, // shorter
    {28, 24, 0.55, 0.6, 0.5, 0.9, 0}, // thick series
    {28, 24, 0.55, 0.6, 0.85, 0.85, 0}, // thick standard
    {40, 68, 0.45, 0.9, 0.55, 0.55, 0.2}, // bird's eye
    {20, 18, 0.65, 0.5, 0.75, 0.75, 0}, // largest
};

// A point in the chart's cube. Each coordinate runs from 0 to 1: groups to the right, values up, series to the back.
struct Point3D {
    double x;
    double y;
    double z;
};

// Works in two steps: the constructor settles titles, scale and the fit of the cube into the room,
// then add draws everything through project. The fit is shared state in m_origin and m_size, so a
// projected point holds only until the next fitInto.
class ThreeDPlot {
    using enum ChartAttribute;

public:
    ThreeDPlot(ChartCanvas& canvas, ChartBox room)
        : m_canvas(canvas)
        , m_graph(canvas.graph)
        , m_data(canvas.data)
        , m_view(views[std::clamp<int>(m_graph.getAs(viewingAngle), 1, std::size(views)) - 1])
        , m_isSurface(canvas.type.minor >= ChartType::honeycomb && m_data.groupCount > 1 && m_data.seriesCount > 1)
        , m_groupStyle(canvas.getTextStyle(ChartObject::groupLabels3D))
        , m_seriesStyle(canvas.getTextStyle(ChartObject::seriesLabels3D))
        , m_valueStyle(canvas.getTextStyle(ChartObject::yLabels3D))
        , m_format(canvas.getFormat(yFormat))
    {
        // The room goes by reference through all three calls, so what one title changes in it
        // counts for the next and for the cube.
        addTitle(ChartObject::groupTitle, ChartObject::groupTitle3D, showGroupTitle3D, room, ChartSide::bottom);
        addTitle(ChartObject::yTitle, ChartObject::yTitle3D, showYTitle3D, room, ChartSide::left);
        addTitle(ChartObject::seriesTitle, ChartObject::seriesTitle3D, showSeriesTitle3D, room, ChartSide::right);
        // Decided once, after the titles, because both the room for labels and the labels
        // themselves depend on it.
        m_hasLabels = room.height() > 6 * m_valueStyle.height() && room.width() > 10 * m_valueStyle.height();
        // A first fit without labels, since chooseScale measures the projected height of the cube.
        // The ticks must be known before takeLabelRoom can measure their texts, and the smaller
        // room then needs the second fit below.
        fitInto(room);
        chooseScale();
        if (m_hasLabels)
            room = takeLabelRoom(room);
        // A placement found for the plot replaces the computed room, including what was set aside
        // for labels. The scale keeps the ticks chosen at the first fit.
        room = canvas.findPlacement(ChartObject::plot).value_or(room);
        fitInto(room);
        canvas.addHitArea(ChartObject::plot, room.corners());
    }

    void add()
    {
        // Nothing here compares depths: what is added later covers what was added earlier. The
        // walls therefore come first.
        addWalls();
        // From the back to the front.
        for (int series = m_data.seriesCount - 1; series >= 0; --series) {
            // Groups run from left to right because the right side is the nearer one in each view.
            for (int group = 0; group < m_data.groupCount; ++group) {
                if (m_isSurface)
                    addPatch(series, group);
                else
                    addRiser(series, group);
            }
        }
        // These two sides face the viewer and close the body in front, so they must follow the
        // patches.
        if (m_isSurface && m_canvas.type.minor == ChartType::surfaceWithSides)
            addSides();
        addValuePoints();
        if (m_hasLabels)
            addLabels();
    }

private:
    // --- Geometry
    ChartPoint project(Point3D point) const
    {
        // Moves the middle of the cube to zero, so that it turns round its centre, and gives the
        // unit cube the proportions of the view.
        const double x = point.x - 0.5, y = (point.y - 0.5) * m_view.height, z = (point.z - 0.5) * m_view.depth;
        // The distance from the viewer after the turn. It falls as x grows, which makes the right
        // side the near one.
        const double away = z * m_turn.x - x * m_turn.y;
        // The bracket is the distance along the line of sight, taken from the cube's centre. In
        // the view with perspective 0.45 the nearest corner comes to about -0.67, so the divisor
        // is about 0.7; a much stronger perspective could bring it to zero or below.
        const double size = 1 / (1 + m_view.perspective * (away * m_rise.x - y * m_rise.y));
        // Page coordinates grow downwards, hence the minus. The result is linear in m_size, which
        // lets fitInto find the right size from a single trial at size 1.
        return m_origin
            + ChartPoint {(x * m_turn.x + z * m_turn.y) * m_size.x, -(y * m_rise.x + away * m_rise.y) * m_size.y}
            * size;
    }

    ChartOutline project(std::initializer_list<Point3D> points) const
    {
        ChartOutline outline;
        for (const Point3D point : points)
            outline.push_back(project(point));
        return outline;
    }

    static ChartPoint getDirection(double degrees)
    {
        // Cosine in x and sine in y; project reads m_turn and m_rise that way.
        return {std::cos(degrees * std::numbers::pi / 180), std::sin(degrees * std::numbers::pi / 180)};
    }

    // The cube is stretched a little where that fills the room.
    void fitInto(const ChartBox& room)
    {
        constexpr double mostStretch = 2;
        // project uses both fields, so they must be reset before measuring; otherwise a second fit
        // would measure a cube that is already scaled and moved.
        m_origin = {};
        m_size = {1, 1};
        // The eighth corner, at the back left on the floor, is hidden behind the cube and lies
        // inside the outline of the others.
        const ChartBox cube =
            ChartBox::around(project({{0, 0, 0}, {1, 0, 0}, {1, 0, 1}, {1, 1, 1}, {0, 1, 1}, {0, 1, 0}, {1, 1, 0}}));
        // At least 1, because titles and labels may have used up the room, and a size of zero or
        // less would collapse or mirror the cube.
        const ChartPoint fitting {
            std::max(room.width(), 1.0) / cube.width(), std::max(room.height(), 1.0) / cube.height()};
        // If the room would allow 300 across and 100 down, the sizes become 200 and 100; with 100
        // across and 300 down they become 100 and 120. Width may thus reach twice the height's
        // scale, but height only 1.2 times the width's.
        m_size = {std::min(fitting.x, fitting.y * mostStretch), std::min(fitting.y, fitting.x * 1.2)};
        m_origin = room.centre() - ChartPoint {cube.centre().x * m_size.x, cube.centre().y * m_size.y};
    }

    // Risers stand in the middle of equal slots, so four groups lie at 0.125, 0.375, 0.625 and
    // 0.875. A surface reaches the edges: 0, 1/3, 2/3 and 1. Its divisor can't be zero, since
    // m_isSurface requires more than one of each.
    double getPlace(int index, int count) const { return m_isSurface ? index / (count - 1.0) : (index + 0.5) / count; }
    double getX(int group) const { return getPlace(group, m_data.groupCount); }
    double getZ(int series) const { return getPlace(series, m_data.seriesCount); }
    double getY(double value) const { return m_scale.getFraction(m_scale.limit(value)); }
    // A missing value is placed at 0. Callers first test the value or isPartOfSurface, so this
    // matters only where missing values count as zero.
    Point3D getPoint(int series, int group) const
    {
        return {getX(group), getY(m_data.getValue(series, group).value_or(0)), getZ(series)};
    }

    bool isPartOfSurface(int series, int group) const { return m_data.isMissingZero || m_data.getValue(series, group); }

    void chooseScale()
    {
        ChartExtent extent;
        for (int series = 0; series < m_data.seriesCount; ++series) {
            for (int group = 0; group < m_data.groupCount; ++group) {
                if (const std::optional<double> value = m_data.getValue(series, group))
                    extent.include(*value);
            }
        }
        // The front left edge, where the value labels stand. Bottom minus top is positive as the
        // page runs downwards.
        const double length = project({0, 0, 0}).y - project({0, 1, 0}).y;
        // Allows one and a half text heights for each label: an edge of 180 with text 12 high has
        // room for 10. The lower bound of 2 holds for tiny charts.
        m_scale = ChartScale::fit(extent, ChartScaleRules::of(m_graph, yAutoScale, yRange3D, divisions3D),
            std::max(2.0, length / m_valueStyle.height() / 1.5));
        // Must follow the choice of ticks and precede takeLabelRoom, which measures the ticks in
        // this format.
        m_format = m_format.tellingApart(m_scale.ticks, m_scale.step);
    }

    // --- Texts
    void addTitle(ChartObject words, ChartObject element, ChartAttribute isShown, ChartBox& room, ChartSide side)
    {
        if (m_graph.isOn(isShown))
            m_canvas.addTitle(element, m_canvas.getTextStyle(element), m_graph.getText(words), room, side);
    }

    // Looks at no more than about a hundred names: of 250 it measures every third. A wider name in
    // between does no harm, as the labels are later shortened to the width found here.
    double measure(const ChartTextStyle& style, int count, const KTString& (ChartSeries::*getName)(int) const) const
    {
        double widest = 0;
        for (int i = 0; i < count; i += 1 + count / 100)
            widest = std::max(widest, style.widthOf((m_data.*getName)(i)));
        return widest;
    }

    // Settles one way of cutting for a whole row of labels, so that neighbours are shortened
    // alike.
    static ChartTextStyle::Cut chooseCut(
        const ChartTextStyle& style, double width, int count, const std::function<KTString(int)>& getName)
    {
        const auto shorten = [&](const KTString& name, ChartTextStyle::Cut cut) {
            return style.shortened(name, width, cut);
        };
        return ChartTextStyle::chooseCut(count, getName, shorten).value_or(ChartTextStyle::Cut::atEnd);
    }

    // Level labels work if the widest fits its slot, or if the front edge drops by a text height
    // from one group to the next, so that neighbours stand on different lines. With slots 60 wide
    // dropping 12, names 70 wide are slanted at a text height of 14 but stay level at 10. Needs
    // m_groupWidth and a current fit.
    bool areGroupLabelsSlanted() const
    {
        const ChartPoint slot = (project({1, 0, 0}) - project({0, 0, 0})) * (1.0 / std::max(1, m_data.groupCount));
        return m_groupWidth + textGap > slot.x && slot.y < m_groupStyle.height();
    }

    // Also sets m_groupWidth and m_seriesWidth, which addLabels uses as the limits for shortening.
    // The shares of the room cap them, so that long names can't squeeze out the cube.
    ChartBox takeLabelRoom(ChartBox room)
    {
        double valueWidth = 0;
        for (const double tick : m_scale.ticks)
            valueWidth = std::max(valueWidth, m_valueStyle.widthOf(m_format.format(tick, m_scale.step)));
        m_groupWidth =
            std::min(measure(m_groupStyle, m_data.groupCount, &ChartSeries::getGroupName), room.height() * 0.35);
        m_seriesWidth =
            std::min(measure(m_seriesStyle, m_data.seriesCount, &ChartSeries::getSeriesName), room.width() / 5);
        room.left += std::min(valueWidth, room.width() / 4) + textGap;
        room.right -= m_seriesWidth + textGap;
        room.bottom -= m_groupStyle.height() * 1.5;
        // The slant depends on the projected slots, so the cube must first be fitted into the
        // narrower room. The caller fits again after the last deduction.
        fitInto(room);
        if (areGroupLabelsSlanted())
            room.bottom -= std::max(0.0, m_groupWidth * labelSlant - m_groupStyle.height() * 0.7);
        return room;
    }

    void addLabels()
    {
        // An empty list stands in for the ticks when the labels are switched off.
        for (const double tick : m_graph.isOn(showYLabels3D) ? m_scale.ticks : std::vector<double>()) {
            const ChartPoint point = project({0, getY(tick), 0});
            m_canvas.addLine({point, point - ChartPoint {textGap / 2, 0}}, ChartCanvas::axisLine);
            m_canvas.addText(ChartObject::yLabel3D, m_valueStyle, m_format.format(tick, m_scale.step),
                point - ChartPoint {textGap, 0}, chartAlign::right);
        }
        // Returns how many places to advance per label: 50 labels needing 12 each on a length of
        // 300 give 1 + 2, so every third is shown. If they need less than the length, the result
        // is 1.
        const auto getStride = [](double needed, double length, int count) {
            return 1 + static_cast<int>(needed * count / std::max(length, 1.0));
        };
        const ChartPoint corner = project({1, 0, 0});
        const bool isSlanted = areGroupLabelsSlanted();
        // Level labels need no thinning, since areGroupLabelsSlanted has found them room. Slanted
        // ones only need their line height along the edge, not their width.
        const int groupStride =
            isSlanted ? getStride(m_groupStyle.height() * 1.2, corner.x - project({0, 0, 0}).x, m_data.groupCount) : 1;
        const ChartTextStyle::Cut groupCut = chooseCut(
            m_groupStyle, m_groupWidth, m_data.groupCount, [&](int group) { return m_data.getGroupName(group); });
        for (int group = 0; group < m_data.groupCount && m_graph.isOn(showGroupLabels3D); group += groupStride) {
            m_canvas.addText({ChartObject::groupLabel3D, ChartElement::all, group}, m_groupStyle,
                m_groupStyle.shortened(m_data.getGroupName(group), m_groupWidth, groupCut),
                project({getX(group), 0, 0})
                    + ChartPoint {0, m_groupStyle.height() * (isSlanted && !m_isSurface ? 0.3 : 0.7)},
                isSlanted ? ChartPoint {1, 0.3} : ChartPoint {0.8, 0}, isSlanted ? 45 : 0);
        }
        // Runs from the near corner to the back, to the right and up the page, so its y is
        // negative.
        const ChartPoint side = project({1, 0, 1}) - corner;
        // Crowded means that the edge climbs less than one text height per series, so level names
        // would overlap; they are then turned.
        const bool areCrowded = -side.y < m_seriesStyle.height() * m_data.seriesCount;
        // The stride goes by the length along the edge: with side (90, -120), which is 150 long,
        // 20 series with text 12 high give 1 + 240 / 150, cut to 2.
        const int seriesStride = getStride(m_seriesStyle.height(), std::hypot(side.x, side.y), m_data.seriesCount);
        const ChartTextStyle::Cut seriesCut = chooseCut(
            m_seriesStyle, m_seriesWidth, m_data.seriesCount, [&](int series) { return m_data.getSeriesName(series); });
        for (int series = 0; series < m_data.seriesCount && m_graph.isOn(showSeriesLabels3D); series += seriesStride) {
            m_canvas.addText({ChartObject::seriesLabel3D, series}, m_seriesStyle,
                m_seriesStyle.shortened(m_data.getSeriesName(series), m_seriesWidth, seriesCut),
                project({1, 0, getZ(series)})
                    + (m_isSurface ? ChartPoint {2 * textGap, 0} : ChartPoint {textGap, textGap / 2}),
                {0, 0.3}, areCrowded ? 325 : 0);
        }
    }

    // --- Walls
    void addWalls()
    {
        const auto addWall = [&](std::initializer_list<Point3D> corners, double light) {
            m_canvas.add({.element = ChartObject::wall,
                .outline = project(corners),
                .fill = ChartCanvas::wallFill.shaded(light),
                .stroke = ChartCanvas::majorLine});
        };
        // The back wall, the left wall and the floor meet in the hidden corner, so none of them
        // covers data. The differing light keeps them apart.
        addWall({{0, 0, 1}, {1, 0, 1}, {1, 1, 1}, {0, 1, 1}}, 1);
        addWall({{0, 0, 0}, {0, 0, 1}, {0, 1, 1}, {0, 1, 0}}, 0.96);
        addWall({{0, 0, 0}, {1, 0, 0}, {1, 0, 1}, {0, 0, 1}}, 0.91);

        constexpr ChartStroke gridLine {0xBEBEBE, 8};
        // Seen from the front right, the back wall appears on the right; the attribute for the
        // right wall therefore governs the lines at z = 1.
        const auto addGridLine = [&](ChartAttribute wall, std::size_t axis, Point3D from, Point3D to) {
            if (m_graph.get(wall).integer(axis))
                m_canvas.addLine(project({from, to}), gridLine);
        };
        for (const double tick : m_scale.ticks) {
            // The same height on both walls makes the two lines meet in the corner.
            const double y = getY(tick);
            addGridLine(leftWallGrid3D, chartAxis3D::value, {0, y, 0}, {0, y, 1});
            addGridLine(rightWallGrid3D, chartAxis3D::value, {0, y, 1}, {1, y, 1});
        }
        constexpr int mostLines = 40;
        // Starts at 1 because the line at 0 is the wall's own edge. The step keeps the lines below
        // 40: 39 groups give 38 lines, 100 groups take every third and give 33.
        for (int group = 1; group < m_data.groupCount; group += 1 + m_data.groupCount / mostLines) {
            // With risers the lines run between the slots, at 0.25, 0.5 and 0.75 for four groups;
            // on a surface they run through the values.
            const double x = m_isSurface ? getX(group) : 1.0 * group / m_data.groupCount;
            addGridLine(floorGrid3D, chartAxis3D::group, {x, 0, 0}, {x, 0, 1});
            addGridLine(rightWallGrid3D, chartAxis3D::group, {x, 0, 1}, {x, 1, 1});
        }
        for (int series = 1; series < m_data.seriesCount; series += 1 + m_data.seriesCount / mostLines) {
            const double z = m_isSurface ? getZ(series) : 1.0 * series / m_data.seriesCount;
            addGridLine(floorGrid3D, chartAxis3D::series, {0, 0, z}, {1, 0, z});
            addGridLine(leftWallGrid3D, chartAxis3D::series, {0, 0, z}, {0, 1, z});
        }
        // One path down the front left edge, along the front and back along the right, the three
        // edges that carry labels.
        m_canvas.addLine(
            project({{0, 1, 0}, {0, 0, 0}, {1, 0, 0}, {1, 0, 1}}), ChartCanvas::axisLine, ChartObject::groupAxis);
    }

    // --- Data
    // Returns the ground plan of a riser, from -1 to 1, anticlockwise as seen from above.
    ChartOutline getGroundPlan() const
    {
        // Called while the fields are being initialised, before m_isSurface has its value, so it
        // may read only fields declared above m_groundPlan.
        const int shape = m_canvas.type.minor;
        if (shape != ChartType::octagons && shape != ChartType::cutCorners)
            return {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
        // Half the length of an uncut side. With 0.41 the straight sides are 0.82 long and the
        // slanted ones 0.59 times the root of 2, about 0.83, so the octagon is nearly regular;
        // 0.72 only trims the corners.
        const double c = shape == ChartType::octagons ? 0.41 : 0.72;
        return {{-c, -1}, {c, -1}, {1, -c}, {1, c}, {c, 1}, {-c, 1}, {-1, c}, {-1, -c}};
    }

    // A face whose corners run anticlockwise from outside is seen when they still do on the page.
    void addFace(ChartElement element, ChartOutline face, ChartFill fill)
    {
        // Twice the signed area. As y grows downwards, an anticlockwise face comes out negative:
        // the unit square (0,0), (0,1), (1,1), (1,0) gives -2. Faces seen edge-on or shrunk to a
        // point give about 0 and are left out. Since risers are convex, their remaining faces
        // never cover each other and need no order.
        double turning = 0;
        for (std::size_t i = 0; i < face.size(); ++i)
            turning += face[i].x * face[(i + 1) % face.size()].y - face[i].y * face[(i + 1) % face.size()].x;
        if (turning < -1e-6)
            m_canvas.addArea(element, std::move(face), fill);
    }

    void addRiser(int series, int group)
    {
        const std::optional<double> value = m_data.getValue(series, group);
        if (!value)
            return;
        const ChartElement element {ChartObject::riser, series, group};
        const ChartFill fill = m_canvas.getFill(series, group);
        const Point3D end = getPoint(series, group);
        // A pyramid shrinks to a point at its value and keeps its full size at zero.
        const double endSize = m_canvas.type.minor == ChartType::pyramids ? 0 : 1;
        // The end is the side at the value, the other side stands at zero. For a negative value
        // the end is the lower one, so the riser hangs from zero and a pyramid points down, while
        // top stays above bottom and the faces keep their direction.
        const auto at = [&](ChartPoint plan, bool isTop) {
            const bool isEnd = isTop == (*value >= 0);
            // The plan is 2 wide, hence the half: four groups with a share of 0.45 give risers
            // 0.1125 wide in slots of 0.25.
            const ChartPoint offset = plan * ((isEnd ? endSize : 1) / 2);
            // A single series counts as two here, or its risers would be stretched over the depth
            // of the whole floor.
            return project({end.x + offset.x * m_view.groupShare / m_data.groupCount, isEnd ? end.y : getY(0),
                end.z + offset.y * m_view.seriesShare / std::max(m_data.seriesCount, 2)});
        };
        ChartOutline top;
        for (std::size_t i = 0; i < m_groundPlan.size(); ++i) {
            const ChartPoint from = m_groundPlan[i], to = m_groundPlan[(i + 1) % m_groundPlan.size()];
            const ChartPoint edge = to - from;
            // Light depends on where the side faces: the front edge runs along x and gets 1, the
            // right side 0.72, and the cut corner between them about 0.92.
            const double light = 0.72 + 0.28 * edge.x / std::hypot(edge.x, edge.y);
            addFace(element, {at(from, false), at(to, false), at(to, true), at(from, true)}, fill.shaded(light));
            top.push_back(at(from, true));
        }
        // For a pyramid above zero the corners coincide, and addFace drops the top.
        addFace(element, std::move(top), fill.shaded(1.25));
    }

    // Adds the piece of surface between a value and its neighbours to the right and behind. The surface is one body,
    // so its colour shows the height.
    void addPatch(int series, int group)
    {
        // The last series and the last group have no neighbour: 3 series by 4 groups give 2 by 3
        // patches.
        if (series + 1 == m_data.seriesCount || group + 1 == m_data.groupCount)
            return;
        // All four corners must have a value, so one gap inside the surface removes the four
        // patches round it.
        for (const auto& [s, g] :
            {std::pair(series, group), {series, group + 1}, {series + 1, group}, {series + 1, group + 1}}) {
            if (!isPartOfSurface(s, g))
                return;
        }
        // Front left, front right, back right, back left.
        const Point3D a = getPoint(series, group), b = getPoint(series, group + 1);
        const Point3D c = getPoint(series + 1, group + 1), d = getPoint(series + 1, group);
        const ChartElement element {ChartObject::area, series, group};
        if (m_canvas.type.minor == ChartType::honeycomb) {
            const auto addWall = [&](Point3D from, Point3D to, double light) {
                m_canvas.addArea(element, project({from, to, {to.x, getY(0), to.z}, {from.x, getY(0), from.z}}),
                    m_canvas.getPaletteFill(0).shaded(light), ChartCanvas::Edge::white);
            };
            // Back, left, right, front: the cells are open at the top, so the nearer walls must
            // come later to cover the farther ones.
            addWall(d, c, 1.3);
            addWall(a, d, 0.85);
            addWall(b, c, 0.85);
            addWall(a, b, 1.3);
            return;
        }
        // The mean height as a share of the scale. The light falls from 1.75 at the bottom through
        // 1.275 in the middle to 0.8 at the top.
        const double height = (a.y + b.y + c.y + d.y) / 4;
        m_canvas.addArea(element, project({a, b, c, d}), m_canvas.getPaletteFill(0).shaded(1.75 - 0.95 * height),
            ChartCanvas::Edge::white);
    }

    void addSides()
    {
        // The front side follows the first series, the right side the last group. Each function
        // turns a running number into a series and a group.
        addSide(m_data.groupCount, 0.9, [](int group) { return std::pair(0, group); });
        addSide(m_data.seriesCount, 0.65, [&](int series) { return std::pair(series, m_data.groupCount - 1); });
    }

    // Missing values leave gaps between the pieces of a side.
    template <typename ToCell>
    void addSide(int count, double light, ToCell toCell)
    {
        ChartOutline top;
        ChartOutline floor;
        // Runs one step past the end so that the last piece is closed like the others. That step
        // names a cell outside the data, which the test of i keeps from being read.
        for (int i = 0; i <= count; ++i) {
            const auto [series, group] = toCell(i);
            if (i < count && isPartOfSurface(series, group)) {
                const Point3D point = getPoint(series, group);
                top.push_back(project(point));
                floor.push_back(project({point.x, getY(0), point.z}));
                continue;
            }
            // A piece needs two points: of five values with the second missing, the first alone
            // draws nothing and the last three make one piece.
            if (top.size() > 1)
                m_canvas.addArea(ChartObject::area, joinBackwards(std::move(top), floor),
                    m_canvas.getPaletteFill(0).shaded(light), ChartCanvas::Edge::white);
            // Also brings top back to a known empty state after the move.
            top.clear();
            floor.clear();
        }
    }

    void addValuePoints()
    {
        for (int series = 0; series < m_data.seriesCount; ++series) {
            for (int group = 0; group < m_data.groupCount; ++group) {
                const std::optional<double> value = m_data.getValue(series, group);
                // Gaps get no label, even where the surface draws them as zero.
                if (!value)
                    continue;
                const ChartPoint point = project(getPoint(series, group));
                // A patch belongs to four values, so each value on a surface gets its own small
                // square to point at. Risers do without.
                if (m_isSurface)
                    m_canvas.addHitArea(
                        {ChartObject::marker3D, series, group}, moved(ChartBox {}.inset(-textGap).corners(), point));
                m_canvas.addDataLabel({series, group, *value, point - ChartPoint {0, textGap / 2}, chartAlign::bottom});
            }
        }
    }

    ChartCanvas& m_canvas;
    const ChartGraph& m_graph;
    const ChartSeries& m_data;
    const View& m_view;
    // Fields are initialised in the order of declaration, so these must stay below m_view.
    const ChartPoint m_turn = getDirection(m_view.turn);
    const ChartPoint m_rise = getDirection(m_view.rise);
    const ChartOutline m_groundPlan = getGroundPlan();
    const bool m_isSurface; // it needs two series and two groups; less is shown as risers
    const ChartTextStyle m_groupStyle;
    const ChartTextStyle m_seriesStyle;
    const ChartTextStyle m_valueStyle;
    ChartNumberFormat m_format;
    ChartScale m_scale;
    // The page position of the cube's centre; m_size holds the scales across and down. Both are
    // set only by fitInto.
    ChartPoint m_origin;
    ChartPoint m_size;
    bool m_hasLabels = false;
    // Limits for the names, set by takeLabelRoom; they stay 0 when there is no room for labels.
    double m_groupWidth = 0;
    double m_seriesWidth = 0;
};

} // namespace

// The object lives for this one statement, long enough for the references it holds to the canvas.
void plotThreeD(ChartCanvas& canvas, ChartBox room) { ThreeDPlot(canvas, room).add(); }
