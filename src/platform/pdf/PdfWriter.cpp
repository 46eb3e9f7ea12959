/*
 * Draws onto the pages of a PDF and writes its page tree, information and catalog. A drawing call
 * computes its bounds in device units, asks prepare() for the clip and mix, and then passes
 * shapes, images or glyphs to the content of the page. Images and patterns that a page uses are
 * collected in sets, from which endPage() writes its resources. Drawing takes effect between
 * startPage() and endPage(), and finish() comes last, because the root and the fonts can't be
 * written before the pages are known.
 */
#include "platform/pdf/PdfWriter.h"

#include "platform/pdf/PdfGlyphs.h"
#include "platform/pdf/PdfImages.h"

#include <ctime>
#include <numeric>
#include <set>

namespace plat {

namespace {

// Pages hang on the branches of a tree of two levels, so that a reader needn't load them all to find one.
constexpr std::size_t pagesPerBranch = 128;

// One object is both the surface to draw on and the writer that controls the pages, so both sides
// share the page's state directly.
class PdfSurface final : public Surface, public PdfWriter {
public:
    PdfSurface(const SurfaceInfo& info, Sink sink)
        : Surface(info)
        , m_file(std::move(sink))
        , m_content(info)
    {
    }

    Surface& getSurface() override { return *this; }
    void startPage() override;
    bool endPage() override;
    bool finish(const PdfInformation&) override;

    void drawPath(const Path&, const Pen*, const Brush*) override;
    void drawBitmap(const Bitmap&, const Rect& source, const Rect& target, Smooth) override;
    bool drawKnownBitmap(const Bitmap&, const Rect& target, Smooth) override;
    bool drawFile(std::span<const std::byte>, Size, const Transform& upright, const Rect& target) override;
    void drawGlyphs(Point, const GlyphRun&, const Rect* clip) override;

private:
    bool prepare(const Bounds&, const Rect* limit = nullptr);
    void fill(const Path&, const Transform&, const Brush&, Bounds);
    void fillBox(const Bounds&, const Transform&, Colour);
    void drawImage(PdfObject, const BitmapPlace&, const Transform& upright = {});
    PdfObject findPattern(const Bitmap&);
    void addResources(PdfText& page) const;
    void endBranch();
    PdfObject writeInformation(const PdfInformation&);

    // Must stay the first of these members: the fonts, the images and the two reserved objects are
    // made from it, and members are built in the order of their declaration.
    PdfFile m_file;
    PdfFonts m_fonts {m_file};
    PdfImages m_images {m_file};
    PdfContent m_content;
    std::map<PdfObject, PdfObject> m_patterns; // by image

    bool m_isOnPage = false;
    // What the page has drawn so far, emptied by startPage(). As these are sets, a picture that is
    // drawn twice is still listed once.
    std::set<PdfObject> m_pageImages;
    std::set<PdfObject> m_pagePatterns;

    // Reserved from the start, because pages and branches refer to these two long before finish()
    // writes them.
    const PdfObject m_root = m_file.reserve();
    const PdfObject m_fontNames = m_file.reserve();
    std::vector<PdfObject> m_branches;
    PdfText m_branchPages; // of the last branch
    std::size_t m_pageCount = 0;
};

// --- Drawing

bool PdfSurface::prepare(const Bounds& bounds, const Rect* limit)
{
    // Drawing outside a page is dropped here. On false a caller must paint nothing, as neither the
    // clip nor the mix has been set for it.
    if (!m_isOnPage || !m_content.clipFor(bounds, m_state.clip, limit))
        return false;
    m_content.setMix(m_state.mix);
    return true;
}

void PdfSurface::drawPath(const Path& path, const Pen* pen, const Brush* brush)
{
    if (path.points.empty())
        return;
    const Transform transform = getDeviceTransform().then({.dx = 0.5, .dy = 0.5}); // from middles of pixels to corners
    const Bounds bounds = boundsOf(path.points, transform);
    // The filling comes before the line, so that the line covers its edge.
    if (brush && brush->style != BrushStyle::hollow && prepare(bounds))
        fill(path, transform, *brush, bounds);
    if (!pen || pen->style == PenStyle::none)
        return;

    constexpr double longestMitre = 5; // in line widths, at the default mitre limit
    const Stroke stroke = describeStroke(*pen, transform, getInfo());
    // Half of a line lies outside the path, and square ends reach a little further, so one width
    // suffices for other corners. A sharp corner with a line of 4 units reaches up to 20.
    const double reach = stroke.width * (stroke.corner == PenCorner::sharp ? longestMitre : 1);
    if (!prepare({bounds.left - reach, bounds.top - reach, bounds.right + reach, bounds.bottom + reach}))
        return;
    // A stroke without dashes goes underneath, which shows the background in the gaps.
    if (stroke.dashCount > 0 && m_state.opaque)
        m_content.stroke(path, transform, {stroke.width, stroke.end, stroke.corner}, m_state.background);
    m_content.stroke(path, transform, stroke, pen->colour);
}

// The caller must have called prepare() for these bounds.
void PdfSurface::fill(const Path& path, const Transform& transform, const Brush& brush, Bounds bounds)
{
    if (brush.style == BrushStyle::solid) {
        m_content.fill(path, transform, brush.colour);
    } else if (brush.style == BrushStyle::hatched) {
        if (m_state.opaque)
            m_content.fill(path, transform, m_state.background);
        const SurfaceInfo& info = getInfo();
        // Hatching is drawn line by line, so bounds far beyond the sheet would cost lines that
        // nobody sees. The sheet begins at minus the printable offset: with an offset of 100 and a
        // width of 4960, a shape from -5000 to 90000 is hatched from -100 to 4960.
        bounds = {std::max<double>(bounds.left, -info.printableOffset.x),
            std::max<double>(bounds.top, -info.printableOffset.y),
            std::min<double>(bounds.right, info.physicalSize.width),
            std::min<double>(bounds.bottom, info.physicalSize.height)};
        if (bounds.left < bounds.right && bounds.top < bounds.bottom)
            m_content.strokeInside(path, transform, describeHatch(brush.hatch, bounds, info), brush.colour);
    } else if (brush.pattern && !brush.pattern->isEmpty()) {
        // insert() returns the entry whether or not it is new, so this both lists the pattern for
        // the page and passes it on.
        m_content.fillWithPattern(path, transform, *m_pagePatterns.insert(findPattern(*brush.pattern)).first);
    }
}

// Doesn't call prepare(), so the caller must have done so for an area that contains the box.
void PdfSurface::fillBox(const Bounds& box, const Transform& transform, Colour colour)
{
    Path& path = startPath();
    path.addRectangle(box.left, box.top, box.right, box.bottom);
    m_content.fill(path, transform, colour);
}

PdfObject PdfSurface::findPattern(const Bitmap& bitmap)
{
    // Equal bitmaps lead to the same image here, and so share a pattern too.
    const PdfObject image = m_images.find(bitmap, {0, 0, bitmap.width, bitmap.height}, Smooth::no);
    PdfObject& pattern = m_patterns[image];
    if (pattern != PdfObject::none)
        return pattern;
    PdfText entries;
    // The steps equal the size, so the tiles touch without gaps. A pattern's matrix leads to the
    // page's own coordinates and ignores the transform in force, hence the page transform is
    // included. The flip keeps the tile upright: its first row, at y = height, lands at -height,
    // which the repetition also puts at 0.
    entries << "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 " << bitmap.width << bitmap.height << "]/XStep "
            << bitmap.width << "/YStep " << bitmap.height << "/Matrix["
            << Transform {.yy = -1}.then(m_content.getPageTransform()) << "]/Resources<</XObject<</Tile " << image
            << ">>>>";
    PdfText tile;
    // The image has the name Tile in the pattern's own resources, so the page needn't list it.
    tile << bitmap.width << "0 0 " << bitmap.height << "0 0 cm/Tile Do";
    return pattern = m_file.addStream(entries.view(), tile.view(), PdfFile::Compression::none);
}

// An image fills the unit square, with its first row at y = 1.
static Transform getImageTransform(const BitmapPlace& place, const Transform& upright = {})
{
    // Read from first to last: turn the first row to y = 0, apply `upright` within the unit
    // square, stretch to pixels, then go to the device. For a part of 200 x 100 the point (0, 1)
    // becomes pixel (0, 0), and (1, 0) becomes (200, 100).
    const Transform downwards {.yy = -1, .dy = 1};
    return downwards.then(upright)
        .then({.xx = 0.0 + place.part.width(), .yy = 0.0 + place.part.height()})
        .then(place.toDevice);
}

void PdfSurface::drawBitmap(const Bitmap& bitmap, const Rect& source, const Rect& target, Smooth smooth)
{
    std::optional<BitmapPlace> place = placeBitmap(bitmap, source, target, getDeviceTransform());
    // Tested before the image is looked up, so a picture that is out of sight isn't written to the
    // file.
    if (!place || !prepare(boundsOf(Bounds {0, 0, 1, 1}, getImageTransform(*place))))
        return;
    constexpr int nextPixel = 1; // counts where a picture is smoothed
    // Has to happen before find(), which stores just the part that is left. drawImage() then calls
    // prepare() again for the smaller place.
    narrowToClip(*place, m_state.clip, nextPixel); // Whoever cuts a picture believes the rest gone.
    drawImage(m_images.find(bitmap, place->part, smooth), *place);
}

// The result says whether the image was known, not whether something was painted. The key contains
// the part, so a picture that drawBitmap() stored narrowed isn't found here.
bool PdfSurface::drawKnownBitmap(const Bitmap& bitmap, const Rect& target, Smooth smooth)
{
    const Rect whole {0, 0, bitmap.width, bitmap.height};
    const PdfObject image = m_images.findKnown(bitmap, whole, smooth);
    if (image == PdfObject::none)
        return false;
    if (const std::optional<BitmapPlace> place = placeBitmap(bitmap, whole, target, getDeviceTransform()))
        drawImage(image, *place);
    return true;
}

bool PdfSurface::drawFile(std::span<const std::byte> file, Size pixels, const Transform& upright, const Rect& target)
{
    const PdfObject image = m_images.findFile(file, pixels);
    if (image == PdfObject::none)
        return false;
    // A bitmap with a size but no pixels is enough to compute the place, so the file needn't be
    // decoded.
    const Bitmap size {.width = pixels.width, .height = pixels.height};
    if (const std::optional<BitmapPlace> place =
            placeBitmap(size, {0, 0, pixels.width, pixels.height}, target, getDeviceTransform()))
        drawImage(image, *place, upright);
    return true;
}

void PdfSurface::drawImage(PdfObject image, const BitmapPlace& place, const Transform& upright)
{
    const Transform transform = getImageTransform(place, upright);
    // The image is listed after prepare() has agreed, so the page's resources don't name a picture
    // that it doesn't show.
    if (prepare(boundsOf(Bounds {0, 0, 1, 1}, transform)))
        m_content.drawImage(*m_pageImages.insert(image).first, transform);
}

void PdfSurface::drawGlyphs(Point position, const GlyphRun& run, const Rect* clip)
{
    if (!m_state.font || run.glyphs.empty())
        return;
    Rect limit;
    if (clip) {
        const Transform transform = getDeviceTransform();
        // Once rotated or skewed, the rectangle is no longer upright on the device and can't be
        // given as a limit. It then becomes part of the clip for one nested call, which gets no
        // rectangle and so doesn't come here again.
        if (transform.xy != 0 || transform.yx != 0) {
            save();
            intersectClip(*clip);
            drawGlyphs(position, run, nullptr);
            return restore();
        }
        const Bounds bounds =
            boundsOf(Bounds {0.0 + clip->left, 0.0 + clip->top, 0.0 + clip->right, 0.0 + clip->bottom}, transform);
        // Converting a double that doesn't fit into 32 bits is undefined, so the value is held to
        // a range that fits.
        auto toUnit = [](double value) { return static_cast<std::int32_t>(std::clamp(value, -1e9, 1e9)); };
        // Rounding may put right-aligned text one unit beyond its field, which is not worth a clip.
        limit = {toUnit(bounds.left), toUnit(bounds.top), toUnit(bounds.right) + 1, toUnit(bounds.bottom)};
    }

    auto width = static_cast<double>(std::accumulate(run.advances.begin(), run.advances.end(), std::int64_t {0}));
    const FontMetrics& metrics = m_state.font->getMetrics();
    // The baseline is at y = 0 and y grows downwards, so the ascent is negative.
    const Bounds cell {0, 0.0 - metrics.ascent, width, 0.0 + metrics.descent};
    const Transform frame = getTextFrame(*this, position, width);
    // The limit goes in just when there is a clip; without one it is an empty rectangle.
    if (!prepare(boundsOf(cell, frame), clip ? &limit : nullptr))
        return;

    // The order decides what covers what: background, glyphs, then bars. The boxes use the frame
    // of the text and so turn with it.
    if (m_state.opaque)
        fillBox(cell, frame, m_state.background);
    writeGlyphs(m_content, m_fonts, m_state, frame, run);
    TextBars bars = getTextBars(*m_state.font, width);
    for (const Bounds& bar : std::span(bars.bars).first(bars.count))
        fillBox(bar, frame, m_state.textColour);
}

// --- Pages

void PdfSurface::startPage()
{
    m_content.start();
    m_pageImages.clear();
    m_pagePatterns.clear();
    m_isOnPage = true;
}

void PdfSurface::addResources(PdfText& page) const
{
    // Leaves out a kind that the page doesn't use.
    auto addNames = [&](std::string_view kind, const std::set<PdfObject>& objects) {
        if (objects.empty())
            return;
        page << kind << "<<";
        for (const PdfObject object : objects)
            page.addName(object) << object;
        page << ">>";
    };
    // The pages share one object with the fonts, which finish() fills in. So a page can be written
    // while later ones still add fonts.
    page << "/Resources<</Font " << m_fontNames;
    addNames("/XObject", m_pageImages);
    addNames("/Pattern", m_pagePatterns);
    if (m_content.usesBlending()) {
        page << "/ExtGState<</Normal<</BM/Normal>>/Darken<</BM/Darken>>/Lighten<</BM/Lighten>>"
                "/Difference<</BM/Difference>>>>";
    }
    page << ">>";
}

bool PdfSurface::endPage()
{
    // Returns false if no page is open, so a second call in a row does no harm.
    if (!std::exchange(m_isOnPage, false))
        return false;
    // Pages 0, 128 and 256 begin a branch. endBranch() must run before the new one is added and
    // before the page is counted, since it takes the last branch and the count as they stand.
    if (m_pageCount % pagesPerBranch == 0) {
        endBranch();
        m_branches.push_back(m_file.reserve());
    }
    const double scale = m_content.getPageTransform().xx;
    PdfText sheet;
    sheet << "0 0 " << getInfo().physicalSize.width * scale << getInfo().physicalSize.height * scale;

    PdfText page;
    page << "<</Type/Page/Parent " << m_branches.back() << "/MediaBox[" << sheet.view() << "]/Contents[";
    // Whether colours blend is known only once the page is drawn, so the white sheet is a stream
    // of its own ahead of the content. A reader joins the two, and `0 g` returns to black, with
    // which the content would start otherwise.
    if (m_content.usesBlending()) // a page starts out transparent, but colours must blend with white paper
        page << m_file.addStream("", (sheet << "re 1 g f 0 g\n").view(), PdfFile::Compression::none);
    page << m_file.addStream("", m_content.finish(), PdfFile::Compression::fast) << "]";
    addResources(page);
    m_branchPages << m_file.add((page << ">>").view());
    ++m_pageCount;
    return !m_file.hasFailed();
}

void PdfSurface::endBranch()
{
    if (m_branches.empty())
        return;
    PdfText branch;
    // Earlier branches are full, so the rest belongs to this one: of 300 pages, the third branch
    // has 300 - 2 * 128 = 44.
    branch << "<</Type/Pages/Parent " << m_root << "/Count " << m_pageCount - (m_branches.size() - 1) * pagesPerBranch
           << "/Kids[" << m_branchPages.view() << "]>>";
    m_file.write(m_branches.back(), branch.view());
    m_branchPages.clear();
}

PdfObject PdfSurface::writeInformation(const PdfInformation& information)
{
    PdfText entries;
    // Empty entries are left out. The mark U+FEFF in front tells readers that the text is UTF-16.
    auto add = [&](std::string_view name, const std::u16string& text) {
        if (!text.empty())
            (entries << name).addHex(u'\uFEFF' + text);
    };
    const std::time_t now = std::time(nullptr);
    std::tm parts {};
    char date[32] = {};
    // gmtime_r gives UTC, which the Z at the end declares.
    std::strftime(date, sizeof date, "D:%Y%m%d%H%M%SZ", gmtime_r(&now, &parts));
    entries << "<</Producer(Mobelux)/CreationDate(" << date << ")";
    add("/Title", information.title);
    add("/Author", information.author);
    add("/Subject", information.subject);
    add("/Keywords", information.keywords);
    return m_file.add((entries << ">>").view());
}

bool PdfSurface::finish(const PdfInformation& information)
{
    // A PDF needs at least one page, so an empty document gets a blank one.
    if (m_pageCount == 0 && !m_isOnPage)
        startPage();
    // The result isn't needed: false may just mean that the last page was closed before, and a
    // failure of the file is reported at the end.
    endPage();
    endBranch();
    // Comes after the last page, when no more glyphs can be added to the fonts.
    m_fonts.finish(m_fontNames);

    PdfText root;
    root << "<</Type/Pages/Count " << m_pageCount << "/Kids[";
    for (const PdfObject branch : m_branches)
        root << branch;
    m_file.write(m_root, (root << "]>>").view());
    const PdfObject catalog = m_file.add((PdfText() << "<</Type/Catalog/Pages " << m_root << ">>").view());
    // The information is written while the arguments are evaluated, so it is in the file before
    // finish() closes it.
    m_file.finish(catalog, writeInformation(information));
    return !m_file.hasFailed();
}

} // namespace

std::unique_ptr<PdfWriter> PdfWriter::create(const SurfaceInfo& info, Sink sink)
{
    return std::make_unique<PdfSurface>(info, std::move(sink));
}

} // namespace plat
