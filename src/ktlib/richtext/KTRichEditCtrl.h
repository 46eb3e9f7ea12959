#pragma once

#include "ktlib/base/KTCode.h"
#include "ktlib/richtext/KTRichFormat.h"

// A half-open range of code units.
struct KTTextRange {
    std::size_t start = 0;
    std::size_t end = 0;

    bool isEmpty() const { return start == end; }
    bool operator==(const KTTextRange&) const = default;
};

// Formatted text that can be read from and written to RTF. It is the text model of an edit control, and needs no
// window.
//
// Each paragraph but the last ends with "\r", so there is always at least one, which may be empty. A line break within
// a paragraph is "\v", a page break "\f". Ranges are clamped to the text.
class KTRichEditCtrl {
public:
    // These replace the whole content. The first form takes characters above 127 as Unicode, the second as bytes in the
    // document's code pages. Input that is not RTF returns versionMismatch. From damaged RTF, everything readable is
    // kept.
    KTCode readRtf(std::u16string_view);
    KTCode readRtf(std::string_view);
    std::string writeRtf() const; // plain ASCII

    const std::u16string& getText() const { return m_text; }
    std::u16string_view getText(KTTextRange) const;

    struct Paragraph {
        KTTextRange range; // without the "\r"
        const KTParagraphFormat& format;
    };
    std::size_t getParagraphCount() const { return m_paragraphs.size(); }
    Paragraph getParagraph(std::size_t index) const;
    std::size_t findParagraph(std::size_t position) const; // returns its index

    // A run is a stretch of text in one format. An empty range has one run, with the format at that position.
    struct Run {
        KTTextRange range;
        const KTCharFormat& format;
    };
    std::vector<Run> getRuns(KTTextRange) const;
    const KTCharFormat& getCharFormat(std::size_t position) const;

    // A new paragraph copies the format of the one it is split from. Joined paragraphs keep the format of the first.
    void replace(KTTextRange, std::u16string_view text, const KTCharFormat&);
    // Copies text with its character formats, and with the formats of the paragraphs that end within the source range.
    void replaceWith(KTTextRange, const KTRichEditCtrl& source, KTTextRange sourceRange);
    void append(std::u16string_view text, const KTCharFormat& format)
    {
        replace({m_text.size(), m_text.size()}, text, format);
    }
    void clear() { *this = {}; }

    void changeCharFormat(KTTextRange, const std::function<void(KTCharFormat&)>&);
    // Changes every paragraph that the range touches.
    void changeParagraphFormat(KTTextRange, const std::function<void(KTParagraphFormat&)>&);
    void setEndFormat(const KTCharFormat& format) { m_endFormat = format; } // the format of an empty last paragraph

private:
    template <typename Format>
    struct Span {
        std::size_t start;
        Format format;
    };

    KTTextRange clamp(KTTextRange) const;
    std::size_t splitRuns(std::size_t position);
    void mergeRuns(std::size_t index);
    KTCode readRtf(std::u16string_view units, bool areBytes);

    std::u16string m_text;
    std::vector<Span<KTCharFormat>> m_runs; // each extends to the start of the next; neighbours differ
    std::vector<Span<KTParagraphFormat>> m_paragraphs {{0, {}}};
    KTCharFormat m_endFormat;
};
