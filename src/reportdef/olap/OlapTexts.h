#pragma once

#include "cube/OlapConnectionText.h"
#include "ktlib/base/KTResult.h"

// --- Names

KTString makeOlapIdentifier(KTString name); // blanks and "!()." become "_"

// The name of a field that stands for one level of a dimension: "Year, Level 2" or "Year, Level 2 (long)".
struct OlapLevelName {
    KTString name;
    std::int16_t level = 0; // negative: the name stands alone
    bool isLong = false;
    bool operator==(const OlapLevelName&) const = default;
};
KTString formatLevelQualifiedName(const OlapLevelName&);
OlapLevelName parseLevelQualifiedName(const KTString&); // a text without a level is the name, on level 0

// A member path is how older grids store a member: the names from the top down, each after two backslashes.
bool isPathAtLevel(const KTString& path, int level); // one name is level 0
enum class OlapNameForm : bool { atSigns, brackets }; // "@1997@Q1" and "[1997].[Q1]"
KTString makeOlapMemberUniqueName(KTString path, OlapNameForm); // without the name of the dimension
void stripDollarRuns(KTString&); // removes each "$" and what follows it before the next "]"

// --- Passwords and stored connection texts

// The key is that of the installation. Scrambled texts can be read everywhere, so they must hold no secret.
enum class OlapCipher : bool { scrambled, keyed };
KTString encipherOlapPassword(const KTString& plain, OlapCipher);
KTString decipherOlapPassword(const KTString& stored); // reads both forms, and plain text

OlapConnectionText createConnectionProperties(const KTString& stored);

// --- For designers

KTString extractColonField(const KTString& stored); // the kind of provider, between the first two colons
KTResult<KTString> getConnectionProperty(const OlapConnectionText&, std::u16string_view key); // olapMetaDataFailed

struct OlapConnectionParts {
    KTString dataSource;
    KTString server;
    KTString cube;
    KTString user;
};
KTResult<OlapConnectionParts> getConnectionParts(const KTString& stored);
