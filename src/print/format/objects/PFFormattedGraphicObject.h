#pragma once

#include "ktlib/pictures/KTPictureFormat.h"
#include "print/format/objects/PFFormattedReportObject.h"

namespace plat {
class Picture;
}

// A picture that is placed in the report, set by a format event, fetched from a location or read from a column. Without
// a usable picture only the frame is shown.
class PFFormattedGraphicObject final : public PFFormattedReportObject {
public:
    using PFFormattedReportObject::PFFormattedReportObject;

    const plat::Picture* getPicture() const { return m_picture.get(); }
    const KTPictureFormat& getPictureFormat() const { return m_pictureFormat; }

    KTCode format(PFObjectRequest&) override;
    bool shiftsLaterObjects() const override;
    bool isBlank() const override { return !isVisible() || !m_picture; }
    PFObjectPtr clone(std::pmr::memory_resource& memory) const override
    {
        return makeFormattedObject<PFFormattedGraphicObject>(memory, *this);
    }
    void draw(KTPort&, const TwipRect& content) const override;

private:
    enum class Source : std::uint8_t { design, event, location, column };

    void takeOlePicture();
    KTCode takeColumnPicture(DSDataContext&);
    void fitPicture();
    void dumpContent(KTString& out, TwipPoint offset, std::size_t depth) const override;

    std::shared_ptr<const plat::Picture> m_picture;
    Source m_source = Source::design;
    TwipSize m_naturalSize;
    TwipSize m_wholeSize; // of the cropped and scaled picture, on all pages together
    KTPictureFormat m_pictureFormat;
};
