#pragma once

#include "ktlib/base/KTCode.h"
#include "ktlib/base/KTString.h"
#include "reportdef/Forward.h"

class KTRecordArchive;
struct KTRecordLayout;

// An attribute that the user gave to an element of the XML output.
struct RDXmlAttribute {
    enum class ValueKind : std::int32_t { fieldObject = 0, text = 1 };

    KTString name; // unique in its tag
    KTString text; // the value, or the name of the field that gives it
    KTString secondText;
    ValueKind valueKind = ValueKind::text;
    std::int32_t option = 0;
    RDReportObject* boundObject = nullptr; // found by resolveAttributes; not stored

    static KTRecordLayout layout();
};

// The name and the attributes that an element of the report has in XML output.
class RDXmlTag {
public:
    KTString name;
    bool isNamed = false; // the name is stored only when this is set
    std::uint16_t isLeftOut = 0; // of XML output, as it belongs to the look of pages
    std::vector<RDXmlAttribute> attributes;

    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&); // an empty record leaves the tag as it is
    static KTRecordLayout layout(); // of a tag with a name

    // Finds the objects that supply the attributes' values. An attribute without such an object becomes a text.
    void resolveAttributes(RDReportDefinition&);

    // --- For designers
    void addAttribute(RDXmlAttribute); // replaces an attribute of the same name
};

bool isXmlNameChar(char16_t);
