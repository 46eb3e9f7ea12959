#pragma once

#include "ktlib/base/KTString.h"

// Splits a path of this system or another at "/" and "\": drive ("C:" or none), folder with its last separator,
// name, extension with its point.
void FNSplit(const KTString& path, KTString& drive, KTString& folder, KTString& name, KTString& extension);

KTString GetUNCPathName(const KTString& path); // absolute

// A report in `folder` is to name the file `meant`. Returns `given`, the name that it had for it, if that will do, else
// the whole path. The folder is empty if nobody knows where the report will be.
KTString keepPath(const KTString& given, const KTString& meant, const KTString& folder);
