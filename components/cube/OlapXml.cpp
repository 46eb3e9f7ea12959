/*
 * Moves one XML document between UTF-16 text, a pugixml tree and KTString. A text is accepted only
 * after its length, its syntax and its depth have been checked, in that order.
 */
#include "cube/OlapXml.h"

namespace {

// The document element has depth 0, so 64 levels pass. A false result ends the walk and becomes
// the result of traverse.
struct DepthCheck final : pugi::xml_tree_walker {
    bool for_each(pugi::xml_node&) override { return static_cast<std::size_t>(depth()) < OlapXml::maxDepth; }
};

struct XmlTextWriter final : pugi::xml_writer {
    void write(const void* data, std::size_t size) override { text.append(static_cast<const char*>(data), size); }
    std::string text;
};

} // namespace

// The parser skips document type declarations, and so knows only the predefined entities.
bool OlapXml::load(std::u16string_view text)
{
    if (text.size() > maxLength)
        return false;
    const pugi::xml_parse_result result =
        m_document.load_buffer(text.data(), text.size() * sizeof(char16_t), pugi::parse_default, pugi::encoding_utf16);
    // Thrown rather than returned, so that false only ever tells of the text.
    if (result.status == pugi::status_out_of_memory)
        throw std::bad_alloc();
    DepthCheck check;
    return result && m_document.traverse(check);
}

KTString OlapXml::toText() const
{
    XmlTextWriter writer;
    m_document.save(writer, "", pugi::format_raw | pugi::format_no_declaration, pugi::encoding_utf8);
    return KTString::fromUtf8(writer.text);
}

KTString OlapXml::getText(pugi::xml_node node, const char* attribute)
{
    return KTString::fromUtf8(node.attribute(attribute).value());
}

void OlapXml::setText(pugi::xml_node node, const char* attribute, const KTString& text)
{
    set(node, attribute, text.toUtf8().c_str());
}
