#pragma once

#include "ktlib/base/KTString.h"

// Splits a path of this system or another at "/" and "\": drive ("C:" or none), folder with its last separator,
// name, extension with its point.
void FNSplit(const KTString& path, KTString& drive, KTString& folder, KTString& name, KTString& extension);

KTString GetUNCPathName(const KTString& path); // absolute

// Returns the path by which a report in `folder` refers to the file `meant`: `given` if it leads there, else the
// absolute path. `folder` is empty if it isn't known yet.
KTString keepPath(const KTString& given, const KTString& meant, const KTString& folder);
