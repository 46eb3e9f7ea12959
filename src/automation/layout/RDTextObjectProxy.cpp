/*
 * Lets an automation host read and change a text object: its text, font, paragraph format and
 * options. Most setters of content and format pass through changeContent, which wraps the change,
 * and then report it with textChanged. Paragraph properties are read from the first paragraph but
 * written to the whole text, so after a setter the getter speaks for all paragraphs. The font
 * object handed to the host stays connected: a change made in it comes back through
 * followFontObject.
 */
#include "automation/base/VCOMValues.h"
#include "automation/layout/CMFieldElements.h"
#include "automation/layout/FieldFormatMembers.h"
#include "automation/layout/HeldFont.h"
#include "automation/layout/RDReportObjectProxy.h"
#include "interfaces/ITextObjectFront.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/reportobj/RDTextObject.h"

namespace {

class RDTextObjectProxy : public RDObjectProxyOf<RDTextObject> {
public:
    using VCOMProxyOf::VCOMProxyOf;

    KTString getText() const { return getObject().getText(/*separateParagraphs*/ true); }
    KTCode setText(std::u16string_view);
    Ref<KTDualObject> getFieldElements() const { return createFieldElements(getObject()); }

    std::uint32_t getTextColor() const { return getObject().getTextColour(); }
    KTCode setTextColor(std::uint32_t);
    KTResult<Ref<IFontDisp>> getFont() { return m_font.get(getObject().getFont()); }
    KTCode setFont(IFontDisp* font) { return applyFont(TRY(m_font.set(font, getDefinition().getFontManager()))); }
    Twips getCharacterSpacing() const { return getObject().getCharacterSpacing(); }
    KTCode setCharacterSpacing(Twips);

    VXAlignment getHorAlignment() const { return getObject().getHorizontalAlignment(); }
    KTCode setHorAlignment(VXAlignment);
    double getLineSpacing() const { return lineSpacingToNumber(getFirst().lineSpacing.value, getLineSpacingType()); }
    VXLineSpacingType getLineSpacingType() const { return getFirst().lineSpacing.type; }
    KTCode setLineSpacing(double, VXLineSpacingType);
    Twips getFirstLineIndent() const { return getFirst().indents.firstLine; }
    KTCode setFirstLineIndent(Twips indent) { return setIndent(&RDIndents::firstLine, indent); }
    Twips getLeftIndent() const { return getFirst().indents.left; }
    KTCode setLeftIndent(Twips indent) { return setIndent(&RDIndents::left, indent); }
    Twips getRightIndent() const { return getFirst().indents.right; }
    KTCode setRightIndent(Twips indent) { return setIndent(&RDIndents::right, indent); }

    bool getSuppressIfDuplicated() const { return getObject().getSuppressIfDuplicated(); }
    void setSuppressIfDuplicated(bool);
    std::uint16_t getMaxNumberOfLines() const { return getObject().getMaxNumberOfLines(); }
    KTCode setMaxNumberOfLines(std::int16_t);

    KTResult<KTString> getConditionFormula(const Variant& type) { return getFormula(type, &isOfTextOrPicture); }
    KTCode setConditionFormula(const Variant& type, std::u16string_view text)
    {
        return setFormula(type, text, &isOfTextOrPicture);
    }

private:
    KTCode replaceText(std::u16string_view);
    // Calls a setter of the object, after which an unsized frame follows.
    template <typename Setter>
    KTCode change(Setter setter)
    {
        // If the change is refused, TRY returns here and listeners are not told of a change that
        // didn't happen.
        TRY(changeContent(getObject(), [&]() -> KTCode {
            setter(getObject());
            return success;
        }));
        return textChanged();
    }
    const RDParagraphFormat& getFirst() const;
    KTCode setIndent(Twips RDIndents::*, Twips);
    KTCode applyFont(LogicalFont*);
    KTCode followFontObject();
    KTCode textChanged() const; // unlike `objectChanged`, also in a format event

    // The callback runs when the host changes the font object it got from getFont, so the text
    // follows without another call of setFont.
    HeldFont m_font {*this, ITextObject::iid, [this] { return followFontObject(); }};
};

KTCode RDTextObjectProxy::textChanged() const
{
    reportChanged(getReportDocument(), RDChange::objectAttribute, {.object = &getObject()});
    return success;
}

KTCode RDTextObjectProxy::setText(std::u16string_view text)
{
    TRY(changeContent(getObject(), [&] { return replaceText(text); }));
    return textChanged();
}

// Outside formatting the new text replaces the embedded fields too, so they are removed first.
// During formatting the field elements are left alone and only the text is set.
KTCode RDTextObjectProxy::replaceText(std::u16string_view text)
{
    RDTextObject& object = getObject();
    if (!object.isFormatting()) {
        if (object.countFieldElements() > 0 && isChangeInProgress(*this))
            return refusals::accessDenied; // the change may be that of one of these fields
        // Runs from the last element to the first, so that a removal doesn't shift the ones still
        // to come: three elements go as 2, 1, 0. The test comes before the decrement, so the
        // unsigned index is not used after passing 0.
        for (std::size_t index = object.countFieldElements(); index-- > 0;)
            object.removeFieldElementAt(index);
    }
    return object.setText(text);
}

// --- Characters

KTCode RDTextObjectProxy::setTextColor(std::uint32_t colour)
{
    // The colour is converted before the object is touched, so an invalid one changes nothing. It
    // doesn't affect the size of the text, so this needs no changeContent.
    getObject().setTextColour(TRY(toColour(colour)));
    return textChanged();
}

KTCode RDTextObjectProxy::applyFont(LogicalFont* font)
{
    return change([&](RDTextObject& text) { text.setFont(font); });
}

KTCode RDTextObjectProxy::followFontObject()
{
    // This call comes from the font object and not from a member of the proxy that the host
    // called, so the guard has to be checked here.
    TRY(check(VCOMGuard::changeable));
    return applyFont(TRY(m_font.find(getDefinition().getFontManager())));
}

KTCode RDTextObjectProxy::setCharacterSpacing(Twips spacing)
{
    return change([&](RDTextObject& text) { text.setCharacterSpacing(spacing); });
}

// --- Paragraphs

const RDParagraphFormat& RDTextObjectProxy::getFirst() const
{
    // Static, because the function returns a reference; it supplies the default format for a text
    // without paragraphs.
    static const RDParagraphFormat ofNoText;
    auto paragraphs = getObject().getContent().getParagraphs();
    return paragraphs.empty() ? ofNoText : paragraphs.front()->format;
}

KTCode RDTextObjectProxy::setHorAlignment(VXAlignment alignment)
{
    // Relies on the enumeration running from vxDefaultAlign to vxJustified without foreign values
    // in between.
    if (alignment < vxDefaultAlign || alignment > vxJustified)
        return KTRStoreError(codes::invalidAlignment);
    // The default is stored as left alignment, so the object is never given vxDefaultAlign from
    // here.
    getObject().setHorizontalAlignment(alignment == vxDefaultAlign ? vxLeftAlign : alignment);
    return textChanged();
}

KTCode RDTextObjectProxy::setLineSpacing(double spacing, VXLineSpacingType type)
{
    // Number and type are checked together before the change starts; getLineSpacing converts the
    // stored value back with the same type.
    const std::uint32_t stored = TRY(lineSpacingFromNumber(spacing, type));
    return change([&](RDTextObject& text) { text.setProperties({.lineSpacing = RDLineSpacing {type, stored}}); });
}

// One setter for the three indents, chosen by the member pointer. The limit is the length of a
// line: the height of the frame for rotated text, otherwise its width.
KTCode RDTextObjectProxy::setIndent(Twips RDIndents::*which, Twips indent)
{
    const bool isRotated = getObject().getObjectFormat()->textRotation != 0;
    Twips longest = isRotated ? getHeight() : getWidth();
    // A frame that follows its content can still grow to the right edge of its parent. At left
    // 1000 in a parent 10000 wide, a frame of 2000 allows an indent up to 9000; with a fixed size
    // it allows 2000.
    if (getObject().followsContent() && !isRotated) // The frame will be as wide as it needs.
        longest = std::max(longest, getParent()->getWidth() - getLeft());
    if (indent < 0 || indent > longest)
        return refusals::invalidArgument;
    return change([&](RDTextObject& text) {
        // The indent goes to all paragraphs, although the getters report only the first.
        for (const std::unique_ptr<RDParagraph>& paragraph : text.getContent().getParagraphs())
            paragraph->format.indents.*which = indent;
    });
}

// --- Options

void RDTextObjectProxy::setSuppressIfDuplicated(bool suppresses)
{
    // Setting the present value again is not reported as a change.
    if (suppresses == getSuppressIfDuplicated())
        return;
    getObject().setSuppressIfDuplicated(suppresses);
    objectChanged(RDChange::objectAttribute);
}

KTCode RDTextObjectProxy::setMaxNumberOfLines(std::int16_t count)
{
    // The host passes a signed number while the object keeps an unsigned one. Without this test -1
    // would be stored as 65535.
    if (count < 0)
        return refusals::invalidArgument;
    getObject().setMaxNumberOfLines(static_cast<std::uint16_t>(count));
    objectChanged(RDChange::objectAttribute);
    return success;
}

} // namespace

void registerTextObjectProxy() { registerObjectProxy<RDTextObjectProxy, ITextObjectFront>(); }
