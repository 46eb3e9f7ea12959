/*
 * Collects all matches when the search is opened and then hands them out one by one. Patterns
 * ending in .dll go to the platform's library search with the whole list of folders; others are
 * matched folder by folder, without subfolders. Opening again discards what was left.
 */
#include "ktlib/files/KTFileSearch.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTText.h"
#include "messages/ktlib.h"
#include "platform/files/Path.h"
#include "platform/files/Text.h"
#include "platform/system/Library.h"

#include <filesystem>

static std::vector<std::u16string> findInFolder(const std::u16string& folder, const KTString& pattern)
{
    std::vector<std::u16string> found;
    std::string native;
    // A folder that can't be reached counts as empty, so the search goes on with the others.
    if (plat::nativePath(folder, plat::PathUse::read, native).failed())
        return found;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(native, error), end; !error && entry != end;
         entry.increment(error)) {
        const std::u16string name = plat::fromUtf8(entry->path().filename().native());
        if (MatchStringPattern(name, pattern, KTCase::ignore) && !entry->is_directory(error))
            found.push_back(plat::fromUtf8(entry->path().native()));
    }
    std::ranges::sort(found, [](const auto& a, const auto& b) {
        auto order = plat::compareOrdinalIgnoreCase(a, b);
        // Names that differ only in case still get a fixed order: "A.txt" comes before "a.txt".
        return order != 0 ? order < 0 : a < b;
    });
    return found;
}

void KTFileSearch::open(const KTString& folders, const KTString& pattern, const KTString& furtherFolder)
{
    std::vector<std::u16string> list = plat::splitIntoWords(folders, u";");
    if (!furtherFolder.isEmpty())
        list.push_back(furtherFolder.string());

    m_found.clear();
    if (plat::equalsIgnoreCase(plat::splitPath(pattern).extension, u".dll")) {
        m_found = plat::findLibraries(pattern, list);
    } else {
        for (const std::u16string& folder : list)
            std::ranges::move(findInFolder(folder, pattern), std::back_inserter(m_found));
    }
    // Lets next() take paths from the end, where removal moves no other element.
    std::ranges::reverse(m_found);
}

KTCode KTFileSearch::next(KTString& path)
{
    if (m_found.empty())
        return KTRStoreError(codes::noMoreFiles);
    path = std::move(m_found.back());
    m_found.pop_back();
    return success;
}
