#pragma once

#include "ktlib/archive/KTArchive.h"
#include "ktlib/files/KTMemFile.h"

// The older form of a whole stream. Beside the main part it holds numbered slip streams, in which later versions put
// their additions, so that older readers still understand the main part.
//
// The slip streams follow the main part, and their lengths come last.
class KTMainArchive final : public KTArchive {
public:
    // Whether the document accepts a slip stream; without this function all are accepted.
    using IsValidSlipStream = std::function<bool(std::uint16_t number)>;

    KTMainArchive(KTFileBase&, Mode, std::size_t bufferSize = 4096, KTDoc* = nullptr, IsValidSlipStream = {});
    ~KTMainArchive() override;

    // Each use continues where the last one ended. Null means that the stream is absent (loading) or that its number
    // isn't accepted (storing).
    KTArchive* getSlipStream(std::uint16_t number);

    KTCode close(); // ends the storing

private:
    struct SlipStream {
        KTMemFile file;
        std::optional<KTArchive> archive; // once it is used
        std::uint64_t start = 0; // when loading, in the whole stream
        std::uint32_t length = 0;
    };

    KTCode findSlipStreams();

    std::map<std::uint16_t, SlipStream> m_slipStreams;
    IsValidSlipStream m_isValid;
};
