#pragma once

#include "ktlib/base/Geometry.h"
#include "ktlib/objects/KTObjectWithDependencies.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/format/RDFieldFormat.h"
#include "reportdef/format/RDFontColour.h"

#include <memory>

struct KTRecordLayout;

// A run of text or an embedded field, with its own font and colour.
class RDParagraphElement : public KTObjectWithDependencies {
public:
    static const KTRuntimeClass runtimeClass;

    RDParagraphElement(const RDFontColour&, Twips characterSpacing);

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }
    virtual bool isTextElement() const { return false; }
    virtual bool isFieldElement() const { return false; }
    virtual bool isTagElement() const { return false; }

    virtual KTString getText() const = 0; // "[]" for fields
    virtual std::int32_t getCharCount() const { return getText().getCharCount(); }
    // Takes over what comes next in the paragraph, or says that it needn't be there. The caller drops it then.
    virtual bool absorbs(RDParagraphElement& next);
    virtual void visitFields(RDFieldVisit&) const;
    virtual KTCode moveToSection(RDSection&) { return success; }
    virtual std::unique_ptr<RDParagraphElement> clone() const = 0;

    KTCode store(KTRecordArchive&) override;
    // Null for a field that the report no longer has.
    static KTResult<std::unique_ptr<RDParagraphElement>> loadNext(KTRecordArchive&);
    void dump(KTString& out) const;

    RDFontColour fontColour;
    Twips characterSpacing; // not 0: the width of every character's cell

protected:
    virtual const KTRecordLayout* getLayout() const { return nullptr; } // null: never stored
    virtual void onLoaded() { }

private:
    void fitFontToFile(KTRecordArchive&);
};

class RDTextElement final : public RDParagraphElement {
public:
    static const KTRuntimeClass runtimeClass;

    explicit RDTextElement(KTString text = {}, const RDFontColour& = RDFontColour(), Twips characterSpacing = 0);

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }
    bool isTextElement() const override { return true; }
    KTString getText() const override { return text; }
    std::int32_t getCharCount() const override { return text.getCharCount(); }
    bool absorbs(RDParagraphElement& next) override;
    std::unique_ptr<RDParagraphElement> clone() const override;

    KTString text; // without line breaks

protected:
    const KTRecordLayout* getLayout() const override;
    void onLoaded() override; // joins its lines
};

// The field tells the element of its changes, which passes them on to the text.
class RDFieldElement final : public RDParagraphElement {
public:
    static const KTRuntimeClass runtimeClass;

    RDFieldElement();
    RDFieldElement(RDFieldDefinition*, const RDFontColour&); // with the default format of the field's type
    RDFieldElement(RDFieldDefinition*, const RDFontColour&, const RDFieldFormat&);

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }
    bool isFieldElement() const override { return true; }
    KTString getText() const override { return u"[]"; }
    std::int32_t getCharCount() const override { return 2; }
    void visitFields(RDFieldVisit&) const override;
    KTCode moveToSection(RDSection&) override; // totals become those of its group
    std::unique_ptr<RDParagraphElement> clone() const override;
    void dependeeChanged(KTObject& sender, std::uint16_t code, void* data) override;

    RDFieldDefinition* getField() const { return m_field.get(); } // null when it has gone
    KTCode setField(RDFieldDefinition*); // that of a condition which doesn't compile for it
    bool applySystemDefaultFormat(); // of the field's type, when the format follows the system. Whether it does

    RDFieldFormat fieldFormat;

protected:
    const KTRecordLayout* getLayout() const override;
    void onLoaded() override;

private:
    KTCode storeField(KTRecordArchive&) const;
    KTCode loadField(KTRecordArchive&);
    KTCode attachFormulas();

    RDFieldUse<> m_field {*this};
};

// Stands before and behind the value of a field in texts that pages build.
class RDTagElement final : public RDParagraphElement {
public:
    enum class Kind : std::uint32_t { opens = 1, closes = 2 };
    static const KTRuntimeClass runtimeClass;

    RDTagElement(Kind, const RDFieldElement&);

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }
    bool isTagElement() const override { return true; }
    KTString getText() const override { return {}; }
    std::unique_ptr<RDParagraphElement> clone() const override;

    const Kind kind;
    const RDFieldElement& field;
};

// The total that stands for this one in another section: over the same values, but of the group there. Other fields
// stay as they are.
KTResult<RDFieldDefinition*> findFieldForSection(RDFieldDefinition&, RDSection&);
// Behind a reference that names a similar field where old readers don't know this one: whether that is so, and the
// place and kind of the field itself.
KTCode storeTrueFieldPlace(KTRecordArchive&, const RDFieldDefinition*);
