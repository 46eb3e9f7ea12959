/*
 * Passes path questions to the platform and decides whether a report keeps a relative path.
 */
#include "ktlib/files/KTPaths.h"

#include "platform/files/Path.h"

void FNSplit(const KTString& path, KTString& drive, KTString& folder, KTString& name, KTString& extension)
{
    plat::PathParts parts = plat::splitPath(path);
    drive = std::move(parts.drive);
    folder = std::move(parts.folder);
    name = std::move(parts.name);
    extension = std::move(parts.extension);
}

KTString GetUNCPathName(const KTString& path) { return plat::networkPath(path); }

KTString keepPath(const KTString& given, const KTString& meant, const KTString& folder)
{
    if (given.isEmpty() || plat::isAbsolutePath(given))
        return given;
    const KTString whole = GetUNCPathName(meant);
    // Both sides are compared in the form GetUNCPathName gives. Without a folder a relative path
    // can't be checked, so the absolute one is returned.
    return !folder.isEmpty() && whole == GetUNCPathName(plat::makeAbsolutePath(given, folder)) ? given : whole;
}
