#pragma once

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

// An archive of formatted pages keeps the texts that many objects share in one table, and their records name the places
// there. It derives from this besides KTRecordArchive.
class RDPageTexts {
public:
    virtual std::uint16_t getTextIndex(const KTString&) = 0;

protected:
    ~RDPageTexts() = default;
};

// The place of a text, for layouts of pages. Pages are read by others, so loading passes over it.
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
};
template <auto member>
constexpr KTRecordField sharedText(const char* name)
{
    return {name, &sharedTextKind, &findMember<member>};
}
