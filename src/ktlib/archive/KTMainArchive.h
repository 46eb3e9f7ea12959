#pragma once

#include "ktlib/archive/KTArchive.h"
#include "ktlib/files/KTMemFile.h"

#include <functional>
#include <map>

// The older form of a whole stream. Beside the main part it holds numbered slip streams, in which later versions put
// their additions, so that older readers still understand the main part.
//
// The slip streams stand behind the main part, and at the very end how long each of them is.
class KTMainArchive final : public KTArchive {
public:
    // Whether the document accepts a slip stream; without the question all are accepted.
    using IsValidSlipStream = std::function<bool(std::uint16_t number)>;

    KTMainArchive(KTFileBase&, Mode, std::size_t bufferSize = 4096, KTDoc* = nullptr, IsValidSlipStream = {});
    ~KTMainArchive() override;

    // Each use goes on where the last one ended. When loading there may be none; when storing null means that the
    // number isn't accepted.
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
