#pragma once

#include "print/format/objects/PFFormattedReportObject.h"

// An object whose content is laid out in lines: a text, a string field or a caption. It grows with its lines and is cut
// between them. The layout is made once, and the parts on later pages show further lines of it.
class PFFormattedLinesObject : public PFFormattedReportObject {
public:
    using PFFormattedReportObject::PFFormattedReportObject;

    const RDScriptTextLayout* getLayout() const { return m_layout.get(); } // null when only the frame is shown
    std::int32_t getFirstLine() const { return m_firstLine; }
    std::int32_t getLineCount() const { return m_lineCount; }

    KTResult<bool> fitAtPageBreak(PFObjectRequest&) override;
    bool clipAt(Twips limit) override;
    bool isBlank() const override;
    KTString getDisplayText() const override;
    void shrinkToContent() override;

protected:
    TwipRect getTextRect() const override;
    // Takes over the lines that earlier pages left. Returns false for an object that begins on this page.
    bool resumeLines(const PFObjectRequest&, std::int32_t maxLines);
    Twips getLineWidth() const;
    // Fills the line of a box that shows only one. Call it on a new layout before that is shared.
    void fillSingleLine(RDScriptTextLayout&, std::int32_t maxLines) const;
    void showLines(std::shared_ptr<const RDScriptTextLayout>, std::int32_t maxLines); // also sets the height
    std::int32_t countShownLines(
        const RDScriptTextLayout&, std::int32_t maxLines) const; // of an object that can't grow

    void draw(KTPort&, const TwipRect& content) const override;
    void dumpContent(KTString& out, TwipPoint offset, std::size_t depth) const override;

    std::shared_ptr<const RDScriptTextLayout> m_layout;

private:
    Twips getDesignedTextHeight() const;

    std::int32_t m_firstLine = 0;
    std::int32_t m_lineCount = 0; // on this page
    std::int32_t m_endLine = 0; // after the last line that the object shows on any page
};
