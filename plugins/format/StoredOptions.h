#pragma once

#include "export/interface/QPOptions.h"

#include <charconv>

// The options of a format as the text that a report keeps for it: a line for each member that linkStored() names.
class StoredOptions {
public:
    template <typename Options>
    static std::string encode(Options options)
    {
        StoredOptions stored;
        options.linkStored(stored);
        return stored.m_text;
    }

    // Members that the text lacks keep their defaults.
    template <typename Options>
    static Options decode(const char* text)
    {
        StoredOptions stored;
        stored.m_isDecoding = true;
        stored.m_text = std::string("\n") + (text ? text : "");
        Options options;
        options.linkStored(stored);
        return options;
    }

    template <typename Number>
    void operator()(const char* name, Number& member)
    {
        auto number = +member;
        char digits[32];
        std::string value(digits, std::to_chars(digits, std::end(digits), number).ptr);
        linkLine(name, value);
        std::from_chars(value.data(), value.data() + value.size(), number);
        member = static_cast<Number>(number);
    }
    void operator()(const char* name, QPText&);

private:
    void linkLine(const char* name, std::string& value);

    bool m_isDecoding = false;
    std::string m_text;
};
