#pragma once

#include "ktlib/base/KTString.h"

#include <pugixml.hpp>

// XML texts may come from a report file. They are limited in size and depth, and no entity is ever fetched.
class OlapXml {
public:
    static constexpr std::size_t maxLength = 16'000'000;
    static constexpr std::size_t maxDepth = 64;

    bool load(std::u16string_view); // false unless the text is well-formed and within the limits
    pugi::xml_node getRoot() const { return m_document.document_element(); }
    pugi::xml_node createRoot(const char* name) { return add(m_document, name); }
    KTString toText() const;

    static bool isNamed(pugi::xml_node node, std::string_view name) { return node.name() == name; }
    static KTString getText(pugi::xml_node, const char* attribute); // empty when it is missing
    static void setText(pugi::xml_node, const char* attribute, const KTString&);

    // The library leaves out that for which it has no memory, so whoever writes uses these.
    static pugi::xml_node add(pugi::xml_node parent, const char* name)
    {
        const pugi::xml_node added = parent.append_child(name);
        return added ? added : throw std::bad_alloc();
    }
    static void set(pugi::xml_node node, const char* attribute, const auto& value)
    {
        if (!node.append_attribute(attribute).set_value(value))
            throw std::bad_alloc();
    }

private:
    pugi::xml_document m_document;
};
