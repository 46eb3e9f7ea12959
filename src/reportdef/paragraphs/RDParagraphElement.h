#pragma once

#include "ktlib/base/Geometry.h"
#include "ktlib/objects/KTObjectWithDependencies.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/format/RDFieldFormat.h"
#include "reportdef/format/RDFontColour.h"

struct KTRecordLayout;

// A run of text or an embedded field, with its own font and colour.
class RDParagraphElement : public KTObjectWithDependencies {
public:
    RDParagraphElement(const RDFontColour&, Twips characterSpacing);

    virtual KTString getText() const = 0; // "[]" for fields
    virtual std::int32_t getCharCount() const { return getText().getCharCount(); }
    // Merges the following element into this one, or finds it redundant. If the result is true, the caller removes
    // `next`.
    virtual bool absorbs(RDParagraphElement& next);
    virtual void visitFields(RDFieldVisit&) const;
    virtual KTCode moveToAreaPair(RDAreaPair&) { return success; }
    virtual std::unique_ptr<RDParagraphElement> clone() const = 0;

    KTCode store(KTRecordArchive&) override;
    // Returns null for a field that the report no longer has.
    static KTResult<std::unique_ptr<RDParagraphElement>> loadNext(KTRecordArchive&);
    // Scales the font of an old file, and adapts the element to what was loaded.
    void finishLoading(RDReportDefinition*);
    void dump(KTString& out) const;

    RDFontColour fontColour;
    Twips characterSpacing; // if not 0, the width of every character's cell

protected:
    virtual std::optional<KTRecordLayout> getLayout() const { return {}; } // none if it is never stored
    virtual void onLoaded() { }

private:
    void fitFontToFile(RDReportDefinition*);
};

class RDTextElement final : public RDParagraphElement {
public:
    explicit RDTextElement(KTString text = {}, const RDFontColour& = RDFontColour(), Twips characterSpacing = 0);

    KTString getText() const override { return text; }
    std::int32_t getCharCount() const override { return text.getCharCount(); }
    bool absorbs(RDParagraphElement& next) override;
    std::unique_ptr<RDParagraphElement> clone() const override;

    KTString text; // without line breaks

protected:
    std::optional<KTRecordLayout> getLayout() const override;
    void onLoaded() override; // joins its lines
};

// An embedded field. The element is notified of the field's changes and forwards them to its paragraph.
class RDFieldElement final : public RDParagraphElement {
public:
    RDFieldElement();
    RDFieldElement(RDFieldDefinition*, const RDFontColour&); // with the default format of the field's type
    RDFieldElement(RDFieldDefinition*, const RDFontColour&, const RDFieldFormat&);

    KTString getText() const override { return u"[]"; }
    std::int32_t getCharCount() const override { return 2; }
    void visitFields(RDFieldVisit&) const override;
    KTCode moveToAreaPair(RDAreaPair&) override; // rebinds totals to the group of that section
    std::unique_ptr<RDParagraphElement> clone() const override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    RDFieldDefinition* getField() const { return m_field.get(); } // null after the field was deleted
    KTCode setField(RDFieldDefinition*); // fails if a format condition doesn't compile for the field
    // Applies the type's default if the format follows the system; returns whether it does.
    bool applySystemDefaultFormat();

    KTCode attachFormulas(); // call this after giving its formats new formulas

    RDFieldFormat fieldFormat;

protected:
    std::optional<KTRecordLayout> getLayout() const override;
    void onLoaded() override;

private:
    KTCode storeField(KTRecordArchive&) const;
    KTCode loadField(KTRecordArchive&);

    RDFieldUse<> m_field {*this};
};

// Marks the start or the end of a field's value in the texts that page formatting builds.
class RDTagElement final : public RDParagraphElement {
public:
    enum class Kind : std::uint32_t { opens = 1, closes = 2 };

    RDTagElement(Kind, const RDFieldElement&);

    KTString getText() const override { return {}; }
    std::unique_ptr<RDParagraphElement> clone() const override;

    const Kind kind;
    const RDFieldElement& field;
};

// Returns the total to use in another section: it summarises the same values, but over that section's group. Other
// fields are returned unchanged.
KTResult<RDFieldDefinition*> findFieldForAreaPair(RDFieldDefinition&, RDAreaPair&);
// For old readers, a reference may name a substitute for a field that they don't know. This stores, after such a
// reference, whether it is a substitute, and the index and kind of the real field.
KTCode storeTrueFieldPlace(KTRecordArchive&, const RDFieldDefinition*);
