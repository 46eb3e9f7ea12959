#pragma once

#include "ktlib/base/KTCode.h"
#include "ktlib/richtext/KTRichFormat.h"

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

// From one position to before another, in code units.
struct KTTextRange {
    std::size_t start = 0;
    std::size_t end = 0;

    bool isEmpty() const { return start == end; }
    bool operator==(const KTTextRange&) const = default;
};

// Formatted text that reads and writes RTF. It is the text of an edit control without the control: there is no window,
// and it works wherever the engine does.
//
// A paragraph ends with "\r", the last one with the text. So there is always a paragraph, if an empty one. Line breaks
// within a paragraph are "\v", page breaks "\f". Ranges are cut to the text.
class KTRichEditCtrl {
public:
    // Replace everything. In the first form characters above 127 are what they are, in the second they are bytes of the
    // document's code pages. Text that is no RTF answers versionMismatch; of a damaged one everything readable stays.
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
    std::size_t findParagraph(std::size_t position) const; // its index

    // The pieces of one format that make up the range. An empty range has one, with the format that holds there.
    struct Run {
        KTTextRange range;
        const KTCharFormat& format;
    };
    std::vector<Run> getRuns(KTTextRange) const;
    const KTCharFormat& getCharFormat(std::size_t position) const;

    // New paragraphs look like the one in which they are made; a joined one looks like its first part.
    void replace(KTTextRange, std::u16string_view text, const KTCharFormat&);
    // With the formats of the other text, also of the paragraphs that end in its range.
    void replaceWith(KTTextRange, const KTRichEditCtrl& source, KTTextRange sourceRange);
    void append(std::u16string_view text, const KTCharFormat& format)
    {
        replace({m_text.size(), m_text.size()}, text, format);
    }
    void clear() { *this = {}; }

    void changeCharFormat(KTTextRange, const std::function<void(KTCharFormat&)>&);
    // Of every paragraph that the range touches.
    void changeParagraphFormat(KTTextRange, const std::function<void(KTParagraphFormat&)>&);
    void setEndFormat(const KTCharFormat& format) { m_endFormat = format; } // what an empty last paragraph shows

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
    std::vector<Span<KTCharFormat>> m_runs; // each to the start of the next one; neighbours differ
    std::vector<Span<KTParagraphFormat>> m_paragraphs {{0, {}}};
    KTCharFormat m_endFormat;
};
