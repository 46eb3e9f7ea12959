#pragma once

#include "ktlib/pictures/KTPictureFormat.h"
#include "reportdef/reportobj/RDReportObject.h"

// Shows a picture, scaled and cropped into its rectangle.
class RDGraphicObject : public RDReportObject {
public:
    using RDReportObject::RDReportObject;
    RDGraphicObject() = default;

    const KTPictureFormat& getPictureFormat() const; // in effect
    void setPictureFormat(const KTPictureFormat&); // also resizes the object to match
    void setCropRectangle(const TwipRect& cropping, TwipSize shown); // cropping is the amount cut from each edge
    void setSize(TwipSize) override; // also scales the picture
    bool isSizeVariable() const;
    // Returns the natural size that the format displays at the given size. A format without a scale returns the given
    // size.
    static TwipSize scaledExtent(TwipSize shown, const KTPictureFormat&);
    bool hasRuntimeState() const override;

    std::optional<KTRecordLayout> getPageLayout() const override;
    static KTRecordLayout layout();

protected:
    RDGraphicObject(const RDGraphicObject&); // see RDReportObject
    KTCode storeComponents(KTRecordArchive&) const override;
    KTCode loadComponents(KTRecordArchive&) override;
    void dumpComponents(KTString& out) const override;
    void clearRuntimeOverrides() override;

private:
    void putPictureFormat(const KTPictureFormat&);

    KTPictureFormat m_pictureFormat;
    std::optional<KTPictureFormat> m_pictureFormatForRun; // while the section is being formatted
    std::uint32_t m_graphicOption = 0; // only loaded and stored again
};
