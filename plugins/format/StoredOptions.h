#pragma once

#include "export/interface/QPOptions.h"

#include <list>

// The options of a format as the text that a report keeps for it: a line "name=value" for each member. It never holds
// a password, nor the name of a file, since a report must not decide which files are written.
class StoredOptions {
public:
    template <typename Options>
    static std::string encode(Options options)
    {
        StoredOptions stored;
        stored.linkMembers(options);
        return stored.m_text;
    }

    // Members that the text lacks keep their defaults. The texts in the result live as long as this object.
    template <typename Options>
    Options decode(const char* text)
    {
        m_isDecoding = true;
        m_text = std::string("\n") + (text ? text : "");
        Options options;
        linkMembers(options);
        return options;
    }

private:
    void linkMembers(QPFNumberAndDateOptions&);
    void linkMembers(QPFSeparatedValuesOptions&);
    void linkMembers(QPFPaginatedTextOptions&);
    void linkMembers(QPFPageRangeOptions&);
    void linkMembers(QPFEditableRtfOptions&);
    void linkMembers(QPFWorksheetOptions&);
    void linkMembers(QPFOdbcOptions&);
    void linkMembers(QPFHtmlOptions&);
    void linkMembers(QPFXmlOptions&);

    template <typename Number>
    void link(const char* name, Number&);
    void link(const char* name, const char16_t*&);
    void linkLine(const char* name, std::string& value);

    bool m_isDecoding = false;
    std::string m_text;
    std::list<std::u16string> m_decodedTexts;
};
