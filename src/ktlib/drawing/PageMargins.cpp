/*
 * Merges, stores and loads margins through one table of member pointers, so that the three treat
 * the same fields.
 */
#include "ktlib/drawing/PageMargins.h"

#include "ktlib/base/KTResult.h"

namespace {

// This is also the order in the record. Changing it would mix up the margins in records already
// written.
constexpr Twips PageMargins::*sides[] = {
    &PageMargins::left, &PageMargins::right, &PageMargins::top, &PageMargins::bottom};

} // namespace

void PageMargins::deferTo(const PageMargins& other)
{
    for (auto side : sides) {
        if (other.*side != notSet)
            this->*side = other.*side;
    }
}

KTCode PageMargins::store(KTRecordArchive& archive) const
{
    for (auto side : sides)
        TRY(archive.store(this->*side));
    return success;
}

KTCode PageMargins::load(KTRecordArchive& archive)
{
    for (auto side : sides)
        TRY(archive.load(this->*side));
    return success;
}
