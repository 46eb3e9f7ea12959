#pragma once

#include "ktlib/archive/Imploded.h"
#include "older/Seeds.h"
#include "print/Bytes.h"

#include <gtest/gtest.h>

// A narrow text with its terminator, or in a field of a fixed size.
inline Bytes narrow(std::string text, std::size_t size = 0)
{
    text.resize(size > 0 ? size : text.size() + 1);
    return Bytes().add(std::as_bytes(std::span(text)));
}

inline Bytes imploded(std::span<const std::byte> bytes) { return Bytes().add(implode(bytes)); }

// A stream of tagged records.
struct Tagged : Bytes {
    Tagged& record(int tag, std::span<const std::byte> value = {})
    {
        u16(tag, value.size()).add(value);
        return *this;
    }
    Tagged& words(int tag, auto... numbers) { return record(tag, Bytes().u16(numbers...)); }
    Tagged& text(int tag, const std::string& text) { return record(tag, narrow(text)); }
    Tagged& then(std::span<const std::byte> records)
    {
        add(records);
        return *this;
    }
};
