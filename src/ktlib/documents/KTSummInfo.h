#pragma once

#include "ktlib/base/KTString.h"
#include "ktlib/calendar/KTCalendar.h"
#include "platform/storage/PropertySet.h"

// A document's title, author and similar information. It is kept in the standard property set, where other programs
// find it too. Absent information reads as empty texts.
class KTSummInfo {
public:
    KTSummInfo(); // created now

    KTString GetTitle() const { return getText(title); }
    KTString GetSubject() const { return getText(subject); }
    KTString GetAuthor() const { return getText(author); }
    KTString GetKeywords() const { return getText(keywords); }
    KTString GetComments() const { return getText(comments); }
    KTString GetTemplate() const { return getText(templateName); }
    KTString GetAppName() const { return getText(application); }

    // Each returns whether the text was accepted.
    bool SetTitle(const KTString& text) { return setText(title, text); }
    bool SetSubject(const KTString& text) { return setText(subject, text); }
    bool SetAuthor(const KTString& text) { return setText(author, text); }
    bool SetKeywords(const KTString& text) { return setText(keywords, text); }
    bool SetComments(const KTString& text) { return setText(comments, text); }
    bool SetTemplate(const KTString& text) { return setText(templateName, text); }
    bool SetAppName(const KTString& text) { return setText(application, text); }

    KTDate getCreateDate() const; // noDate when it is not known

    // The preview picture in clipboard form: length, -1, the number of the format, then the picture. Empty: none.
    void setThumbnail(std::span<const std::byte> block) { m_properties.setBlock(thumbnail, block); }

    void load(plat::IStorage&); // missing or damaged information reads as empty
    KTCode store(plat::IStorage&) const;

private:
    // The numbers are those of the property set.
    enum Property : std::uint32_t {
        title = 2,
        subject = 3,
        author = 4,
        keywords = 5,
        comments = 6,
        templateName = 7,
        created = 12,
        thumbnail = 17,
        application = 18,
    };
    KTString getText(Property property) const { return m_properties.getText(property); }
    bool setText(Property, const KTString& text);

    plat::PropertySet m_properties;
};
