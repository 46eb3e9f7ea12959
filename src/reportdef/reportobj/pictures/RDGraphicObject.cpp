/*
 * Keeps the scaling and cropping of a picture in step with the size of its object. setSize works
 * out the scale from a wanted size, while setPictureFormat goes the other way and works out the
 * size from a format. Both write through putPictureFormat, which sends changes made during
 * formatting to a temporary copy that getPictureFormat prefers until clearRuntimeOverrides drops
 * it. Only the permanent format is stored.
 */
#include "reportdef/reportobj/pictures/RDGraphicObject.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/report/RDRecordFields.h"

// --- Scaling and cropping

const KTPictureFormat& RDGraphicObject::getPictureFormat() const
{
    return m_pictureFormatForRun ? *m_pictureFormatForRun : m_pictureFormat;
}

void RDGraphicObject::putPictureFormat(const KTPictureFormat& format)
{
    if (isFormatting())
        m_pictureFormatForRun = format;
    else
        m_pictureFormat = format;
}

bool RDGraphicObject::isSizeVariable() const { return isGrowable() || hasSizeAffectingFormulas(); }

TwipSize RDGraphicObject::scaledExtent(TwipSize shown, const KTPictureFormat& format)
{
    constexpr std::int64_t natural = KTPictureFormat::naturalScale;
    // A zero scale on either axis leaves both lengths as given, which also avoids dividing by
    // zero.
    if (format.scaleX == 0 || format.scaleY == 0)
        return shown;
    // Undoes the scaling and then adds back what was cropped. A width of 1440 at half the natural
    // scale, with 100 cut on the left and 50 on the right, gives 2880 + 150 = 3030. The 64-bit
    // arithmetic and the clamp keep large results within range.
    auto extent = [](std::int64_t length, std::int32_t scale, Twips first, Twips second) {
        return static_cast<Twips>(
            std::clamp<std::int64_t>(length * natural / scale + first + second, -INT32_MAX, INT32_MAX));
    };
    return {extent(shown.width, format.scaleX, format.cropLeft, format.cropRight),
        extent(shown.height, format.scaleY, format.cropTop, format.cropBottom)};
}

void RDGraphicObject::setSize(TwipSize size)
{
    if (std::optional<TwipSize> natural = getPreferredSize()) {
        KTPictureFormat format = getPictureFormat();
        // The cropping is corrected first because the scale is worked out from what it leaves of
        // the picture. Without a natural size only the rectangle changes and the format stays.
        format.correctCropping(*natural);
        format.calcScaling(*natural, size);
        putPictureFormat(format);
    }
    RDReportObject::setSize(size);
}

void RDGraphicObject::setPictureFormat(const KTPictureFormat& format)
{
    const TwipSize oldSize = getSize();
    // The old bounds and the old variability are recorded before anything changes, since the hint
    // at the end has to describe the earlier state.
    const RDChange change {
        .object = this, .oldBounds = getRectWithBorder(), .wasSizeVariable = isSizeVariable(), .followsPicture = true};
    std::optional<TwipSize> natural = getPreferredSize();
    // Without a natural size, one is derived from the old size and the old format, so this must
    // come before the new format is put in place.
    TwipSize size = natural ? *natural : scaledExtent(oldSize, getPictureFormat());
    format.apply(size);
    putPictureFormat(format);
    // The base method is called directly. This class's setSize would work out the scale again and
    // overwrite the format just set.
    RDReportObject::setSize(size);
    RDReportDefinition* report = getReport();
    if (report && !isFormatting() && size != oldSize)
        report->sendChangeHint(RDChange::objectBounds, change);
}

void RDGraphicObject::setCropRectangle(const TwipRect& cropping, TwipSize shown)
{
    KTPictureFormat format = getPictureFormat();
    format.cropLeft = cropping.left;
    format.cropTop = cropping.top;
    format.cropRight = cropping.right;
    format.cropBottom = cropping.bottom;
    putPictureFormat(format);
    // setSize then fits the scale to the new cropping, provided there is a natural size.
    setSize(shown);
}

bool RDGraphicObject::hasRuntimeState() const { return RDReportObject::hasRuntimeState() || m_pictureFormatForRun; }

void RDGraphicObject::clearRuntimeOverrides()
{
    RDReportObject::clearRuntimeOverrides();
    m_pictureFormatForRun.reset();
}

// --- Records

KTRecordLayout RDGraphicObject::layout()
{
    static constexpr KTRecordField fields[] = {
        baseRecord<RDGraphicObject, RDReportObject>("object"),
        stored<&RDGraphicObject::m_graphicOption>("graphicOption"),
    };
    return {.type = RecordType::graphicObject, .level = 1, .fields = fields};
}

std::optional<KTRecordLayout> RDGraphicObject::getPageLayout() const
{
    static constexpr KTRecordField fields[] = {
        boundsField(),
        written<&RDGraphicObject::getPageToolTip>("toolTip"),
        written<&RDGraphicObject::getPageName>("name"),
    };
    return KTRecordLayout {.type = PageRecordType::graphicObject, .version = 0x0550, .level = 2, .fields = fields};
}

KTCode RDGraphicObject::storeComponents(KTRecordArchive& archive) const
{
    TRY(RDReportObject::storeComponents(archive));
    // Stores the permanent format, not the one in effect, so an override for the run doesn't reach
    // the file.
    return m_pictureFormat.store(archive);
}

KTCode RDGraphicObject::loadComponents(KTRecordArchive& archive)
{
    TRY(RDReportObject::loadComponents(archive));
    TRY(m_pictureFormat.load(archive));
    // Each axis is repaired by itself: a stored scale of 0 becomes the natural scale, and the
    // other axis keeps its value.
    for (std::int32_t* scale : {&m_pictureFormat.scaleX, &m_pictureFormat.scaleY}) {
        if (*scale == 0)
            *scale = KTPictureFormat::naturalScale;
    }
    return success;
}

void RDGraphicObject::dumpComponents(KTString& out) const
{
    RDReportObject::dumpComponents(out);
    out += u"pictureFormat ";
    dumpValue(out, m_pictureFormat);
    out += u'\n';
}
