#pragma once

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

// An archive of formatted pages keeps the texts that many objects share in one table, and their records hold indexes
// into it. Such an archive derives from this class and from KTRecordArchive.
class RDPageTexts {
public:
    virtual std::uint16_t getTextIndex(const KTString&) = 0;

protected:
    ~RDPageTexts() = default;
};

// Stores a text as its index in that table. Only other programs read pages, so loading skips it.
inline constexpr KTRecordKind sharedTextKind {
    [](KTRecordArchive& archive, const void* text) {
        auto* texts = dynamic_cast<RDPageTexts*>(&archive);
        return texts ? archive.store(texts->getTextIndex(*static_cast<const KTString*>(text)))
                     : KTRStoreError(codes::notSupported);
    },
    [](KTRecordArchive& archive, void*) {
        std::uint16_t index = 0;
        return archive.load(index);
    },
    &dumpAny<KTString>,
    equalityOf<KTString>,
};
template <auto member>
constexpr KTRecordField sharedText(const char* name)
{
    return {name, &sharedTextKind, &findMember<member>};
}
