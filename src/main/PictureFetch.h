#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"

class KTDoc;

// Reads the bytes at a picture's location, which is a path or an http or https URL. A relative path starts in the
// folder of the document's main report. Locations often come from data, so only regular files are read, and nothing
// larger than the setting MaxPictureMegabytes. The caller checks that the bytes are a picture.
//
// A server that stays silent for half a minute fails, and a transfer ends when `isCancelled` says so.
KTResult<std::vector<std::byte>> fetchPicture(
    const KTString& location, KTDoc*, const std::function<bool()>& isCancelled = {});

// Escapes the characters that a URL may not contain, as UTF-8. Valid escapes are kept.
std::string normaliseURL(std::u16string_view url);
