#pragma once

#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/base/Geometry.h"

class KTArchive;
struct KTRecordLayout;

// How a picture is cropped and scaled. Negative crops add white edges.
struct KTPictureFormat {
    static constexpr std::int32_t naturalScale = 1000;

    Twips cropLeft = 0; // all four crops are measured at the picture's natural size
    Twips cropTop = 0;
    Twips cropRight = 0;
    Twips cropBottom = 0;
    std::int32_t scaleX = naturalScale; // thousandths
    std::int32_t scaleY = naturalScale;
    bool operator==(const KTPictureFormat&) const = default;

    void correctCropping(TwipSize natural); // reduces the crops until some of the picture remains
    TwipSize crop(TwipSize natural) const; // returns what is left
    void calcScaling(TwipSize natural, TwipSize target); // sets the scales so that the cropped picture fills the target
    void apply(TwipSize& size) const; // converts the natural size to the displayed size

    // The format is a separate record between the caller's records.
    static KTRecordLayout layout();
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&);
    KTCode serialize(KTArchive&); // the older form, without a version of its own
};
