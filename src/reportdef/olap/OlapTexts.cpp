/*
 * Translates OLAP names and connection texts from one spelling to another. Names of levels are
 * written and read back by a pair of functions, and member paths are turned into unique names. A
 * connection text is deciphered as a whole before it is parsed, so callers pass it in its stored
 * form.
 */
#include "reportdef/olap/OlapTexts.h"

#include "main/LogonText.h"

#include <charconv>

// --- Names

static constexpr std::u16string_view levelInfix = u", Level ", longSuffix = u" (long)";
static constexpr std::u16string_view pathSeparator = u"\\\\";

KTString makeOlapIdentifier(KTString name)
{
    // Different names can end up the same: "A B" and "A.B" both give "A_B".
    for (const std::u16string_view sign : {u" ", u"!", u"(", u")", u"."})
        name.replace(sign, u"_");
    return name;
}

KTString formatLevelQualifiedName(const OlapLevelName& name)
{
    if (name.level < 0)
        return name.name;
    KTString number;
    number.formatInt16s(name.level);
    return name.name + levelInfix + number + (name.isLong ? longSuffix : u"");
}

// The name of the dimension may have commas of its own, so the level is looked for from the end.
OlapLevelName parseLevelQualifiedName(const KTString& text)
{
    KTString lower = text;
    lower.makeLower();
    // Lowering can change the length of a text. A position found in the lowered one would then not
    // fit the original, so such a text is searched as it stands.
    const std::size_t start =
        lower.view().size() == text.view().size() ? lower.view().rfind(u", level ") : text.view().rfind(levelInfix);
    if (start == std::u16string_view::npos)
        return {.name = text};
    const KTString rest = text.view().substr(start + levelInfix.size());
    OlapLevelName name {.name = text.view().substr(0, start), .isLong = rest.find(longSuffix) != KTString::notFound};
    const std::string digits = rest.toUtf8();
    // For "Year, Level 2 (long)" the rest is "2 (long)", and reading stops at the blank with 2.
    // Without digits the level stays 0.
    std::from_chars(digits.data(), digits.data() + digits.size(), name.level);
    return name;
}

bool isPathAtLevel(const KTString& path, int level)
{
    int separators = 0;
    // Steps over both backslashes, so that a pair counts once. Two names have two pairs and are on
    // level 1.
    for (std::int32_t i = 0; (i = path.find(u"\\", i)) != KTString::notFound; i += 2)
        ++separators;
    return separators - 1 == level;
}

KTString makeOlapMemberUniqueName(KTString path, OlapNameForm form)
{
    if (form == OlapNameForm::atSigns) {
        if (path.find(pathSeparator) != KTString::notFound) // otherwise it may be in that form already
            path.replace(u"@", u"@@");
        path.replace(pathSeparator, u"@");
        return path;
    }
    if (path.view().starts_with(u'\\'))
        path = path.mid(pathSeparator.size());
    if (path.view().starts_with(u'['))
        return path;
    // This comes before the separators are replaced, since the brackets which those bring in must
    // not be doubled.
    path.replace(u"]", u"]]");
    path.replace(pathSeparator, u"].[");
    return u"[" + path + u"]";
}

void stripDollarRuns(KTString& text)
{
    // Each pass drops one "$": "[1997$ab].[Q1]" becomes "[1997].[Q1]".
    for (std::int32_t start; (start = text.find(u"$")) > 0;) {
        const std::int32_t end = text.find(u"]", start);
        if (end == KTString::notFound)
            return;
        text = text.left(start) + text.mid(end);
    }
}

// --- Passwords and stored connection texts

KTString encipherOlapPassword(const KTString& plain, OlapCipher cipher)
{
    return cipher == OlapCipher::keyed ? encodeLogonText(plain) : scrambleText(plain);
}

KTString decipherOlapPassword(const KTString& stored) { return decodeLogonText(stored); }

OlapConnectionText createConnectionProperties(const KTString& stored)
{
    return OlapConnectionText::parse(decipherOlapPassword(stored));
}
