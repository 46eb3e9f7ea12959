#pragma once

#include "ktlib/base/KTString.h"

// Splits a path of this system or another at "/" and "\": drive ("C:" or none), folder with its last separator,
// name, extension with its point.
void FNSplit(const KTString& path, KTString& drive, KTString& folder, KTString& name, KTString& extension);

KTString GetUNCPathName(const KTString& path); // absolute
bool EquivalentFilePaths(const KTString& a, const KTString& b); // both name one file, which may be missing

KTString GetCurModuleDirectory(); // the folder of the engine's library, with its last separator
KTString GetPersonalFolder(); // the user's documents; empty when the user has no home folder
