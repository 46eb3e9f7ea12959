#pragma once

#include "ktlib/richtext/KTRichEditCtrl.h"
#include "reportdef/paragraphs/RDTextContent.h"

// An editor of formatted text with embedded fields, for an owner that shows it. It has no window of its own.
//
// A field is the text "{", a hidden key, the field's name and "}". It is selected, skipped and deleted as one
// character. Fields are found by their keys whenever they are needed, so they stay attached when their text is moved.
class CRichTextEditCtrl {
public:
    struct Owner {
        std::function<void(const TwipRect&)> onResizeRequest;
        std::function<void()> onControlEnter;
    };
    struct FieldEntry {
        RDFieldUse<> field;
        RDFieldFormat fieldFormat;
        RDFontColour fontColour;
    };
    enum class Key { backspace, del, enter, tab, left, up, right, down };
    enum class Modifier { none, shift, control };
    enum class ClipboardFormat { text, rtf, html }; // their data is UTF-8; HTML may follow lines of a header

    // The fonts and fields are those of one report, which must outlive the editor.
    explicit CRichTextEditCtrl(FontManager& fonts, Owner owner = {})
        : m_fonts(fonts)
        , m_owner(std::move(owner))
    {
    }

    // --- Content
    const KTRichEditCtrl& getRichText() const { return m_text; }
    KTCode writeParagraphs(const RDTextContent&); // appends
    KTCode readParagraphs(RDTextContent&) const; // replaces its paragraphs
    Twips getDefaultTabStop() const { return RDParagraphFormat::defaultTabWidth; }
    void requestResize(const TwipRect&) const;

    // --- The selection
    KTTextRange getSelection() const { return {std::min(m_anchor, m_caret), std::max(m_anchor, m_caret)}; }
    std::size_t getCaret() const { return m_caret; }
    void setSelection(std::size_t anchor, std::size_t caret); // is widened to whole fields
    std::size_t snapToField(std::size_t position) const; // returns the nearer end for a position within a field
    FieldEntry* getSelectedField(); // null unless exactly one field is selected

    // --- Editing
    void onKeyDown(Key, Modifier = Modifier::none);
    void replaceSelection(std::u16string_view text);
    void moveSelection(std::size_t position); // drag and drop
    bool undo(); // returns false if there is nothing to undo
    std::string copySelection() const; // as RTF
    KTCode pasteClipboard(ClipboardFormat, std::string_view data);
    KTCode insertHtml(std::string_view utf8);
    KTCode insertFile(const KTString& path); // HTML or RTF

    // --- Formats of the selection. What differs within it is missing from a result; what is missing isn't set.
    KTFontDesc getSelectionFontDesc() const;
    std::optional<std::uint32_t> getSelectionColour() const;
    std::optional<Twips> getSelectionSpacing() const;
    // Embedded fields get the font and the colour too, and then the change can't be undone.
    void setSelectionFormat(const KTFontDesc&, std::optional<std::uint32_t> colour, std::optional<Twips> spacing);
    void setSelectionSpacing(Twips spacing) { setSelectionFormat({}, std::nullopt, spacing); }
    RDParagraphProperties getSelectionParagraphFormat() const;
    void setSelectionParagraphFormat(const RDParagraphProperties&);
    std::optional<VXAlignment> getSelectionAlignment() const { return getSelectionParagraphFormat().alignment; }
    std::optional<std::int32_t> getSelectionRtl() const { return getSelectionParagraphFormat().readingOrder; }

private:
    struct Marker {
        KTTextRange extent;
        KTTextRange key;
        KTTextRange getName() const { return {key.end, extent.end - 1}; }
    };
    struct State {
        KTRichEditCtrl text;
        KTTextRange selection;
    };

    std::vector<Marker> findMarkers(const KTRichEditCtrl&) const;
    std::vector<Marker> getFields() const; // the markers whose keys are registered
    const FieldEntry& getEntry(const Marker& field) const { return m_registry.find(m_text.getText(field.key))->second; }
    std::optional<KTTextRange> findFieldAround(std::size_t position) const; // its ends don't count
    std::u16string registerField(RDFieldDefinition*, const RDFieldFormat&, const RDFontColour&); // returns the key
    KTCode writeParagraphsTo(KTRichEditCtrl&, const RDTextContent&);
    void adoptPastedFields(KTRichEditCtrl& pasted);
    bool applyFontToFields(const KTFontDesc&, std::optional<std::uint32_t> colour); // returns whether there were any

    KTCharFormat getTypingFormat() const;
    std::vector<KTCharFormat> getSelectedFormats() const;
    void rememberForUndo();
    void insert(const KTRichEditCtrl&);
    KTCode insertRtf(std::string_view);
    void deleteCharacter(Key);
    std::size_t step(std::size_t position, Key) const; // returns where an arrow key leads

    FontManager& m_fonts;
    const Owner m_owner;
    KTRichEditCtrl m_text;
    std::size_t m_anchor = 0;
    std::size_t m_caret = 0;
    std::optional<KTCharFormat> m_typingFormat; // was set for an empty selection
    std::map<std::u16string, FieldEntry, std::less<>> m_registry; // entries are never removed
    std::vector<State> m_undo;
};
