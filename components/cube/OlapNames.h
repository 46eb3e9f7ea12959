#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"

// Hosts and stored reports rely on these numbers.
enum class OlapAxisNumber : std::uint16_t {
    columns = 1,
    rows = 2,
    pages = 3, // the dimensions of which only the current member counts
};

constexpr OlapAxisNumber otherAxis(OlapAxisNumber axis)
{
    return axis == OlapAxisNumber::rows ? OlapAxisNumber::columns : OlapAxisNumber::rows;
}

// The unique name of a member is that of its dimension and the keys from level 1 down: [Time].[1997].[Q1]. A "]" in a
// key is doubled, and a null key is written as NULL, without brackets.
struct OlapMemberName {
    KTString dimension;
    std::vector<std::optional<KTString>> keys;

    KTString format() const;
    static void appendKey(KTString& uniqueName, const std::optional<KTString>& key);
    // Also reads [Time]@1997@Q1, in which "@" is doubled.
    static std::optional<OlapMemberName> parse(std::u16string_view);
};
KTString bracketOlapName(KTString);

// Hides or shows the positions of an axis that have all these members.
struct OlapTupleVisibility {
    bool hides = true;
    std::vector<KTString> members;
    bool inherits = false; // it also applies to the members below them

    bool operator==(const OlapTupleVisibility&) const = default;
};

// The text form: HideTuple( CurrentAxisSet(0, ALL), Tuple( {A},{B} ), INHERIT). A "}" in a name is doubled. These fail
// with notSupported, which they don't record.
KTResult<KTString> buildTupleVisibilityExpression(const OlapTupleVisibility&, OlapAxisNumber);
KTResult<OlapAxisNumber> parseTupleExpressionAxis(const KTString& expression);
KTResult<OlapTupleVisibility> parseTupleVisibilityExpression(const KTString& expression);
