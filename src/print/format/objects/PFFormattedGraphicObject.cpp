#include "print/format/objects/PFFormattedGraphicObject.h"

#include "ktlib/base/KTError.h"
#include "ktlib/drawing/KTPort.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/pages.h"
#include "platform/pictures/Picture.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/graphics/PFObjectInstanceManager.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"

KTCode PFFormattedGraphicObject::format(PFObjectRequest& request)
{
    if (!isVisible())
        return success;
    if (m_info.kind == PFReportObjectInfo::Kind::ole)
        takeOlePicture();
    else if (const KTCode code = takeColumnPicture(request.context); code.failed())
        return KTRStoreError(codes::blobFieldFormattingFailed, code);
    if (m_picture)
        fitPicture();
    return success;
}

void PFFormattedGraphicObject::takeOlePicture()
{
    const auto& object = static_cast<const RDOleObject&>(m_info.reportObject);
    if (object.getFormattingPicture())
        m_picture = object.getFormattingPicture()->getPicture();
    if (m_picture) {
        m_source = Source::event;
        return;
    }
    const KTString& location = getObjectFormat().graphicLocation;
    if (!location.isEmpty()) {
        m_picture = PFObjectInstanceManager::of(RDReportDocument::of(*object.getDocument())).getGraphic(location);
        m_source = Source::location;
        return; // The design's own picture would pass for the missing one, such as another person's photo.
    }
    if (object.getItem() && object.getItem()->getObject()) {
        m_picture = object.getItem()->getObject()->sharePicture();
        m_naturalSize = object.getItem()->getNaturalSize().value_or(TwipSize());
    }
}

KTCode PFFormattedGraphicObject::takeColumnPicture(DSDataContext& context)
{
    m_source = Source::column;
    if (!m_info.field)
        return success;
    const std::span<const std::byte> bytes = TRY(context.getPictureBytes(*m_info.field.get()));
    // Many records have the same picture, such as a logo. It is then decoded once, and documents store it once.
    std::shared_ptr<const plat::Picture>& last = m_info.lastPicture;
    if (!bytes.empty() && !(last && std::ranges::equal(last->getBytes(), bytes))) {
        last = plat::Picture::load(bytes);
        if (!last)
            DiagnosticLogger(u"A picture has no known format").addInformation(u"Field", m_info.field->getFormulaForm());
    }
    m_picture = bytes.empty() ? nullptr : last;
    return success;
}

void PFFormattedGraphicObject::fitPicture()
{
    if (m_source != Source::design) {
        const plat::Size size = m_picture->getSizeInTwips();
        m_naturalSize = {size.width, size.height};
    }
    m_wholeSize = {width, m_info.rect.height()};
    if (m_naturalSize.width <= 0 || m_naturalSize.height <= 0)
        m_naturalSize = m_wholeSize;
    m_pictureFormat = static_cast<const RDGraphicObject&>(m_info.reportObject).getPictureFormat();
    m_pictureFormat.correctCropping(m_naturalSize);

    if (m_source != Source::design && getObjectFormat().canGrow) {
        constexpr Twips largest = INT32_MAX / 16;
        const Twips widening = m_source == Source::location ? width - m_info.rect.width() : 0;
        m_wholeSize = m_naturalSize;
        m_pictureFormat.apply(m_wholeSize);
        m_wholeSize = {
            std::max(std::min(m_wholeSize.width, largest) + widening, 0), std::min(m_wholeSize.height, largest)};
        width = m_wholeSize.width;
        height = std::max(m_wholeSize.height - m_consumedHeight, 0);
    }
    m_pictureFormat.calcScaling(m_naturalSize, m_wholeSize);
}

bool PFFormattedGraphicObject::shiftsLaterObjects() const
{
    return m_source == Source::location || PFFormattedReportObject::shiftsLaterObjects();
}

// Returns the pixels that cropping leaves, also those of which it leaves a part.
static plat::Rect findCroppedPixels(const KTPictureFormat& format, TwipSize natural, plat::Size pixels)
{
    auto scale = [](Twips crop, std::int32_t count, Twips length) {
        return static_cast<std::int32_t>(std::int64_t {std::max(crop, 0)} * count / std::max(length, 1));
    };
    const std::int32_t left = std::min(scale(format.cropLeft, pixels.width, natural.width), pixels.width - 1);
    const std::int32_t top = std::min(scale(format.cropTop, pixels.height, natural.height), pixels.height - 1);
    return {left, top, std::max(pixels.width - scale(format.cropRight, pixels.width, natural.width), left + 1),
        std::max(pixels.height - scale(format.cropBottom, pixels.height, natural.height), top + 1)};
}

void PFFormattedGraphicObject::draw(KTPort& port, const TwipRect& content) const
{
    if (!m_picture)
        return;
    // The cropped picture fills the whole size exactly; the scales in thousandths would be too coarse for that.
    const KTPictureFormat& format = m_pictureFormat;
    const TwipSize cropped = format.crop(m_naturalSize);
    const KTRatio across {m_wholeSize.width, std::max(cropped.width, 1)};
    const KTRatio down {m_wholeSize.height, std::max(cropped.height, 1)};
    const TwipRect picture = TwipRect {0, 0, across.apply(m_naturalSize.width), down.apply(m_naturalSize.height)}
                                 .offsetBy(across.apply(-format.cropLeft), down.apply(-format.cropTop))
                                 .offsetBy(content.left, content.top - m_consumedHeight);
    port.save();
    if (picture != content)
        port.intersectClipRect(content);
    m_picture->drawPart(port.getSurface(), findCroppedPixels(format, m_naturalSize, m_picture->getSizeInPixels()),
        port.docRectToViewRect(port.limitRect(picture)));
    port.restore();
}

void PFFormattedGraphicObject::dumpContent(KTString& out, TwipPoint, std::size_t) const
{
    using std::to_string;
    out += m_picture
        ? KTString::fromUtf8(" of " + to_string(m_naturalSize.width) + "x" + to_string(m_naturalSize.height) + "\n")
        : u" empty\n";
}
