/*
 * Writes a report as XML with the tags that its records name, and if wanted a schema of the
 * result. The calls for pairs, areas and sections open and close elements, for which m_open keeps
 * a stack, while the text gathers in a buffer that flush passes on. Each start tag goes through
 * writeStartTag, which also notes its names in m_elements. The schema is made from these, so it
 * can only be written at the end, when all elements are known.
 */
#include "platform/files/File.h"
#include "platform/files/Path.h"
#include "platform/files/Text.h"
#include "plugins/common/Base64.h"
#include "plugins/records/RecordJob.h"

#include <set>

namespace {

using Attributes = std::map<std::string, std::string>;

// Line breaks that XML doesn't know become LF, and other characters that it doesn't allow U+FFFD.
void appendEscaped(std::string& out, std::string_view text)
{
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        // Quotes, tabs and line breaks are escaped too, because attributes use this function as
        // well, and a parser would turn a plain tab or line break in one into a space. A tab
        // becomes "&#9;".
        if (c == '<' || c == '>' || c == '&' || c == '"' || c == '\t' || c == '\n' || c == '\r') {
            out += c == '<' ? "&lt;" : c == '>' ? "&gt;" : c == '&' ? "&amp;" : "&#" + std::to_string(c) + ";";
        } else if (c == '\v' || c == '\f') {
            out += "&#10;";
        } else if (c >= 0 && c < ' ') {
            // Where char is signed, the bytes of letters beyond ASCII are negative, and they must
            // not be taken for control characters.
            out += "\uFFFD";
        } else if (text.substr(i).starts_with("\xEF\xBF\xBE") || text.substr(i).starts_with("\xEF\xBF\xBF")) {
            out += "\uFFFD";
            // U+FFFE and U+FFFF take three bytes in UTF-8. The loop itself steps over the third.
            i += 2;
        } else {
            out += c;
        }
    }
}

// Makes a name that XML allows for elements and attributes: "Net price" becomes "Net_price", "2nd"
// becomes "_2nd", and an empty name "_". Different names may become the same one.
std::string toName(const char16_t* given)
{
    constexpr char16_t firstWideLetter = 0xC0;
    // Some letters below U+00C0, such as the micro sign, aren't allowed in XML names.
    auto isLetter = [](char16_t c) { return plat::isLetter(c) && (c < 0x80 || c >= firstWideLetter); };
    std::u16string name = given;
    std::ranges::replace_if(
        name, [&](char16_t c) { return !isLetter(c) && !plat::isAsciiDigit(c) && c != u'-' && c != u'.'; }, u'_');
    // An attribute named "xmlns" would declare a namespace instead of holding a value.
    const bool beginsWell = (isLetter(name[0]) || name[0] == u'_') && name != u"xmlns";
    return (beginsWell ? "" : "_") + plat::toUtf8(name);
}

const char* getAreaType(QPFAreaKind kind)
{
    // The kind is the index, so the names must keep the order of QPFAreaKind. The empty one holds
    // the place of index 5.
    constexpr const char* names[] = {
        "ReportHeader", "PageHeader", "GroupHeader", "Details", "GroupFooter", "", "PageFooter", "ReportFooter"};
    return names[static_cast<std::size_t>(kind)];
}

const char* getValueType(QPFValueType type)
{
    return isNumeric(type)               ? "number"
        : type == QPFValueType::boolean  ? "boolean"
        : type == QPFValueType::date     ? "date"
        : type == QPFValueType::time     ? "time"
        : type == QPFValueType::dateTime ? "dateTime"
                                         : "string";
}

// Writes the report's own tags. With a file name of its own it writes that file itself, and with "multiple files" a
// schema beside it.
class XmlJob final : public RecordJob {
public:
    XmlJob(const QPFReportRecord& mainReport, const QPFXmlOptions& options)
        : RecordJob(u"xml", mainReport)
        , m_options(options)
    {
        // Without a name the output goes the usual way of a RecordJob, and the option for multiple
        // files has no effect.
        if (!options.fileName || !*options.fileName)
            return;
        file.isNamed = 1;
        file.name = options.fileName;
        plat::PathParts parts = plat::splitPath(file.name);
        // The schema must not get the path of the document: "a.xml" leads to "a.xsd", but "a.xsd"
        // to "a.schema.xsd".
        parts.extension = plat::equalsIgnoreCase(parts.extension, u".xsd") ? u".schema.xsd" : u".xsd";
        m_schemaPath = parts.join();
        // The record points into m_schemaPath, which must therefore not change from here on.
        m_schemaFile = {.isNamed = 1, .name = m_schemaPath.c_str(), .extension = u"xsd"};
        fileList.files = {static_cast<std::uint16_t>(options.allowsMultipleFiles ? 2 : 1), m_files};
    }

private:
    static constexpr const char* declaration = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";

    void beginDocument() override
    {
        if (file.isNamed)
            checkWritten(m_document.begin(file.name), file.name);
        out += declaration;
        // An XML document needs one element around all others, so the root is written even if the
        // report leaves it out. The copy may end with this method, since m_open points to the name
        // in m_elements and not to the tag.
        QPFXmlTagRecord root = *report.xmlTag;
        root.isLeftOut = 0;
        open(&root, {});
    }

    // Both files are complete before either takes its place.
    void endDocument() override
    {
        // Ends the root element, which has to be in the buffer before the last flush.
        close();
        flush();
        plat::FileReplacement schema;
        if (fileList.files.count > 1) {
            const std::string text = makeSchema();
            checkWritten(schema.begin(m_schemaPath), m_schemaPath);
            checkWritten(schema.file.write(text.data(), text.size()), m_schemaPath);
            checkWritten(m_document.file.flush(), file.name); // A full disk may show only here.
            checkWritten(schema.commit(plat::FileReplacement::Content::canBeMadeAgain), m_schemaPath);
        }
        if (file.isNamed) {
            checkWritten(m_document.commit(plat::FileReplacement::Content::canBeMadeAgain), file.name);
            checkWritten(m_document.file.close(), file.name);
        }
    }

    void flush() override
    {
        if (!file.isNamed)
            return RecordJob::flush();
        checkWritten(m_document.file.write(out.data(), out.size()), file.name);
        // Otherwise the next flush would write the same text again.
        out.clear();
    }

    // --- The report

    void beginPair(const QPFAreaRecord& header) override
    {
        if (header.kind == QPFAreaKind::groupHeader)
            open(header.pair->xmlTag, {{"Type", "Group"}, {"Level", std::to_string(header.group->number)}});
        else
            open(header.pair->xmlTag, {{"Type", header.kind == QPFAreaKind::details ? "Details" : "Report"}});
    }
    void endPair() override { close(); }

    void beginArea(const QPFAreaRecord& area, const QPFSectionFormatRecord&) override
    {
        open(area.xmlTag, {{"Type", getAreaType(area.kind)}});
    }
    void endArea(const QPFSectionFormatRecord&) override { close(); }

    void writeSection(const QPFAreaRecord&, const QPFSectionRecord& section, const QPFSectionFormatRecord&) override
    {
        open(section.xmlTag, {});
        for (const QPFObjectRecord* object : section.objects) {
            // Unlike a section, an object whose tag is left out is skipped together with its
            // content, even if that is a subreport.
            if (isWritten(object->xmlTag) && getFormat(*object).isShown.value)
                writeObject(*object);
        }
        close();
    }

    std::function<void()> markPlace() override
    {
        // The stack has to shrink along with the output, or close would write end tags for
        // elements whose start was taken back. The elements that were open at the mark must still
        // be open when this is called.
        return [this, takeBack = RecordJob::markPlace(), depth = m_open.size()] {
            takeBack();
            m_open.resize(depth);
        };
    }

    void writeObject(const QPFObjectRecord& object)
    {
        Attributes attributes {{"Name", toUtf8(object.name)}};
        // Subreports and grids contain further elements, so they use open and close. Anything else
        // becomes a single element with text.
        if (isInPlace(object)) {
            open(object.xmlTag, std::move(attributes));
            exportSubreport(*object.subreport);
            return close();
        }
        if (object.kind == QPFObjectKind::grid) {
            open(object.xmlTag, std::move(attributes));
            writeGrid(object);
            return close();
        }

        std::string content;
        if (object.kind == QPFObjectKind::field) {
            const FieldValue value = readField(*object.field);
            attributes["Field"] = toUtf8(object.field->field->name);
            attributes["Type"] = getValueType(value.type);
            // A value that isn't text is given twice: plain in the attribute, and in the content
            // as the report shows it, so that other programs needn't undo its format. A null gets
            // "IsNull" instead of "Value", which tells it from an empty text.
            if (!value.bytes)
                attributes["IsNull"] = "true";
            else if (!isText(value.type))
                value.appendPlain(attributes["Value"]);
            appendShown(content, *object.field, value);
        } else if (showsText(object)) {
            appendShownText(content, object);
        } else if (object.kind == QPFObjectKind::blobField || object.kind == QPFObjectKind::ole) {
            const QPFPictureRecord* picture = nullptr;
            call(&QPFEngineCallbacks::getObjectPicture, &object, &picture);
            attributes["Type"] = "packedBitmap";
            appendBase64(content, {static_cast<const char*>(picture->bytes), picture->length});
            // appendEscaped would turn each line break into "&#10;".
            std::erase(content, '\n');
        }
        const std::string& name = writeStartTag(*object.xmlTag, std::move(attributes));
        appendEscaped(out, content);
        out += "</" + name + ">\n";
    }

    void writeGrid(const QPFObjectRecord& object)
    {
        // These tags don't come from the report, but they pass through writeStartTag like its own,
        // and so get into the schema.
        const QPFXmlTagRecord row {.name = u"GridRow"}, heading {.name = u"GridHeading"}, cell {.name = u"GridCell"};
        readGrid(object, {}, [&](const std::vector<GridEntry>& line) {
            open(&row, {});
            for (const GridEntry& entry : line) {
                Attributes attributes;
                // Headings and empty cells have only their text, without attributes.
                if (!entry.isHeading && entry.value.bytes) {
                    attributes["Field"] = toUtf8(entry.cell->object->field->field->name);
                    attributes["Type"] = getValueType(entry.value.type);
                    entry.value.appendPlain(attributes["Value"]);
                }
                const std::string& name = writeStartTag(entry.isHeading ? heading : cell, std::move(attributes));
                appendEscaped(out, entry.text);
                out += "</" + name + ">\n";
            }
            close();
            // Between two rows no start tag is half written, so a long grid can be passed on in
            // parts.
            flushIfFull();
        });
    }

    std::string getValue(const QPFXmlAttributeRecord& attribute) const
    {
        // Stays empty if the attribute refers to an object that is neither a field nor a text.
        std::string value;
        if (!attribute.object)
            value = toUtf8(attribute.text);
        else if (attribute.object->kind == QPFObjectKind::field)
            appendValue(value, *attribute.object, readField(*attribute.object->field), {});
        else if (attribute.object->kind == QPFObjectKind::text)
            appendShownText(value, *attribute.object);
        return value;
    }

    // --- Elements. One that is left out still has its children written.

    static bool isWritten(const QPFXmlTagRecord* tag) { return tag && !tag->isLeftOut; }

    const std::string& writeStartTag(const QPFXmlTagRecord& tag, Attributes attributes)
    {
        // The report's own attributes come last and replace given ones of the same name, such as
        // "Type". The map keeps one value for each name, as XML forbids an attribute to occur
        // twice in a tag.
        for (const QPFXmlAttributeRecord* attribute : tag.attributes)
            attributes[toName(attribute->name)] = getValue(*attribute);
        // An element that occurred before keeps its entry and gathers further attributes. Entries
        // of a std::map don't move when others are added, so the returned name and the pointers in
        // m_open stay valid.
        auto& [name, attributeNames] = *m_elements.try_emplace(toName(tag.name)).first;
        (out += '<') += name;
        for (const auto& [attribute, value] : attributes) {
            attributeNames.insert(attribute);
            appendEscaped(((out += ' ') += attribute) += "=\"", value);
            out += '"';
        }
        out += '>';
        return name;
    }

    void open(const QPFXmlTagRecord* tag, Attributes attributes)
    {
        // An element that is left out gets an entry too, so that each close meets the open it
        // belongs to.
        m_open.push_back(isWritten(tag) ? &writeStartTag(*tag, std::move(attributes)) : nullptr);
        if (m_open.back())
            out += '\n';
    }

    void close()
    {
        // Every close needs an earlier open, as the stack must not be empty here.
        if (m_open.back())
            out += "</" + *m_open.back() + ">\n";
        m_open.pop_back();
    }

    // One name may stand for several parts of a report, so the schema lists names and attributes, but no order.
    std::string makeSchema() const
    {
        std::string schema = declaration;
        // The group offers every element that was written, and each element may contain the group
        // any number of times, mixed with text. Thus any nesting fits, including the one that this
        // report has.
        schema += "<xs:schema xmlns:xs=\"http://www.w3.org/2001/XMLSchema\">\n<xs:group name=\"Content\"><xs:choice>\n";
        for (const auto& [name, attributes] : m_elements)
            schema += "  <xs:element ref=\"" + name + "\"/>\n";
        schema += "</xs:choice></xs:group>\n";
        for (const auto& [name, attributes] : m_elements) {
            schema += "<xs:element name=\"" + name + "\"><xs:complexType mixed=\"true\">\n"
                + "  <xs:group ref=\"Content\" minOccurs=\"0\" maxOccurs=\"unbounded\"/>\n";
            // Without a "use", an attribute is optional, which is needed for those that only some
            // elements of a name have, such as "IsNull".
            for (const std::string& attribute : attributes)
                schema += "  <xs:attribute name=\"" + attribute + "\" type=\"xs:string\"/>\n";
            schema += "</xs:complexType></xs:element>\n";
        }
        return schema + "</xs:schema>\n";
    }

    const QPFXmlOptions m_options;
    plat::FileReplacement m_document;
    std::u16string m_schemaPath;
    QPFOutputFile m_schemaFile;
    // The document stands first, so a count of 1 lists it alone. The pointers lead to members of
    // this job, which must therefore stay where it is.
    const QPFOutputFile* m_files[2] = {&file, &m_schemaFile};

    std::map<std::string, std::set<std::string>> m_elements; // the names that were written, with their attributes
    std::vector<const std::string*> m_open; // null for an element that is left out
};

} // namespace

const QPFFormatList& getFormats()
{
    static const FormatList list("XML", {{.name = u"XML"}});
    return list;
}

std::unique_ptr<QPFJob> createFormatJob(const QPFReportRecord& report, std::uint32_t, const QPOptions* options)
{
    // The index isn't needed, since getFormats lists a single format.
    return createJob<XmlJob, QPFXmlOptions>(report, options);
}
