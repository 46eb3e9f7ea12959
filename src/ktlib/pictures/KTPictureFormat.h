#pragma once

#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/base/Geometry.h"

class KTArchive;
struct KTRecordLayout;

// How a picture is shown: what is cut from its edges, and how large the rest becomes. Negative crops add white edges.
struct KTPictureFormat {
    static constexpr std::int32_t naturalScale = 1000;

    Twips cropLeft = 0; // of the picture in its own size, as the other three
    Twips cropTop = 0;
    Twips cropRight = 0;
    Twips cropBottom = 0;
    std::int32_t scaleX = naturalScale; // thousandths
    std::int32_t scaleY = naturalScale;
    bool operator==(const KTPictureFormat&) const = default;

    void correctCropping(TwipSize natural); // so that something of the picture remains
    void calcScaling(TwipSize natural, TwipSize target); // so that the cropped picture fills the target
    void apply(TwipSize& size) const; // from the natural size to the one that is shown

    // A record of its own, between the caller's records.
    static const KTRecordLayout& layout();
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&);
    KTCode serialize(KTArchive&); // the older form, without a version of its own
};
