/*
 * Writes and reads the text forms of member names and of the expressions that hide or show tuples.
 * Both put names between delimiters: enclose() doubles the closing one inside a name, and
 * takeUntil() undoes this while it consumes the text from the front. The parsers pass takeUntil()
 * a test of what may follow a name, which lets them also read texts without doubling.
 */
#include "cube/OlapNames.h"

#include "messages/ktlib.h"

static constexpr std::u16string_view nullKeyText = u"NULL";

// Only the closing delimiter is doubled, as an opening one can't end the name: a[b]c becomes
// [a[b]]c].
static KTString enclose(KTString text, char16_t first, char16_t last)
{
    text.replace(std::u16string(1, last), std::u16string(2, last));
    return KTString(first) + text + KTString(last);
}

KTString bracketOlapName(KTString name) { return enclose(std::move(name), u'[', u']'); }

// Removes the text up to and including the delimiter, and returns it. A doubled delimiter stands for itself. So does a
// single one where `canFollow` rejects what follows: older texts have no doubling. Returns nothing if there is no end.
template <typename Test>
static std::optional<KTString> takeUntil(std::u16string_view& rest, char16_t delimiter, Test canFollow)
{
    KTString text;
    for (std::size_t i = 0; i < rest.size(); ++i) {
        if (rest[i] == delimiter) {
            const std::u16string_view after = rest.substr(i + 1);
            if (after.starts_with(delimiter)) {
                // Skips the first of the pair; the second is added to the text below.
                ++i;
            } else if (canFollow(after)) {
                // The caller's text is shortened only on success. Without an end it stays as it
                // was.
                rest = after;
                return text;
            }
        }
        text += rest[i];
    }
    return {};
}

// --- Member names

KTString OlapMemberName::format() const
{
    KTString text = bracketOlapName(dimension);
    for (const std::optional<KTString>& key : keys)
        appendKey(text, key);
    return text;
}

void OlapMemberName::appendKey(KTString& uniqueName, const std::optional<KTString>& key)
{
    uniqueName += u'.';
    uniqueName += key ? bracketOlapName(*key) : KTString(nullKeyText);
}

static std::optional<KTString> takeBracketed(std::u16string_view& rest)
{
    if (!rest.starts_with(u'['))
        return {};
    rest.remove_prefix(1);
    // In [a]b] the first bracket is followed by "b", so it belongs to the name, which is "a]b".
    return takeUntil(rest, u']', [](std::u16string_view after) {
        return after.empty() || after.starts_with(u".[") || after.starts_with(u".NULL") || after.starts_with(u'@');
    });
}

std::optional<OlapMemberName> OlapMemberName::parse(std::u16string_view rest)
{
    std::optional<KTString> dimension = takeBracketed(rest);
    if (!dimension)
        return {};
    OlapMemberName name {*dimension, {}};
    if (rest.starts_with(u'@')) {
        const std::u16string path = std::u16string(rest.substr(1)) + u'\0' + u'@'; // the zero keeps a last "@@" apart
        // For [Time]@1997@Q1 the first turn takes "1997" and the second "Q1" with the added zero,
        // which is cut off because nothing is left. A key NULL is plain text in this form.
        for (rest = path; auto key = takeUntil(rest, u'@', [](auto) { return true; });)
            name.keys.push_back(rest.empty() ? key->left(key->getCharCount() - 1) : *key);
        return name;
    }
    while (rest.starts_with(u'.')) {
        rest.remove_prefix(1);
        // Without brackets this is the null key, whereas [NULL] is a key with that text. If more
        // letters follow, as in NULLS, the loop ends with a rest and the name is refused.
        if (rest.starts_with(nullKeyText)) {
            rest.remove_prefix(nullKeyText.size());
            name.keys.emplace_back();
        } else if (std::optional<KTString> key = takeBracketed(rest)) {
            name.keys.push_back(std::move(key));
        } else {
            return {};
        }
    }
    return rest.empty() ? std::optional(name) : std::nullopt;
}

// --- Tuple expressions

static constexpr std::u16string_view hideCommand = u"HideTuple", showCommand = u"ShowTuple";
static constexpr std::u16string_view axisFunction = u"CurrentAxisSet";

KTResult<KTString> buildTupleVisibilityExpression(const OlapTupleVisibility& tuple, OlapAxisNumber axis)
{
    // The text numbers the axes 0 and 1, not 1 and 2 as the enumeration does, and has no number
    // for pages.
    if (axis != OlapAxisNumber::columns && axis != OlapAxisNumber::rows)
        return codes::notSupported;
    KTString text = KTString(tuple.hides ? hideCommand : showCommand) + u"( " + axisFunction;
    text += axis == OlapAxisNumber::columns ? u"(0, ALL), Tuple( " : u"(1, ALL), Tuple( ";
    for (const KTString& member : tuple.members) {
        // Compares addresses, not texts, so the comma is also right when a later member equals the
        // first.
        if (&member != &tuple.members.front())
            text += u',';
        text += enclose(member, u'{', u'}');
    }
    return text + (tuple.inherits ? u" ), INHERIT)" : u" ))");
}

KTResult<OlapAxisNumber> parseTupleExpressionAxis(const KTString& expression)
{
    const std::int32_t start = expression.find(axisFunction);
    if (start == KTString::notFound)
        return codes::notSupported;
    const std::int32_t open = expression.find(u"(", start);
    // Takes what lies between the parenthesis and the first comma: "0" from CurrentAxisSet(0,
    // ALL).
    KTString number = expression.mid(open + 1, expression.find(u",", start) - open - 1);
    number.trim();
    if (number == u"0")
        return OlapAxisNumber::columns;
    if (number == u"1")
        return OlapAxisNumber::rows;
    return codes::notSupported;
}

KTResult<OlapTupleVisibility> parseTupleVisibilityExpression(const KTString& expression)
{
    // The names of the members may hold the words of the commands.
    std::u16string_view rest = expression;
    const KTString commands = rest.substr(0, rest.find(u'{'));
    OlapTupleVisibility tuple;
    tuple.hides = commands.find(hideCommand) != KTString::notFound;
    if (!tuple.hides && commands.find(showCommand) == KTString::notFound)
        return codes::notSupported;
    // The axis isn't part of the result, but an expression without a valid one is refused.
    TRY(parseTupleExpressionAxis(commands));

    // A single "}" ends a name only if a comma, a parenthesis, another name or the end comes next,
    // after any spaces. So {a}b} holds the name "a}b".
    auto endsName = [](std::u16string_view after) {
        const std::size_t next = after.find_first_not_of(u' ');
        return next == after.npos || after[next] == u',' || after[next] == u')' || after[next] == u'{';
    };
    for (std::size_t open; (open = rest.find(u'{')) != rest.npos;) {
        // A "}" between two names belongs to neither, so the text can't be split reliably.
        if (rest.find(u'}') < open)
            return codes::notSupported;
        rest.remove_prefix(open + 1);
        std::optional<KTString> member = takeUntil(rest, u'}', endsName);
        if (!member)
            return codes::notSupported;
        member->trim();
        tuple.members.push_back(*std::move(member));
    }
    // Only the text after the last member is left here, so a member with this word in its name
    // doesn't count.
    tuple.inherits = rest.find(u"INHERIT") != rest.npos;
    return tuple;
}
