#include "ktlib/base/KTText.h"

#include <unicode/coll.h>
#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <compare>

static const icu::Collator& rootCollator()
{
    static const std::unique_ptr<icu::Collator> collator = [] {
        UErrorCode status = U_ZERO_ERROR;
        std::unique_ptr<icu::Collator> made(icu::Collator::createInstance(icu::Locale::getRoot(), status));
        assert(U_SUCCESS(status)); // the root rules are part of ICU itself
        return made;
    }();
    return *collator;
}

static std::int16_t compareInRootOrder(std::u16string_view a, std::u16string_view b)
{
    UErrorCode status = U_ZERO_ERROR;
    int order = rootCollator().compare(
        a.data(), static_cast<std::int32_t>(a.size()), b.data(), static_cast<std::int32_t>(b.size()), status);
    if (order == 0)
        order = a.compare(b);
    return static_cast<std::int16_t>((order > 0) - (order < 0));
}

std::int16_t StrCmp(std::u16string_view a, std::u16string_view b, std::uint32_t) { return compareInRootOrder(a, b); }

std::int16_t StrCmpI(std::u16string_view a, std::u16string_view b, std::uint32_t)
{
    icu::UnicodeString first(a.data(), static_cast<std::int32_t>(a.size()));
    icu::UnicodeString second(b.data(), static_cast<std::int32_t>(b.size()));
    first.foldCase();
    second.foldCase();
    auto view = [](const icu::UnicodeString& text) {
        return std::u16string_view(text.getBuffer(), static_cast<std::size_t>(text.length()));
    };
    return compareInRootOrder(view(first), view(second));
}

bool StringStartsWith(std::u16string_view text, std::u16string_view prefix, KTCase letterCase)
{
    if (letterCase == KTCase::exact)
        return text.starts_with(prefix);
    return text.size() >= prefix.size()
        && std::equal(prefix.begin(), prefix.end(), text.begin(), [](char16_t a, char16_t b) {
               return a == b || u_foldCase(a, U_FOLD_CASE_DEFAULT) == u_foldCase(b, U_FOLD_CASE_DEFAULT);
           });
}
