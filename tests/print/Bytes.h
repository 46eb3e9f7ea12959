#pragma once

#include "reportdef/fieldmgr/values/RDTypedValue.h"

// Bytes of a stored form, written out by hand.
struct Bytes : RDValueBytes {
    Bytes& u8(auto... numbers) { return put<std::uint8_t>(numbers...); }
    Bytes& u16(auto... numbers) { return put<std::uint16_t>(numbers...); }
    Bytes& u32(auto... numbers) { return put<std::uint32_t>(numbers...); }
    Bytes& f64(auto... numbers) { return put<double>(numbers...); }
    Bytes& zeros(std::size_t count) { return add(RDValueBytes(count)); }
    Bytes& text(std::u16string_view text) { return add(textToValueBytes(text)); } // with its terminating 0
    // A name in a record.
    Bytes& name(std::u16string_view text) { return u32(text.size()).add(std::as_bytes(std::span(text))); }
    Bytes& record(int type, int version, int level, const Bytes& content = {})
    {
        return u16(type, version, level).u32(content.size()).add(content);
    }
    Bytes& add(std::span<const std::byte> bytes)
    {
        for (std::byte byte : bytes)
            push_back(byte);
        return *this;
    }

private:
    template <typename T>
    Bytes& put(auto... numbers)
    {
        (add(toValueBytes(static_cast<T>(numbers))), ...);
        return *this;
    }
};
