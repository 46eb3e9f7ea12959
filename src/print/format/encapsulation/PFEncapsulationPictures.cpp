// The pictures of a page, as packed bitmaps and enhanced metafiles.
#include "print/format/encapsulation/PFEncapsulationPictures.h"
#include "ktlib/base/KTScope.h"

#include "ktlib/drawing/KTPort.h"
#include "ktlib/pictures/KTQuantizer.h"
#include "main/OptionGroups.h"
#include "messages/output.h"
#include "platform/drawing/ScriptText.h"
#include "platform/pictures/Codecs.h"
#include "platform/pictures/ConvertedPictures.h"
#include "platform/pictures/Metafile.h"
#include "platform/pictures/PackedBitmap.h"
#include "platform/pictures/Picture.h"
#include "platform/threads/JobLimit.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/format/encapsulation/PFEncapsulationArchive.h"
#include "print/format/objects/PFFormattedAnalysisObject.h"
#include "print/format/objects/PFFormattedGraphicObject.h"
#include "reportdef/containers/definition/RDReportDefinition.h"

using Bytes = std::vector<std::byte>;

static constexpr std::int32_t twipsPerInch = 1440;

static TwipRect getContentAtOrigin(const PFFormattedReportObject& object)
{
    const TwipRect& insets = object.getInfo().insets;
    return {0, 0, object.width - insets.left - insets.right, object.height - insets.top - insets.bottom};
}

// Its units are twips.
static Bytes recordMetafile(const PFFormattedReportObject& object)
{
    constexpr std::int32_t metricPerInch = 2540;
    const TwipRect content = getContentAtOrigin(object);
    const plat::Size size {content.right, content.bottom};
    const auto reference = plat::createInformation(
        {.horizontalDpi = twipsPerInch, .verticalDpi = twipsPerInch, .size = size, .physicalSize = size});
    const plat::Rect frame {0, 0, plat::mulDiv(size.width, metricPerInch, twipsPerInch),
        plat::mulDiv(size.height, metricPerInch, twipsPerInch)};
    const auto surface = plat::MetafileSurface::create(reference.get(), frame, u"Vortane Reports");
    KTPort port(*surface);
    object.draw(port, content);
    const plat::Metafile metafile = surface->close();
    return {metafile.getBytes().begin(), metafile.getBytes().end()};
}

static KTRatio getMagnification()
{
    constexpr std::int64_t mostTenths = 125;
    const ExportOptionGroup& options = getExportOptionGroup();
    const KTRatio ratio {options.bitMapMagnifNumerator, options.bitMapMagnifDenominator};
    const bool isValid = ratio.denominator > 0 && ratio.numerator >= ratio.denominator
        && std::int64_t {ratio.numerator} * 10 / ratio.denominator <= mostTenths;
    return isValid ? ratio : KTRatio();
}

constexpr std::uint32_t white = 0xFFFFFFFF;

static plat::Bitmap drawIntoBitmap(const PFFormattedReportObject& object, std::uint32_t paper = white)
{
    constexpr std::int32_t longestSide = 8192;
    const TwipRect content = getContentAtOrigin(object);
    KTRatio scale = getMagnification();
    const KTRatio fitting {
        longestSide * (twipsPerInch / KTFontDesc::screenDpi), std::max(content.right, content.bottom)};
    if (scale.apply(fitting.denominator) > fitting.numerator)
        scale = fitting;

    const KTTransform transform(KTFontDesc::screenDpi, KTFontDesc::screenDpi, scale);
    plat::Bitmap bitmap;
    bitmap.width = std::max(transform.mapX(content.right), 1);
    bitmap.height = std::max(transform.mapY(content.bottom), 1);
    bitmap.pixels.assign(static_cast<std::size_t>(bitmap.width) * static_cast<std::size_t>(bitmap.height), paper);
    const std::unique_ptr<plat::Surface> surface = plat::createBitmapSurface(bitmap);
    KTPort port(*surface, scale);
    object.draw(port, content);
    return bitmap;
}

// What lies behind a chart is seen where the chart draws nothing. A surface keeps no opacity, but it shows in how much
// black paper differs from white.
static plat::Bitmap drawWithOpacity(const PFFormattedReportObject& object)
{
    constexpr std::uint32_t black = 0xFF000000;
    plat::Bitmap bitmap = drawIntoBitmap(object);
    const plat::Bitmap onBlack = drawIntoBitmap(object, black);
    for (std::size_t i = 0; i < bitmap.pixels.size(); ++i) {
        const std::uint32_t dark = onBlack.pixels[i];
        auto channel = [](std::uint32_t pixel, int shift) { return static_cast<int>(pixel >> shift & 255); };
        int opacity = 0;
        for (const int shift : {0, 8, 16})
            opacity = std::max(opacity, 255 - channel(bitmap.pixels[i], shift) + channel(dark, shift));
        opacity = std::min(opacity, 255);
        std::uint32_t pixel = static_cast<std::uint32_t>(opacity) << 24;
        for (const int shift : {0, 8, 16}) {
            const int colour = opacity == 0 ? 255 : std::min(channel(dark, shift) * 255 / opacity, 255);
            pixel |= static_cast<std::uint32_t>(colour) << shift;
        }
        bitmap.pixels[i] = pixel;
    }
    bitmap.hasOpacity = true;
    return bitmap;
}

static bool isCropped(const KTPictureFormat& crop)
{
    return crop.cropLeft || crop.cropTop || crop.cropRight || crop.cropBottom;
}

// Returns nothing when no pixel is left, or when a negative crop adds an edge.
static std::shared_ptr<const plat::Bitmap> cropPixels(const plat::Picture& picture, const KTPictureFormat& crop)
{
    const std::shared_ptr<const plat::Bitmap> source = picture.getBitmap();
    const plat::Size size = picture.getSizeInTwips();
    if (!source || !isCropped(crop))
        return source;
    if (size.width <= 0 || size.height <= 0
        || std::min({crop.cropLeft, crop.cropTop, crop.cropRight, crop.cropBottom}) < 0)
        return nullptr;
    const std::int32_t left = plat::mulDiv(crop.cropLeft, source->width, size.width);
    const std::int32_t top = plat::mulDiv(crop.cropTop, source->height, size.height);
    plat::Bitmap cropped {.width = source->width - left - plat::mulDiv(crop.cropRight, source->width, size.width),
        .height = source->height - top - plat::mulDiv(crop.cropBottom, source->height, size.height),
        .horizontalDpi = source->horizontalDpi,
        .verticalDpi = source->verticalDpi,
        .hasOpacity = source->hasOpacity,
        .isPhoto = source->isPhoto};
    if (cropped.width <= 0 || cropped.height <= 0)
        return nullptr;
    cropped.pixels.reserve(static_cast<std::size_t>(cropped.width) * static_cast<std::size_t>(cropped.height));
    for (std::int32_t y = 0; y < cropped.height; ++y)
        std::ranges::copy(source->row(top + y).subspan(left, cropped.width), std::back_inserter(cropped.pixels));
    return std::make_shared<plat::Bitmap>(std::move(cropped));
}

// A packed bitmap has no opacity, so its transparent parts show paper.
static plat::Bitmap putOnPaper(plat::Bitmap bitmap)
{
    for (std::uint32_t& pixel : bitmap.pixels) {
        const std::uint32_t opacity = pixel >> 24;
        auto blend = [&](int shift) {
            return ((pixel >> shift & 255) * opacity + 255 * (255 - opacity)) / 255 << shift;
        };
        pixel = 0xFF000000 | blend(16) | blend(8) | blend(0);
    }
    bitmap.hasOpacity = false;
    return bitmap;
}

static plat::PackedBitmap packPixels(const plat::Bitmap& pixels, const RDReportDefinition& main)
{
    if (pixels.hasOpacity)
        return packPixels(putOnPaper(pixels), main);
    return plat::PackedBitmap::fromBitmap(
        pixels, main.settings.keepImageColourDepth ? std::vector<std::uint32_t>() : KTQuantizer().findColours(pixels));
}

// Returns nothing when the picture can be packed without a loss. A photo is a file in any case, since packed it takes
// ten times as much room, and so is a scan, which needn't be unpacked for that.
static Bytes makePictureFile(const plat::Picture& picture, const KTPictureFormat& crop)
{
    if (const auto indexed = isCropped(crop) ? nullptr : picture.getIndexed())
        return plat::encodePng(*indexed);
    const std::shared_ptr<const plat::Bitmap> pixels = cropPixels(picture, crop);
    if (pixels && pixels->hasOpacity)
        return plat::encodePng(*pixels);
    return pixels && pixels->isPhoto ? plat::encodeJpeg(*pixels, {0, 0, pixels->width, pixels->height}) : Bytes();
}

// Returns nothing when the object must be drawn.
static std::optional<plat::PackedBitmap> packOwnPixels(
    const plat::Picture& picture, const KTPictureFormat& crop, const RDReportDefinition& main)
{
    const std::shared_ptr<const plat::Bitmap> pixels = cropPixels(picture, crop);
    if (!pixels)
        return std::nullopt;
    if (main.settings.keepImageColourDepth && !isCropped(crop) && !pixels->hasOpacity) {
        if (std::optional own = plat::PackedBitmap::fromBytes(picture.toPackedBitmap()))
            return own;
    }
    return packPixels(*pixels, main);
}

static Bytes finish(plat::PackedBitmap bitmap)
{
    bitmap.encodeRuns(); // only a bitmap of 8 bits changes
    return bitmap.toBytes();
}

// A picture that a page break cuts is drawn anew for each sheet that shows a part of it.
static std::shared_ptr<const Bytes> makeBitmap(
    const PFFormattedGraphicObject& object, const RDReportDefinition& main, bool keepsPictureFiles)
{
    static plat::ConvertedPictures recent;
    const plat::Picture& picture = *object.getPicture();
    if (!object.continuedFromPreviousPage && !object.continuesOnNextPage && !picture.getMetafile()) {
        const KTPictureFormat& crop = object.getPictureFormat();
        const plat::ConvertedPictures::Options options {crop.cropLeft, crop.cropTop, crop.cropRight, crop.cropBottom,
            main.settings.keepImageColourDepth + 2 * keepsPictureFiles};
        if (keepsPictureFiles && !isCropped(crop) && picture.isPlainFile())
            return std::make_shared<const Bytes>(picture.getBytes().begin(), picture.getBytes().end());
        if (std::shared_ptr<const Bytes> finished = recent.find(picture.getBytes(), options))
            return finished;
        if (Bytes file = keepsPictureFiles ? makePictureFile(picture, crop) : Bytes(); !file.empty())
            return recent.add(picture.getBytes(), options, std::move(file));
        if (std::optional own = packOwnPixels(picture, crop, main))
            return recent.add(picture.getBytes(), options, finish(std::move(*own)));
    }
    return std::make_shared<const Bytes>(finish(packPixels(drawIntoBitmap(object), main)));
}

static KTCode storePicture(KTRecordArchive& archive, PageRecordType type, std::size_t index, const Bytes& bytes)
{
    TRY(archive.startRecord(type, pageFormatVersion, 4));
    TRY(archive.storeCompressed(static_cast<std::uint16_t>(index)));
    TRY(archive.storeBlock(bytes.data(), bytes.size()));
    return archive.endRecord();
}

KTCode PFEncapsulationArchive::writePictures(const Report& report, std::uint16_t ordinal)
{
    if (properties.imageOptions != PFEncapsulationProperties::bitmapImages)
        return KTRStoreError(codes::notSupported);
    TRY(startRecord(PageRecordType::pictures, pageFormatVersion, 1));
    TRY(storeCompressed(ordinal));
    TRY(endRecord());
    for (std::size_t index = 0; index < report.pictures.size(); ++index) {
        using Pictures = PFEncapsulationProperties::Pictures;
        const PFFormattedReportObject& object = *report.pictures[index];
        const auto* graphic = dynamic_cast<const PFFormattedGraphicObject*>(&object); // or else a chart or a map
        if (report.definition.isCancelled())
            return KTRStoreError(codes::userCancelled);
        if (plat::JobLimit::isReached())
            return KTRStoreError(codes::tooManyPixels);
        if (getContentAtOrigin(object).isEmpty())
            continue;
        if (graphic ? graphic->getPicture()->getMetafile() != nullptr : properties.chartPictures != Pictures::bitmaps)
            TRY(storePicture(*this, PageRecordType::metafile, index, recordMetafile(object)));
        const bool isCut = object.continuedFromPreviousPage || object.continuesOnNextPage;
        if (!graphic && !isCut && properties.chartPictures == Pictures::metafiles)
            continue;
        const RDReportDefinition& main = report.definition.getMainReport();
        const std::shared_ptr<const Bytes> bitmap = graphic ? makeBitmap(*graphic, main, properties.keepsPictureFiles)
                                                            : std::make_shared<const Bytes>(properties.keepsPictureFiles
                                                                    ? plat::encodePng(drawWithOpacity(object))
                                                                    : finish(packPixels(drawIntoBitmap(object), main)));
        TRY(storePicture(*this, PageRecordType::bitmap, index, *bitmap));
    }
    return storePageMark(*this, PageRecordType::endOfPictures);
}

KTResult<std::vector<std::byte>> drawAnalysisObject(RDReportObject& designed, DSDataContext& context)
{
    const KTAtEnd end([] { plat::drawJapaneseForms(false); });
    plat::drawJapaneseForms(TRY(context.getDataSource()->getReader().isJapanese()));
    std::pmr::monotonic_buffer_resource memory;
    const PFReportObjectInfo info(designed);
    const PFObjectPtr formatted = TRY(PFFormattedReportObject::create(info, nullptr, memory));
    auto& object = static_cast<PFFormattedAnalysisObject&>(*formatted);
    TRY(object.takeData(context));
    if (!object.hasData() || getContentAtOrigin(object).isEmpty())
        return Bytes();
    return info.kind == PFReportObjectInfo::Kind::chart
        ? recordMetafile(object)
        : plat::PackedBitmap::fromBitmap(drawIntoBitmap(object), {}).toBytes();
}
