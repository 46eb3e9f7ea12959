#include "ktlib/pictures/KTPictureFormat.h"

#include "ktlib/archive/KTArchive.h"
#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTResult.h"
#include "messages/ktlib.h"

namespace {

Twips toTwips(std::int64_t value) { return static_cast<Twips>(std::clamp<std::int64_t>(value, -INT32_MAX, INT32_MAX)); }

// At least this much of a picture stays visible.
constexpr Twips leastRest = 10;
constexpr Twips widestEdge = 1 << 24; // that a negative crop adds

void correct(Twips& first, Twips& second, Twips length)
{
    const Twips most = std::max(length, leastRest) - leastRest;
    first = std::clamp(first, -widestEdge, most);
    second = std::clamp(second, -widestEdge, most - std::max(first, 0));
}

std::int64_t croppedLength(Twips length, Twips first, Twips second) { return std::int64_t {length} - first - second; }

// Never 0, as callers divide by it.
std::int32_t findScale(std::int64_t length, Twips target)
{
    if (length <= 0 || target <= 0)
        return KTPictureFormat::naturalScale;
    const std::int64_t scale = (std::int64_t {target} * KTPictureFormat::naturalScale + length / 2) / length;
    return std::max(toTwips(scale), 1);
}

Twips scaled(std::int64_t length, std::int32_t scale)
{
    if (length <= 0)
        return 0;
    constexpr std::int64_t natural = KTPictureFormat::naturalScale;
    return toTwips((length * scale + natural / 2) / natural);
}

} // namespace

void KTPictureFormat::correctCropping(TwipSize natural)
{
    correct(cropLeft, cropRight, natural.width);
    correct(cropTop, cropBottom, natural.height);
}

TwipSize KTPictureFormat::crop(TwipSize natural) const
{
    return {toTwips(croppedLength(natural.width, cropLeft, cropRight)),
        toTwips(croppedLength(natural.height, cropTop, cropBottom))};
}

void KTPictureFormat::calcScaling(TwipSize natural, TwipSize target)
{
    scaleX = findScale(croppedLength(natural.width, cropLeft, cropRight), target.width);
    scaleY = findScale(croppedLength(natural.height, cropTop, cropBottom), target.height);
}

void KTPictureFormat::apply(TwipSize& size) const
{
    size = {scaled(croppedLength(size.width, cropLeft, cropRight), scaleX),
        scaled(croppedLength(size.height, cropTop, cropBottom), scaleY)};
}

KTRecordLayout KTPictureFormat::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&KTPictureFormat::cropLeft>("cropLeft"),
        stored<&KTPictureFormat::cropTop>("cropTop"),
        stored<&KTPictureFormat::cropRight>("cropRight"),
        stored<&KTPictureFormat::cropBottom>("cropBottom"),
        stored<&KTPictureFormat::scaleX>("scaleX"),
        stored<&KTPictureFormat::scaleY>("scaleY"),
    };
    return {.type = RecordType::pictureFormat, .level = 1, .fields = fields};
}

KTCode KTPictureFormat::store(KTRecordArchive& archive) const { return storeRecord(archive, *this); }

KTCode KTPictureFormat::load(KTRecordArchive& archive) { return loadRecord(archive, *this); }

KTCode KTPictureFormat::serialize(KTArchive& archive)
{
    if (!archive.isLoading())
        return KTRStoreError(codes::notSupported);
    for (std::int32_t* value : {&cropLeft, &cropTop, &cropRight, &cropBottom, &scaleX, &scaleY})
        TRY(archive.load(*value));
    return success;
}
