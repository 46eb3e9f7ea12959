/*
 * Turns the bytes of a picture file into an object that can be measured, unpacked and drawn.
 * Loading finds the format and size and copies the bytes; pixels are decoded when needed and go
 * into one store shared by all pictures, which drops the least recently used above a limit.
 * Drawing tries the cheap ways first: playing a metafile, handing over the file, naming a bitmap
 * decoded earlier, and then the pixels, where a large indexed scan may need just its visible rows.
 * A picture's decoding lock is taken before the store's mutex, not the other way round.
 */
#include "platform/pictures/Picture.h"

#include "platform/drawing/Painting.h"
#include "platform/pictures/Codecs.h"
#include "platform/pictures/ConvertedPictures.h"
#include "platform/pictures/Metafile.h"
#include "platform/pictures/PackedBitmap.h"
#include "platform/pictures/PictureLimits.h"
#include "platform/threads/JobLimit.h"

#include <list>

namespace plat {

static constexpr double metricPerInch = 2540;
static constexpr double twipsPerInch = 1440;
// 131,072 pixels, such as 362 x 362; unpacked at four bytes each they take 512 KiB.
static constexpr std::int64_t mostLogoPixels = 128 << 10;
// At four bytes a pixel such a scan takes 64 MiB, so four of them fill the 256 MiB of KeptPixels.
static constexpr std::int64_t largeScan = 16 << 20; // only a few of them could be kept unpacked

// In one form or both.
struct Pixels {
    std::shared_ptr<const Bitmap> bitmap; // empty when they are damaged
    std::shared_ptr<const PackedBitmap> indexed;
    std::shared_ptr<const Bitmap> rows; // of the indexed ones, those that were drawn last
    // The row of the whole picture with which rows begins; their number is rows->height.
    std::int32_t firstRow = 0;

    // A damaged picture holds a Bitmap without pixels and doesn't count as empty here, so the
    // failure is remembered. The rows needn't be asked for, as getRows stores them together with
    // the indexed form.
    bool isEmpty() const { return !bitmap && !indexed; }
    std::size_t getSize() const
    {
        auto sizeOf = [](const auto& form) { return form ? std::span(form->pixels).size_bytes() : 0; };
        return sizeOf(bitmap) + sizeOf(rows) + (indexed ? indexed->bits.size() : 0);
    }
};

// The decoding mutex guards known and keeps two threads from decoding the same picture twice. The
// mutex of KeptPixels guards pixels and place.
struct Picture::Content {
    std::shared_ptr<const Bitmap> getRows(std::shared_ptr<const PackedBitmap>, std::int32_t top, std::int32_t bottom);

    PictureFormat format = PictureFormat::none;
    std::shared_ptr<const std::vector<std::byte>> bytes; // of what isn't a metafile
    std::optional<Metafile> metafile;
    Bitmap size; // without pixels
    // Not recursive: getBitmap, getIndexed and getRows each take it themselves, so their callers
    // must not hold it.
    std::timed_mutex decoding;
    Bitmap known; // without pixels; what was found out when they were first decoded, with an identity that they keep
    // These two belong to KeptPixels.
    Pixels pixels;
    // Valid only while pixels isn't empty. Splicing moves the entry within the list without
    // invalidating it.
    std::list<Content*>::iterator place;
};

// The pixels of all pictures that were decoded last. The last ones stay even if they are too many.
class Picture::KeptPixels {
public:
    static KeptPixels& get()
    {
        static KeptPixels& kept = *new KeptPixels; // for pictures that are destroyed at the end of the process
        return kept;
    }

    // Returns shared pointers, so the caller's pixels survive even if another thread makes the
    // store drop them right afterwards. The caller holds the decoding lock of the content, as
    // known may be written here.
    Pixels find(Content& content)
    {
        const std::scoped_lock lock(m_mutex);
        if (!content.pixels.isEmpty()) {
            m_recent.splice(m_recent.begin(), m_recent, content.place);
            return content.pixels;
        }
        // The same file may stand in many objects.
        const auto twin = content.bytes ? m_byBytes.find(getKey(content)) : m_byBytes.end();
        if (twin == m_byBytes.end())
            return {};
        // The pixels are lent from the twin; the content gets no entry of its own here, and m_size
        // stays as it is.
        const Content& other = *twin->second;
        // With the twin's identity, both objects count as the same bitmap for a surface. The
        // twin's known is complete by now, because getBitmap fills it before it adds the bitmap.
        if (other.pixels.bitmap)
            content.known = other.known;
        m_recent.splice(m_recent.begin(), m_recent, other.place);
        return other.pixels;
    }
    // Replaces all forms at once, so callers pass what find gave them plus the new form. The
    // pixels must not be empty: remove would then skip the content and leave its pointer in the
    // list.
    void add(Content& content, Pixels pixels)
    {
        constexpr std::size_t largestSize = 256 << 20;
        const std::scoped_lock lock(m_mutex);
        if (content.pixels.isEmpty()) { // This comes first, as it needs memory.
            // The node is allocated in a list of its own, so the splice below can't fail. If
            // memory runs out here or in the map, the store is unchanged.
            std::list<Content*> entry {&content};
            // Keeps the entry of a twin that is already there.
            if (content.bytes)
                m_byBytes.try_emplace(getKey(content), &content);
            m_recent.splice(m_recent.begin(), entry);
            content.place = m_recent.begin();
        }
        // The difference may wrap around when the new pixels are smaller, but the unsigned sum is
        // still right: 100 + (10 - 40) gives 70. This happens when fewer rows replace others.
        m_size += pixels.getSize() - content.pixels.getSize();
        content.pixels = std::move(pixels);
        // One entry may exceed the limit alone: 9000 x 9000 pixels take 309 MiB and stay until
        // another picture is added.
        while (m_size > largestSize && m_recent.size() > 1)
            drop(*m_recent.back());
    }
    void remove(Content& content)
    {
        const std::scoped_lock lock(m_mutex);
        if (!content.pixels.isEmpty())
            drop(content);
    }

private:
    // A view into the content's own bytes, which must therefore outlive the entry in the map.
    // Whole files are compared, so different files can't be confused.
    static std::string_view getKey(const Content& content)
    {
        return {reinterpret_cast<const char*>(content.bytes->data()), content.bytes->size()};
    }
    // The caller holds m_mutex and has checked that there are pixels. The size is subtracted
    // before they are cleared, or m_size would never shrink.
    void drop(Content& content)
    {
        m_size -= content.pixels.getSize();
        content.pixels = {};
        m_recent.erase(content.place);
        // The entry may belong to a twin that was added earlier, and then has to stay.
        if (const auto known = content.bytes ? m_byBytes.find(getKey(content)) : m_byBytes.end();
            known != m_byBytes.end() && known->second == &content)
            m_byBytes.erase(known);
    }

    // Guards the members below and also pixels and place of every Content.
    std::mutex m_mutex;
    std::list<Content*> m_recent; // the last one comes first
    // One of those with the same bytes. A map and no hash table, for which a report could choose its pictures.
    std::map<std::string_view, Content*> m_byBytes;
    std::size_t m_size = 0; // in bytes
};

static bool beginsWith(std::span<const std::byte> bytes, std::string_view mark)
{
    return bytes.size() >= mark.size() && std::memcmp(bytes.data(), mark.data(), mark.size()) == 0;
}

// Told by the first bytes, which doesn't say that the rest is sound.
static PictureFormat findFormat(std::span<const std::byte> bytes)
{
    using namespace std::string_view_literals;
    struct Mark {
        std::string_view bytes;
        PictureFormat format;
    };
    // The suffix sv keeps the zero bytes. As a plain C string, "\x0C\0\0\0" would end after one
    // byte and match far too much.
    static constexpr Mark marks[] = {
        {"BM"sv, PictureFormat::bitmap},
        {"\x0C\0\0\0"sv, PictureFormat::bitmap}, // packed bitmaps begin with the size of their header
        {"\x28\0\0\0"sv, PictureFormat::bitmap},
        {"\x6C\0\0\0"sv, PictureFormat::bitmap},
        {"\x7C\0\0\0"sv, PictureFormat::bitmap},
        {"\xFF\xD8\xFF"sv, PictureFormat::jpeg},
        {"\x89PNG\r\n\x1A\n"sv, PictureFormat::png},
        {"II*\0"sv, PictureFormat::tiff},
        {"MM\0*"sv, PictureFormat::tiff},
        {"GIF8"sv, PictureFormat::gif},
        {"\xD7\xCD\xC6\x9A"sv, PictureFormat::metafile},
        {"\x01\0\x09\0"sv, PictureFormat::metafile},
        {"\x02\0\x09\0"sv, PictureFormat::metafile},
    };
    if (MetafileHeader::fromBytes(bytes))
        return PictureFormat::enhancedMetafile;
    auto mark = std::ranges::find_if(marks, [&](const Mark& mark) { return beginsWith(bytes, mark.bytes); });
    return mark == std::end(marks) ? PictureFormat::none : mark->format;
}

static std::optional<PackedBitmap> readPackedBitmap(std::span<const std::byte> bytes)
{
    return beginsWith(bytes, "BM") ? PackedBitmap::fromFile(bytes) : PackedBitmap::fromBytes(bytes);
}

// Returns nothing for an unknown format, which makes loadAnew refuse such bytes. Metafiles don't
// come here; they are parsed and played instead.
static std::optional<Bitmap> decode(PictureFormat format, std::span<const std::byte> bytes, Decode mode)
{
    switch (format) {
    case PictureFormat::bitmap: {
        std::optional<PackedBitmap> packed = readPackedBitmap(bytes);
        if (!packed)
            return std::nullopt;
        return mode == Decode::sizeOnly ? packed->getSizeAndResolution() : packed->toBitmap();
    }
    case PictureFormat::jpeg:
        return decodeJpeg(bytes, mode);
    case PictureFormat::png:
        return decodePng(bytes, mode);
    case PictureFormat::tiff:
        return decodeTiff(bytes, mode);
    case PictureFormat::gif:
        return decodeGif(bytes, mode);
    case PictureFormat::none:
    case PictureFormat::metafile:
    case PictureFormat::enhancedMetafile:
        break;
    }
    return std::nullopt;
}

Picture::Picture(std::unique_ptr<Content> content)
    : m_content(std::move(content))
{
    // Nobody scans or prints like this; such a number is damaged or means nothing.
    auto isSound = [](double dpi) { return dpi >= 1 && dpi <= 100'000; };
    // If one resolution is unsound, both are replaced, so that pixels stay square. Zero must not
    // get through, since toLength divides by it; NaN fails the comparisons too.
    Bitmap& size = m_content->size;
    if (!isSound(size.horizontalDpi) || !isSound(size.verticalDpi))
        size.horizontalDpi = size.verticalDpi = Bitmap().horizontalDpi;
}

// The store holds plain pointers to the content and views of its bytes, so they must go before
// m_content is destroyed.
Picture::~Picture() { KeptPixels::get().remove(*m_content); }

// A small picture is often a logo, which comes with each report, record and page anew and would be decoded each time.
std::shared_ptr<const Picture> Picture::load(std::span<const std::byte> bytes)
{
    static RecentResults<Picture> logos;
    constexpr std::size_t longestFile = 64 << 10;
    if (bytes.size() > longestFile)
        return loadAnew(bytes);
    if (auto known = logos.find(bytes))
        return known;
    std::shared_ptr<const Picture> loaded = loadAnew(bytes);
    if (loaded && !loaded->getMetafile()) {
        // Multiplied in 64 bits, as a small file can declare a huge picture: 50,000 x 50,000
        // exceeds 32 bits.
        const std::int64_t pixels = std::int64_t {loaded->m_content->size.width} * loaded->m_content->size.height;
        // The size passed on is that of the unpacked pixels, although nothing is decoded yet,
        // because the kept picture may come to hold them.
        if (pixels <= mostLogoPixels)
            logos.add(bytes, {}, loaded, static_cast<std::size_t>(pixels) * sizeof(std::uint32_t));
    }
    return loaded;
}

std::shared_ptr<const Picture> Picture::loadAnew(std::span<const std::byte> bytes)
{
    auto content = std::make_unique<Content>();
    content->format = findFormat(bytes);
    if (content->format == PictureFormat::metafile || content->format == PictureFormat::enhancedMetafile) {
        content->metafile = Metafile::fromBytes(bytes);
        if (!content->metafile)
            return nullptr;
    } else {
        // Damage to the pixels themselves may show only later, when getBitmap returns null.
        std::optional<Bitmap> size = decode(content->format, bytes, Decode::sizeOnly);
        if (!size)
            return nullptr;
        content->size = *size;
        // Copied, so the caller's memory may go after loading. It is shared because a decoded JPEG
        // refers to the same bytes.
        content->bytes = std::make_shared<std::vector<std::byte>>(bytes.begin(), bytes.end());
    }
    return std::shared_ptr<const Picture>(new Picture(std::move(content)));
}

PictureFormat Picture::getFormat() const { return m_content->format; }

std::span<const std::byte> Picture::getBytes() const
{
    return m_content->metafile ? m_content->metafile->getBytes() : std::span(*m_content->bytes);
}

// A JPEG counts only if it needs no turning or mirroring to stand upright.
bool Picture::isPlainFile() const
{
    if (m_content->format != PictureFormat::jpeg)
        return m_content->format == PictureFormat::png;
    const std::optional<StoredJpeg> jpeg = describeJpeg(*m_content->bytes);
    return jpeg && jpeg->upright == Transform();
}

static std::int32_t toLength(double pixels, double dpi, double unitsPerInch)
{
    // 300 pixels at 96 dpi are 3.125 inches, which gives 4500 twips. At least 1, so that a tiny
    // picture doesn't lose its extent.
    return std::max(static_cast<std::int32_t>(std::lround(pixels / dpi * unitsPerInch)), 1);
}

Size Picture::getSizeInTwips() const
{
    if (m_content->metafile) {
        const Size metric = m_content->metafile->getSizeInMetric();
        // 567/1000 stands for 1440/2540, or 0.5669: a width of 21,000 becomes 11,907 twips.
        return {mulDiv(metric.width, 567, 1000), mulDiv(metric.height, 567, 1000)};
    }
    const Bitmap& size = m_content->size;
    return {
        toLength(size.width, size.horizontalDpi, twipsPerInch), toLength(size.height, size.verticalDpi, twipsPerInch)};
}

Size Picture::getSizeInMetric() const
{
    if (m_content->metafile)
        return m_content->metafile->getSizeInMetric();
    const Bitmap& size = m_content->size;
    return {toLength(size.width, size.horizontalDpi, metricPerInch),
        toLength(size.height, size.verticalDpi, metricPerInch)};
}

const Metafile* Picture::getMetafile() const { return m_content->metafile ? &*m_content->metafile : nullptr; }

// Returns a bitmap without pixels. A very large drawing gets fewer dots.
static Bitmap measureAsBitmap(const Metafile& metafile)
{
    constexpr double mostPixels = 8'000'000;
    Bitmap bitmap;
    const Size size = metafile.getSizeInMetric();
    const double width = size.width / metricPerInch;
    const double height = size.height / metricPerInch;
    // The root is the resolution at which the drawing has exactly mostPixels. For 100 x 80 inches
    // it is 31.6 dpi, giving about 3162 x 2530. An area of zero gives infinity, so the default is
    // taken.
    double dpi = std::min(bitmap.horizontalDpi, std::sqrt(mostPixels / (width * height)));
    bitmap.horizontalDpi = bitmap.verticalDpi = dpi;
    auto side = [&](double inches) {
        // Each side is limited by itself, so a very long and thin drawing may change its
        // proportions.
        return static_cast<std::int32_t>(std::clamp(std::round(inches * dpi), 1.0, 0.0 + longestPictureSide));
    };
    bitmap.width = side(width);
    bitmap.height = side(height);
    return bitmap;
}

static Bitmap drawAsBitmap(const Metafile& metafile)
{
    Bitmap bitmap = measureAsBitmap(metafile);
    // Opaque white, so what the metafile leaves unpainted looks like paper.
    bitmap.pixels.assign(static_cast<std::size_t>(bitmap.width) * static_cast<std::size_t>(bitmap.height), 0xFFFFFFFF);
    metafile.play(*createBitmapSurface(bitmap), {0, 0, bitmap.width, bitmap.height});
    return bitmap;
}

Size Picture::getSizeInPixels() const
{
    // The conditional yields a temporary copy in both cases, which the reference keeps alive. It
    // is cheap, as neither has pixels.
    const Bitmap& size = m_content->metafile ? measureAsBitmap(*m_content->metafile) : m_content->size;
    return {size.width, size.height};
}

// Returns null for a damaged picture, and also when the job's limit refuses the pixels; the
// refusal isn't stored, so a later call tries again.
std::shared_ptr<const Bitmap> Picture::getBitmap() const
{
    const std::unique_lock lock = JobLimit::lock(m_content->decoding);
    Pixels kept = KeptPixels::get().find(*m_content);
    if (!kept.bitmap) {
        const Size size = getSizeInPixels();
        const std::int64_t pixels = std::int64_t {size.width} * size.height;
        if (!JobLimit::take(pixels))
            return nullptr;
        // A failed decode becomes an empty bitmap, which is kept for larger pictures so that they
        // aren't decoded again in vain.
        auto decoded = std::make_shared<Bitmap>(m_content->metafile
                ? drawAsBitmap(*m_content->metafile)
                : decode(m_content->format, *m_content->bytes, Decode::pixels).value_or(Bitmap()));
        // A cancel says nothing about the picture, nor does a decoder that couldn't be loaded. A logo may stay for all
        // later reports, and is quickly tried again.
        if (decoded->isEmpty() && (JobLimit::isCancelled() || pixels <= mostLogoPixels))
            return nullptr;
        if (decoded->jpeg)
            decoded->jpeg = m_content->bytes; // the same, held once
        Bitmap& known = m_content->known;
        // Filled once. When dropped pixels are decoded again, they get the same identity, and
        // surfaces can still recognise them.
        if (known.identity == 0) {
            known = {.width = decoded->width, .height = decoded->height, .hasOpacity = decoded->hasOpacity};
            known.giveIdentity();
        }
        decoded->identity = known.identity;
        kept.bitmap = std::move(decoded);
        KeptPixels::get().add(*m_content, kept);
    }
    return kept.bitmap->isEmpty() ? nullptr : kept.bitmap;
}

static std::optional<PackedBitmap> decodeIndexed(PictureFormat format, std::span<const std::byte> bytes)
{
    if (format == PictureFormat::png)
        return decodeIndexedPng(bytes);
    if (format == PictureFormat::tiff)
        return decodeIndexedTiff(bytes);
    std::optional<PackedBitmap> packed = readPackedBitmap(bytes);
    // Runs are unpacked in place. Where decodeRuns refuses, as with runs of 4 bits, drawing falls
    // back to the full bitmap.
    const bool isPlain = packed && (packed->compression == PackedBitmap::Compression::none || packed->decodeRuns());
    return isPlain ? std::move(packed) : std::nullopt;
}

std::shared_ptr<const PackedBitmap> Picture::getIndexed() const
{
    const Bitmap& size = m_content->size;
    if (!size.isIndexed)
        return nullptr;
    const std::unique_lock lock = JobLimit::lock(m_content->decoding);
    Pixels kept = KeptPixels::get().find(*m_content);
    const bool isDamaged = kept.bitmap && kept.bitmap->isEmpty();
    // The limit is asked last, so pixels that are already kept don't count against it.
    if (!kept.indexed && !isDamaged && JobLimit::take(std::int64_t {size.width} * size.height)) {
        if (std::optional<PackedBitmap> decoded = decodeIndexed(m_content->format, *m_content->bytes)) {
            kept.indexed = std::make_shared<const PackedBitmap>(std::move(*decoded));
            KeptPixels::get().add(*m_content, kept);
        }
    }
    return kept.indexed;
}

// The same rows may stand on each page, such as those of a cropped letterhead, so documents must recognise them.
std::shared_ptr<const Bitmap> Picture::Content::getRows(
    std::shared_ptr<const PackedBitmap> indexed, std::int32_t top, std::int32_t bottom)
{
    const std::unique_lock lock = JobLimit::lock(decoding);
    Pixels kept = KeptPixels::get().find(*this);
    // One range is kept for each picture. Rows 100 to 300 match if firstRow is 100 and the height
    // 200; another range replaces them.
    if (!kept.rows || kept.firstRow != top || kept.rows->height != bottom - top) {
        auto rows = std::make_shared<Bitmap>(indexed->rowsToBitmap(top, bottom));
        rows->giveIdentity();
        // The store may have dropped the indexed form since getIndexed released the lock, so it is
        // put back along with the rows.
        kept.indexed = std::move(indexed);
        kept.rows = std::move(rows);
        kept.firstRow = top;
        KeptPixels::get().add(*this, kept);
    }
    return kept.rows;
}

std::vector<std::byte> Picture::toPackedBitmap() const
{
    const std::shared_ptr<const Bitmap> bitmap = getBitmap();
    if (!bitmap)
        return {};
    // Packs the original anew and keeps its colours and depth, where fromBitmap would make 24 bits
    // of them. The result can be dereferenced, because loading already read the same bytes.
    if (m_content->format == PictureFormat::bitmap)
        return readPackedBitmap(*m_content->bytes)->toBytes();
    return PackedBitmap::fromBitmap(*bitmap).toBytes();
}

// Returns false if the document can't hold the file as it is.
bool Picture::drawFile(Surface& surface, const Rect& target) const
{
    // Null for a metafile, which draw has dealt with before.
    const std::vector<std::byte>& bytes = *m_content->bytes;
    if (m_content->format == PictureFormat::png)
        return surface.drawFile(bytes, {m_content->size.width, m_content->size.height}, {}, target);
    const std::optional jpeg = m_content->format == PictureFormat::jpeg ? describeJpeg(bytes) : std::nullopt;
    return jpeg && surface.drawFile(bytes, jpeg->size, jpeg->upright, target);
}

bool Picture::drawPart(Surface& surface, const Rect& pixels, const Rect& wholeTarget) const
{
    const Bitmap& size = m_content->size;
    if (m_content->metafile || pixels == Rect {0, 0, size.width, size.height})
        return draw(surface, wholeTarget);
    // The target is that of the whole picture. With left 200, width 500 and 1000 pixels, pixel 250
    // lands at 325. Neighbouring parts compute their common edge alike and leave no gap.
    auto mapX = [&](std::int32_t x) { return wholeTarget.left + mulDiv(wholeTarget.width(), x, size.width); };
    auto mapY = [&](std::int32_t y) { return wholeTarget.top + mulDiv(wholeTarget.height(), y, size.height); };
    return drawPixels(surface, pixels, {mapX(pixels.left), mapY(pixels.top), mapX(pixels.right), mapY(pixels.bottom)});
}

// A large scan can fill a hundred pages, each of which shows a few of its rows.
bool Picture::drawPixels(Surface& surface, const Rect& pixels, const Rect& target) const
{
    const Bitmap& size = m_content->size;
    std::optional<BitmapPlace> shown = placeBitmap(size, pixels, target, surface.getDeviceTransform());
    if (shown && size.isIndexed && std::int64_t {size.width} * size.height >= largeScan) {
        const Transform toPixels = shown->toDevice.inverse();
        // How many pixels one dot spans, added over both directions. At 4 pixels a dot each way
        // this is 8, and smoothed becomes 18.
        const double perDot = std::hypot(toPixels.xx, toPixels.xy) + std::hypot(toPixels.yx, toPixels.yy);
        const double smoothed = std::min(2 + 2 * perDot, 0.0 + longestPictureSide); // what a dot is mixed from
        // The margin keeps the rows just outside the clip that are still mixed into visible dots.
        narrowToClip(*shown, surface.getClip(), static_cast<int>(smoothed));
        const Rect& part = shown->part;
        if (const auto indexed = part.height() < size.height ? getIndexed() : nullptr) {
            // Only the origin moves; the scale stays that of the whole. If rows 3000 to 3200 of
            // 7000 are cut out, the source runs from -3000 to 4000, and what is missing lies
            // outside the clip.
            surface.drawBitmap(*m_content->getRows(indexed, part.top, part.bottom),
                {pixels.left, pixels.top - part.top, pixels.right, pixels.bottom - part.top}, target, Smooth::yes);
            return true;
        }
    }
    const std::shared_ptr<const Bitmap> bitmap = getBitmap();
    if (bitmap)
        surface.drawBitmap(*bitmap, pixels, target, Smooth::yes);
    return bitmap != nullptr;
}

bool Picture::draw(Surface& surface, const Rect& target) const
{
    if (m_content->metafile) {
        m_content->metafile->play(surface, target);
        return true;
    }
    if (drawFile(surface, target))
        return true;
    {
        // The block releases the lock before drawPixels, which takes it again and would otherwise
        // wait for itself.
        const std::unique_lock lock = JobLimit::lock(m_content->decoding);
        // An identity shows that the picture was decoded before. The surface may then draw it even
        // if the pixels have been dropped since.
        if (m_content->known.identity != 0 && surface.drawKnownBitmap(m_content->known, target, Smooth::yes))
            return true;
    }
    return drawPixels(surface, {0, 0, m_content->size.width, m_content->size.height}, target);
}

} // namespace plat
