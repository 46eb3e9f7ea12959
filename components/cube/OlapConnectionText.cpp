/*
 * Splits a connection text into its head, parameters and name, and joins them again. parse() goes
 * through the text once, cutting what it has read off the front. It reports no errors: a piece
 * without "=" is dropped.
 */
#include "cube/OlapConnectionText.h"

#include "ktlib/base/KTText.h"
#include "query/base/QEProperty.h"

bool OlapConnectionText::Parameter::isPassword() const
{
    const KTString bare = name.view().substr(name.view().starts_with(u',') ? 1 : 0);
    return bare.equalsNoCase(u"PWD") || bare.equalsNoCase(u"PASSWD") || bare.equalsNoCase(u"PASSWORD");
}

bool OlapConnectionText::Parameter::isSecret() const { return QEProperty(name, value.view()).isSecret(); }

// Removes a value from the text and returns it. In quotes or braces it may hold anything, with the closing sign
// doubled.
static KTString takeParameterValue(std::u16string_view& rest, std::u16string_view ends)
{
    rest.remove_prefix(std::min(rest.find_first_not_of(u' '), rest.size()));
    KTString value;
    if (rest.starts_with(u'"') || rest.starts_with(u'{')) {
        const char16_t last = rest[0] == u'{' ? u'}' : u'"';
        std::size_t i = 1;
        // A doubled closing sign adds one, and a single one ends the loop with `i` behind it:
        // `{a}}b}` gives `a}b`. If none follows, the value takes all the rest.
        for (; i < rest.size() && (rest[i] != last || (++i < rest.size() && rest[i] == last)); ++i)
            value += rest[i];
        rest.remove_prefix(i);
        return value;
    }
    value = rest.substr(0, rest.find_first_of(ends));
    rest.remove_prefix(value.view().size());
    return value;
}

OlapConnectionText OlapConnectionText::parse(std::u16string_view rest)
{
    OlapConnectionText text;
    text.head = rest.substr(0, rest.find(u';'));
    rest.remove_prefix(text.head.view().size());
    // A value leaves its ";" in `rest`, which then ends an empty name and is skipped.
    for (std::size_t end; (end = rest.find_first_of(u"=;#")) != rest.npos;) {
        KTString name = rest.substr(0, end);
        const char16_t sign = rest[end];
        rest.remove_prefix(end + 1);
        if (sign == u'#') {
            text.name = rest;
            break;
        }
        name.trim();
        if (sign == u'=') {
            // A "#" in a password that further parameters follow is part of it. The name would be stored.
            Parameter& parameter = text.parameters.emplace_back(Parameter {name, {}});
            // The value is still empty here, so the name has to tell. `PWD=a#b;CUBE=c` has the
            // password `a#b`, but `PWD=a#b` has `a` and the name `b`.
            parameter.value =
                takeParameterValue(rest, parameter.isSecret() && rest.find(u';') != rest.npos ? u";" : u";#");
        }
    }
    return text;
}

KTString OlapConnectionText::format() const
{
    KTString text = head;
    for (const auto& [key, value] : parameters)
        text += u";" + key + u"=" + KTQuoteStringConverter::addQuotes(value);
    // The head reaches up to the first ";", so without parameters one is needed to keep "#" out of
    // it.
    if (name)
        text += (parameters.empty() ? u";#" : u"#") + *name;
    return text;
}

const KTString* OlapConnectionText::find(std::u16string_view parameter) const
{
    auto found = std::find_if(parameters.rbegin(), parameters.rend(),
        [&](const Parameter& each) { return each.name.equalsNoCase(parameter); });
    return found == parameters.rend() ? nullptr : &found->value;
}

KTString OlapConnectionText::get(std::u16string_view parameter) const
{
    const KTString* value = find(parameter);
    return value ? *value : KTString();
}

void OlapConnectionText::set(std::u16string_view parameter, KTString value)
{
    // Changes the one that find() sees. Earlier duplicates stay in the list.
    if (const KTString* present = find(parameter))
        const_cast<KTString&>(*present) = std::move(value);
    else
        parameters.push_back({parameter, std::move(value)});
}
