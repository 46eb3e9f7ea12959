#pragma once

// The string table. English texts are compiled in. Those of other languages lie in one folder, in files
// SUBSYSTEM.LANGUAGE.txt ("ktlib.de.txt", "ktlib.zh-TW.txt"), written like the English ones. English is used for texts
// that a language lacks.

// Sets the folder of the files, which are read on first use. Texts read from another folder are dropped.
void SetMessageFolder(std::u16string_view folder);
// The language for callers that name none. 0 is English.
void SetMessageLocale(std::uint32_t localeId);

struct KTMessage {
    std::uint32_t id;
    const char16_t* text;
};

// All messages of messages/*.en.txt that have a text, by rising number.
std::span<const KTMessage> getEnglishMessages();
