#pragma once

#include "ktlib/base/KTCode.h"
#include "ktlib/base/KTString.h"

#include <vector>

// All files of a name pattern ("*" and "?") in a list of folders.
class KTFileSearch {
public:
    // Folders are separated by ";"; the further one comes last. Patterns of libraries ("vxxf_*.dll") find those of
    // this system.
    void open(const KTString& folders, const KTString& pattern, const KTString& furtherFolder = {});
    // Returns the full paths folder by folder, by name within one. At the end it records noMoreFiles.
    KTCode next(KTString& path);

private:
    std::vector<std::u16string> m_found; // the next one last
};
