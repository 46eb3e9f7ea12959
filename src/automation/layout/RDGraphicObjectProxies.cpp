// Pictures: placed ones, and those of a column.
#include "automation/layout/RDReportObjectProxy.h"
#include "interfaces/IBlobFieldObjectFront.h"
#include "interfaces/IVXOleObjectFront.h"
#include "platform/pictures/StandardPicture.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"

namespace {

class RDGraphicObjectProxy : public RDObjectProxyOf<RDGraphicObject> {
    using Format = KTPictureFormat;

public:
    using VCOMProxyOf::VCOMProxyOf;

    Twips getLeftCropping() const { return getFormat().cropLeft; }
    KTCode setLeftCropping(Twips crop)
    {
        return setCrop(&Format::cropLeft, crop, getRightCropping(), &TwipSize::width);
    }
    Twips getRightCropping() const { return getFormat().cropRight; }
    KTCode setRightCropping(Twips crop)
    {
        return setCrop(&Format::cropRight, crop, getLeftCropping(), &TwipSize::width);
    }
    Twips getTopCropping() const { return getFormat().cropTop; }
    KTCode setTopCropping(Twips crop)
    {
        return setCrop(&Format::cropTop, crop, getBottomCropping(), &TwipSize::height);
    }
    Twips getBottomCropping() const { return getFormat().cropBottom; }
    KTCode setBottomCropping(Twips crop)
    {
        return setCrop(&Format::cropBottom, crop, getTopCropping(), &TwipSize::height);
    }
    double getXScaling() const { return getFormat().scaleX / double {Format::naturalScale}; }
    KTCode setXScaling(double factor) { return setScale(&Format::scaleX, factor); }
    double getYScaling() const { return getFormat().scaleY / double {Format::naturalScale}; }
    KTCode setYScaling(double factor) { return setScale(&Format::scaleY, factor); }

private:
    const Format& getFormat() const { return getObject().getPictureFormat(); }
    KTCode setCrop(Twips Format::*, Twips crop, Twips opposite, Twips TwipSize::*extent);
    KTCode setScale(std::int32_t Format::*, double factor);
    KTCode applyFormat(const Format&);
};

KTCode RDGraphicObjectProxy::setCrop(Twips Format::*side, Twips crop, Twips opposite, Twips TwipSize::*extent)
{
    constexpr Twips leastRemainder = 10;
    Format format = getFormat();
    const std::int64_t natural = RDGraphicObject::scaledExtent(getObject().getSize(), format).*extent;
    const std::int64_t cut = std::int64_t {std::max(crop, 0)} + std::max(opposite, 0);
    if (cut > 0 && cut > natural - leastRemainder)
        return KTRStoreError(codes::invalidCropping);
    format.*side = crop;
    return applyFormat(format);
}

KTCode RDGraphicObjectProxy::setScale(std::int32_t Format::*axis, double factor)
{
    if (!(factor >= 0.01 && factor <= 100))
        return KTRStoreError(codes::invalidScaling);
    Format format = getFormat();
    format.*axis = static_cast<std::int32_t>(factor * Format::naturalScale);
    return applyFormat(format);
}

KTCode RDGraphicObjectProxy::applyFormat(const Format& format)
{
    RDGraphicObject& object = getObject();
    const RDChange change {.section = getParent(),
        .object = &object,
        .oldBounds = object.getRectWithBorder(),
        .wasSizeVariable = object.isSizeVariable()};
    object.setPictureFormat(format);
    growSection(*change.section, object.getRectWithBorder().bottom);
    reportChanged(getReportDocument(), RDChange::objectBounds, change);
    return success;
}

class RDBlobFieldObjectProxy : public VCOMProxyOf<RDBlobFieldObject, RDGraphicObjectProxy> {
public:
    using VCOMProxyOf::VCOMProxyOf;

    RDFieldDefinition* getField() const { return getObject().getFieldDefinition(); }
};

class RDOleObjectProxy : public VCOMProxyOf<RDOleObject, RDGraphicObjectProxy> {
public:
    using VCOMProxyOf::VCOMProxyOf;

    KTResult<Ref<plat::IPicture>> getFormattedPicture() const;
    KTCode setFormattedPicture(IUnknown*);
    KTCode setOleLocation(std::u16string_view path);
    KTString getLinkSource() const;
    KTResult<KTString> getConditionFormula(const Variant& type) { return getFormula(type, &isOfTextOrPicture); }
    KTCode setConditionFormula(const Variant& type, std::u16string_view text)
    {
        return setFormula(type, text, &isOfTextOrPicture);
    }

private:
    KTCode checkFormatting() const { return getObject().isFormatting() ? success : refusals::accessDenied; }
};

KTResult<Ref<plat::IPicture>> RDOleObjectProxy::getFormattedPicture() const
{
    TRY(checkFormatting());
    if (plat::IPicture* picture = getObject().getFormattingPicture())
        return picture;
    return refusals::notImplemented;
}

KTCode RDOleObjectProxy::setFormattedPicture(IUnknown* picture)
{
    TRY(checkFormatting());
    if (!picture)
        return refusals::invalidArgument;
    TRY(toCode(getObject().setFormattingPicture(picture)));
    reportChanged(getReportDocument());
    return success;
}

// No other program is ever run, so a file counts by its picture.
KTCode RDOleObjectProxy::setOleLocation(std::u16string_view path)
{
    TRY(checkFormatting());
    RDOleItem item;
    if (item.createFromImageFile(path).failed())
        return KTRStoreError(codes::invalidFileName);
    auto picture = plat::Picture::load(item.getObject()->getPicture().getBytes());
    return setFormattedPicture(plat::createStandardPicture(picture).get());
}

KTString RDOleObjectProxy::getLinkSource() const
{
    KTString source;
    if (const RDOleItem* item = getObject().getItem())
        (void)item->getLinkSource(source);
    return source;
}

} // namespace

void registerGraphicObjectProxies()
{
    registerObjectProxy<RDBlobFieldObjectProxy, IBlobFieldObjectFront>();
    registerObjectProxy<RDOleObjectProxy, IVXOleObjectFront>();
}
