#pragma once

#include <cstdint>
#include <span>

struct KTMessage {
    std::uint32_t id;
    const char16_t* text;
};

// All messages of messages/*.en.txt, by rising number.
std::span<const KTMessage> getEnglishMessages();
