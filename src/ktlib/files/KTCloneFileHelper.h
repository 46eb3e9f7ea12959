#pragma once

#include "ktlib/files/KTFileBuffer.h"

#include <optional>

// Read access to a stream that others use too. Without cloning it is the stream itself, locked while this object
// lives; a clone has a position of its own and locks the stream for each transfer only.
class KTCloneFileHelper {
public:
    KTCloneFileHelper(KTFileBase&, bool cloning);
    ~KTCloneFileHelper();
    KTCloneFileHelper(const KTCloneFileHelper&) = delete;
    KTCloneFileHelper& operator=(const KTCloneFileHelper&) = delete;

    KTFileBase& getFile();

private:
    KTFileBase& m_shared;
    std::optional<KTFileBuffer> m_clone;
};
