#pragma once

// The string table. All texts are compiled in: the English ones, and those of other languages that stand on pages.
// English is used for texts that a language lacks. Locale 0 is the user's, in which numbers and dates are written, too.

struct KTMessage {
    std::uint32_t id;
    const char16_t* text;
};

// All messages of messages/*.en.txt that have a text, by rising number.
std::span<const KTMessage> getEnglishMessages();

struct KTTranslation {
    std::string_view language; // "de" or "zh_Hant"
    std::span<const KTMessage> messages; // by rising number
};

// One for each other file in messages. Where a language has several, the more specific ones come first.
std::span<const KTTranslation> getTranslations();
