// The collections of areas and of sections, and the codes by which hosts name them: "RH", "GF2", "Db".
#include "automation/layout/CMSections.h"

#include "automation/base/VCOMBases.h"
#include "automation/base/VCOMValues.h"
#include "automation/layout/Layout.h"
#include "interfaces/IAreasFront.h"
#include "interfaces/ISectionsFront.h"
#include "ktlib/base/KTScope.h"
#include "messages/automation.h"
#include "platform/files/Text.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/reportobj/sections/RDSection.h"

// --- Codes

static constexpr std::int64_t tooLarge = 1'000'000; // for a group or a section; longer numbers stay there

// Only small letters count. Codes write the area in capitals and the section in small letters, so
// the "b" of "GF2b" can't be taken for part of the area.
static bool isLetter(char16_t unit) { return unit >= u'a' && unit <= u'z'; }

// Takes the leading digits off the text and returns their value: "12ab" gives 12 and leaves "ab".
// Without digits it returns 0 and takes nothing.
static std::int64_t takeNumber(std::u16string_view& text)
{
    // The cap is applied at every step, so the product can't overflow however many digits follow.
    std::int64_t number = 0;
    for (; !text.empty() && plat::isAsciiDigit(text.front()); text.remove_prefix(1))
        number = std::min(number * 10 + (text.front() - u'0'), tooLarge);
    return number;
}

// "a" is 1 and "aa" 27, and no letters count as "a". Returns nothing for other characters.
static std::optional<std::int64_t> sectionLettersToNumber(std::u16string_view letters)
{
    // Also true for empty text, which skips the loop below and comes out as 1.
    if (!std::ranges::all_of(letters, isLetter))
        return std::nullopt;
    // Letters are digits from 1 to 26, with no zero: "ab" is 1 * 26 + 2 = 28, and "zz" is 26 * 26
    // + 26 = 702.
    std::int64_t number = 0;
    for (const char16_t letter : letters)
        number = std::min(number * 26 + (letter - u'a' + 1), tooLarge);
    return std::max<std::int64_t>(number, 1);
}

// Takes the code of an area from the front of the text. Returns null when the report has no such area.
static RDArea* takeAreaCode(const RDReportDefinition& definition, std::u16string_view& code)
{
    // D takes no H or F after it. What follows is left for the caller as section letters: "Db"
    // leaves "b".
    if (code.starts_with(u'D')) {
        code.remove_prefix(1);
        return &definition.getDetailAreaPair()->getHeaderArea();
    }
    if (code.size() < 2 || (code[1] != u'H' && code[1] != u'F'))
        return nullptr;
    const char16_t kind = code[0];
    const RDAreaSide side = code[1] == u'H' ? RDAreaSide::header : RDAreaSide::footer;
    code.remove_prefix(2);

    // Codes number the groups from 1 and the definition from 0, so "GF2" asks for pair 1. A bare
    // "GH" means the first group, and an unknown kind leaves the pair null.
    RDAreaPair* pair = nullptr;
    if (kind == u'R')
        pair = definition.getReportAreaPair();
    else if (kind == u'P')
        pair = definition.getPageAreaPair();
    else if (kind == u'G')
        pair =
            definition.getGroupAreaPair(code.empty() || !plat::isAsciiDigit(code.front()) ? 0 : takeNumber(code) - 1);
    return pair ? &pair->getArea(side) : nullptr;
}

static RDSection* findSectionByCode(const RDReportDefinition& definition, std::u16string_view code)
{
    // The area must be taken first, since that shortens the code to its section letters. "GF2b"
    // yields the second group's footer and leaves "b", which is section index 1; "GF2" leaves
    // nothing and so yields the first section.
    RDArea* area = takeAreaCode(definition, code);
    std::optional<std::int64_t> number = sectionLettersToNumber(code);
    return area && number ? area->getSection(*number - 1) : nullptr;
}

// An area's code is exact, except that a group's number is read like strtol reads it, and what follows it is ignored.
static RDArea* findAreaByCode(const RDReportDefinition& definition, std::u16string_view code)
{
    // These codes have no number to read leniently, so anything left over, as in "RHa", makes the
    // code unknown. The area is taken in a statement of its own because the test needs the
    // shortened code.
    if (code.size() <= 2 || code.front() != u'G') {
        RDArea* area = takeAreaCode(definition, code);
        return code.empty() ? area : nullptr;
    }
    // Skips white space and then one plus sign, so "GH +2x" is read as "GH2x". The min turns npos
    // into an empty rest when nothing but white space follows.
    std::u16string_view number = code.substr(std::min(code.find_first_not_of(u" \t\r\n", 2), code.size()));
    if (number.starts_with(u'+'))
        number.remove_prefix(1);
    // Without this test "GHx" would be read as "GH" and find the first group.
    if (number.empty() || !plat::isAsciiDigit(number.front()))
        return nullptr;
    // The code becomes a view of this string, which must therefore live until the area is found.
    const KTString plain = KTString(code.substr(0, 2)) + number;
    code = plain;
    return takeAreaCode(definition, code);
}

// --- Sections

static KTResult<RDSection*> findInReport(const RDReportDefinition& definition, const Variant& index)
{
    const std::span<RDSection* const> sections = definition.getSections();
    if (isIntegerVariant(index))
        return sections[TRY(indexOfPosition(variantToLong(index), sections.size()))];
    if (!isStringVariant(index))
        return refusals::typeMismatch;
    KTString name = variantToString(index);
    // Names go first, so a section whose name looks like a code is found by it, even if that code
    // belongs to another section.
    auto named = std::ranges::find_if(sections, [&](RDSection* section) { return section->getName() == name; });
    if (RDSection* section = named != sections.end() ? *named : findSectionByCode(definition, name))
        return section;
    return refuse(refusals::badIndex, codes::noSuchSection, name);
}

KTResult<RDSection*> sectionFromVariant(RDReportDefinition& definition, const Variant& given)
{
    if (!isDispatchVariant(given) && !isUnknownVariant(given))
        return findInReport(definition, given);
    // An object must be a section of this very definition. One from another report is refused,
    // because callers go on to use the result with this definition.
    RDSection* section = objectFromVariant<RDSection>(given);
    if (!section || section->getReport() != &definition)
        return refuse(refusals::invalidArgument, codes::foreignObject);
    return section;
}

// Takes the result of the lookup as it is, so that every failed lookup becomes the same
// invalidArgument.
static KTCode deleteSection(RDReportDefinition& definition, KTResult<RDSection*> found)
{
    if (found.failed())
        return refusals::invalidArgument;
    // An area must keep at least one section, so its last one can't be deleted.
    if ((*found)->getArea().getSections().size() == 1)
        return KTRStoreError(codes::invalidSection);
    definition.deleteSection(**found);
    return success;
}

namespace {

class CMSections : public VCOMCollection {
public:
    using VCOMCollection::VCOMCollection;

    std::size_t getCount() const { return getDefinition().getSections().size(); }
    KTResult<RDSection*> getItem(const Variant& index) const { return findInReport(getDefinition(), index); }
    // A new section needs an area, which this collection of the whole report doesn't have.
    // Sections are added through the collection of an area.
    KTResult<RDSection*> add(const Variant&) const { return refusals::invalidArgument; }
    KTCode remove(const Variant& index) { return deleteSection(getDefinition(), getItem(index)); }
};

class CMSectionsOfArea : public VCOMPartOf<RDArea> {
public:
    using VCOMPartOf::VCOMPartOf;

    std::size_t getCount() const { return getOwner().getSections().size(); }
    KTResult<RDSection*> getItem(const Variant& index) const;
    KTResult<Ref<KTProxy>> add(const Variant& index);
    KTCode remove(const Variant& index) { return deleteSection(getDefinition(), getItem(index)); }

private:
    std::optional<std::int64_t> findPosition(const KTString& nameOrLetters) const;
};

// Returns a position counted from 1: that of the section with this name, in any case, or else the
// one the letters spell. The letters aren't compared with the number of sections, so "c" gives 3
// even in an area of two, and callers must check the range.
std::optional<std::int64_t> CMSectionsOfArea::findPosition(const KTString& text) const
{
    if (text.isEmpty())
        return std::nullopt;
    for (const std::unique_ptr<RDSection>& section : getOwner().getSections()) {
        if (section->getName().equalsNoCase(text))
            return section->getIndexInArea() + 1;
    }
    return sectionLettersToNumber(text);
}

KTResult<RDSection*> CMSectionsOfArea::getItem(const Variant& index) const
{
    if (!isIntegerVariant(index) && !isStringVariant(index))
        return refusals::typeMismatch;
    const KTString text = variantToString(index);
    // An integer always takes this branch, even 0, because the optional then holds a value;
    // indexOfPosition refuses what is out of range. Only text that is neither a name nor small
    // letters, such as "GF2b", goes on to the code lookup.
    if (auto position = isIntegerVariant(index) ? variantToLong(index) : findPosition(text))
        return getOwner().getSection(TRY(indexOfPosition(*position, getCount())));
    RDSection* section = findSectionByCode(getDefinition(), text);
    // A code can name a section anywhere in the report, so one from another area is refused here.
    if (!section || &section->getArea() != &getOwner())
        return refuse(refusals::badIndex, codes::noSuchSection, text);
    return section;
}

KTResult<Ref<KTProxy>> CMSectionsOfArea::add(const Variant& index)
{
    constexpr std::int64_t last = -1;
    // The number of sections that will stand before the new one: 0 puts it first, while 2 or "b"
    // puts it after the second. With -1, a missing index or text that findPosition can't read, it
    // goes to the end.
    std::int64_t predecessors = last;
    if (isIntegerVariant(index))
        predecessors = variantToLong(index);
    else if (isStringVariant(index))
        predecessors = findPosition(variantToString(index)).value_or(last);
    else if (!index.isMissing())
        return refusals::typeMismatch;
    // A value equal to the count is allowed and puts the section after the last. A plain
    // comparison with the unsigned count could turn -1 into a huge number and refuse it, hence
    // cmp_greater.
    if (predecessors < last || std::cmp_greater(predecessors, getCount()))
        return refusals::invalidArgument;
    RDSection& section =
        getDefinition().addSection(getOwner(), predecessors == last ? RDReportDefinition::atEnd : predecessors);
    // Deletes the section again if making its proxy throws, so that a failed call leaves no
    // section behind.
    KTAtEnd undo([&] { getDefinition().deleteSection(section); });
    Ref<KTProxy> proxy = section.getProxy();
    undo.dismiss();
    return proxy;
}

// --- Areas

class CMAreas : public VCOMCollection {
public:
    using VCOMCollection::VCOMCollection;

    std::size_t getCount() const { return getAreas().size(); }
    KTResult<RDArea*> getItem(const Variant& index) const;

private:
    std::vector<RDArea*> getAreas() const;
};

// The order here is what numeric positions refer to. With two groups it is RH, PH, GH1, GH2, D,
// GF2, GF1, RF, PF, so position 6 is GF2. A pair the report lacks leaves no gap: the areas after
// it move up.
std::vector<RDArea*> CMAreas::getAreas() const
{
    const RDReportDefinition& definition = getDefinition();
    std::vector<RDArea*> areas;
    auto append = [&](RDAreaPair* pair, RDAreaSide side) {
        if (pair)
            areas.push_back(&pair->getArea(side));
    };
    append(definition.getReportAreaPair(), RDAreaSide::header);
    append(definition.getPageAreaPair(), RDAreaSide::header);
    for (std::size_t group = 0; group < definition.getNGroups(); ++group)
        append(definition.getGroupAreaPair(group), RDAreaSide::header);
    append(definition.getDetailAreaPair(), RDAreaSide::header);
    // Runs from the innermost group outwards. The test looks at the value before the decrement, so
    // the body sees the last index down to 0, and without groups it doesn't run.
    for (std::size_t group = definition.getNGroups(); group-- > 0;)
        append(definition.getGroupAreaPair(group), RDAreaSide::footer);
    append(definition.getReportAreaPair(), RDAreaSide::footer);
    append(definition.getPageAreaPair(), RDAreaSide::footer);
    return areas;
}

KTResult<RDArea*> CMAreas::getItem(const Variant& index) const
{
    if (isIntegerVariant(index)) {
        // The list is built once per call, so the range check and the access see the same areas.
        std::vector<RDArea*> areas = getAreas();
        return areas[TRY(indexOfPosition(variantToLong(index), areas.size()))];
    }
    if (!isStringVariant(index))
        return refusals::typeMismatch;
    if (RDArea* area = findAreaByCode(getDefinition(), variantToString(index)))
        return area;
    return refuse(refusals::badIndex, codes::noSuchSection, variantToString(index));
}

} // namespace

Ref<KTDualObject> createSections(RDReportDocument& document)
{
    return makeAutomationObject<CMSections, ISectionsFront>(document);
}

Ref<KTDualObject> createSections(RDArea& area)
{
    // The collection works on an area but also needs the report's document, which is found through
    // the area.
    return makeAutomationObject<CMSectionsOfArea, ISectionsFront>(RDReportDocument::of(*area.getDocument()), area);
}

Ref<KTDualObject> createAreas(RDReportDocument& document)
{
    return makeAutomationObject<CMAreas, IAreasFront>(document);
}
