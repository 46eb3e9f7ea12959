/*
 * Works out, as plain texts, what one spot of the report makes of an OLAP grid, and later applies
 * it to a view. DSOlapPlace::find() turns the fields and parameters behind the conditions and
 * links into member names and drill states, and getKeyText() joins these to a key for a computed
 * grid. Matching a text with a member needs the view's hierarchy, so that waits until
 * applyPageMembers(). The place refers to the object's definition, which therefore has to outlive
 * it.
 */
#include "print/olap/DSOlapPlace.h"

#include "formulas/base/FLFormulaInterface.h"
#include "ktlib/base/KTNumber.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "values/PFValueText.h"

#include <charconv>

namespace {

// Numbers have no separators and no needless decimals, as the keys of members don't.
KTString toMemberText(RDValueType type, const void* value)
{
    if (!value || !isNumericType(type))
        return valueToFormulaText(type, value, PFLiteralStyle::plain).value_or(KTString());
    // Fixed notation never falls back to an exponent. The longest double takes fewer than 330
    // characters that way, so the buffer holds every one.
    char digits[400];
    const double number = HundredthsToNumber(valueToDouble(type, value));
    const auto end = std::to_chars(digits, std::end(digits), number, std::chars_format::fixed);
    return KTString::fromUtf8({digits, end.ptr});
}

struct FieldTexts {
    std::vector<KTString> texts; // of a parameter with ranges, the start and the end of each
    std::vector<std::uint8_t> rangeFlags;
};

// A null value still adds a text, so the texts of a range keep their places as a pair.
KTResult<FieldTexts> getFieldTexts(RDFieldDefinition& field, FLRecordContext& context)
{
    FLFieldValues values;
    TRY(context.getFieldValues(FLRecord::current, field, values));
    FieldTexts result {{}, std::move(values.flags)};
    for (const KTRef<FLDataValue>& value : values.values) {
        const void* bytes = nullptr;
        if (value)
            TRY(value->getValueBuffer(bytes));
        result.texts.push_back(toMemberText(field.getValueType(), bytes));
    }
    return result;
}

KTResult<KTString> getFieldText(RDFieldDefinition& field, FLRecordContext& context)
{
    const FieldTexts values = TRY(getFieldTexts(field, context));
    return values.texts.empty() ? KTString() : values.texts.front();
}

// Without range flags, each value is a member to open. With them, texts 2i and 2i+1 are the ends
// of range i, and a text without a partner is ignored.
KTResult<OlapDrillState> getDrillState(RDFieldDefinition& field, FLRecordContext& context)
{
    enum RangeFlag : std::uint8_t { includesEnd = 1, includesStart = 2, lacksEnd = 4, lacksStart = 8 };
    FieldTexts values = TRY(getFieldTexts(field, context));
    OlapDrillState state;
    if (values.rangeFlags.empty()) {
        state.members = std::move(values.texts);
        return state;
    }
    for (std::size_t i = 0; i < std::min(values.rangeFlags.size(), values.texts.size() / 2); ++i) {
        const std::uint8_t flags = values.rangeFlags[i];
        auto unless = [&](RangeFlag lacks, const KTString& name) {
            return flags & lacks ? std::nullopt : std::optional(name);
        };
        // Flags 6, for example, are includesStart and lacksEnd: the range begins with its start
        // text and is open at the other end.
        state.ranges.push_back({unless(lacksStart, values.texts[2 * i]), unless(lacksEnd, values.texts[2 * i + 1]),
            (flags & includesStart) != 0, (flags & includesEnd) != 0});
    }
    // The default values are gathered only for a parameter with ranges; the return above has
    // already dealt with single values.
    const auto* parameter = castTo<RDPromptingVarFieldDefinition>(&field);
    for (std::size_t i = 0; parameter && i < parameter->getNDefaultValues(); ++i) {
        if (const RDValueBytes value = TRY(parameter->getNthDefaultValue(i)).value; !value.empty())
            state.defaultValues.push_back(toMemberText(field.getValueType(), value.data()));
    }
    return state;
}

// A field or parameter may give a member's unique name, its key or its caption. The latter two count on the highest
// level that has them, and name no member if several have them there: either one would show the figures of only a part.
KTResult<KTString> toUniqueName(const OlapView& view, const KTString& dimension, const KTString& text)
{
    // A text that is already a unique name wins over any key or caption that happens to be equal.
    const OlapHierarchy& hierarchy = *TRY(view.getHierarchy(dimension));
    if (hierarchy.findMember(text))
        return text;
    for (auto name : {&OlapMember::name, &OlapMember::caption}) {
        const OlapMember* highest = nullptr;
        bool isAmbiguous = false;
        // The first entry of the list is left out of the comparison, and the list must have one
        // for subspan(1) to be valid.
        for (const OlapMember& member : hierarchy.getMembers().subspan(1)) {
            if (member.*name != text || (highest && highest->level < member.level))
                continue;
            // A later match on a higher level clears the mark. Matches on levels 2, 2 and 1 are
            // ambiguous after the second, but the third is then returned.
            isAmbiguous = highest && highest->level == member.level;
            highest = &member;
        }
        // Keys are tried before captions, and an ambiguous key ends the search without a look at
        // the captions.
        if (highest)
            return isAmbiguous ? text : highest->uniqueName;
    }
    return text;
}

} // namespace

KTResult<KTString> findFirstText(std::span<const RDFieldUse<>> fields, FLRecordContext& context)
{
    for (const RDFieldUse<>& field : fields) {
        if (KTString text = TRY(getFieldText(*field, context)); !text.isEmpty())
            return text;
    }
    return KTString();
}

KTResult<DSOlapPlace> DSOlapPlace::find(const RDOlapGridObject& object, FLRecordContext& context)
{
    DSOlapPlace place(object.getDefinition());
    for (const auto& condition : place.m_definition.qualifyConditions) {
        RDFieldDefinition* parameter = condition->getParameterField();
        if (!condition->usesMemberFields() && !parameter) {
            place.m_memberNames.push_back(condition->getMemberName());
            continue;
        }
        const KTString name = TRY(condition->usesMemberFields() ? findFirstText(condition->getMemberFields(), context)
                                                                : getFieldText(*parameter, context));
        // A missing name is left out instead of being kept as an empty text. The shorter list is
        // what isComplete() notices.
        if (!name.isEmpty())
            place.m_memberNames.push_back(name);
    }
    // A link without a field gets an empty state, so that states and links share their indexes.
    for (const auto& link : place.m_definition.fieldLinks)
        place.m_drillStates.push_back(
            link->linkedField ? TRY(getDrillState(*link->linkedField, context)) : OlapDrillState());
    return place;
}

std::optional<DSOlapPlace> DSOlapPlace::findOnly(const RDOlapGridObject& object)
{
    DSOlapPlace place(object.getDefinition());
    for (const auto& condition : place.m_definition.qualifyConditions) {
        if (condition->usesMemberFields() || condition->getParameterField())
            return std::nullopt;
        place.m_memberNames.push_back(condition->getMemberName());
    }
    // Any field link rules the place out here, even one that has no linked field.
    return place.m_definition.fieldLinks.empty() ? std::optional(std::move(place)) : std::nullopt;
}

bool DSOlapPlace::isComplete() const { return m_memberNames.size() == m_definition.qualifyConditions.size(); }

KTString DSOlapPlace::getKeyText() const
{
    KTString key;
    auto append = [&](KTString text) {
        // Backslashes must be doubled first, or those added for the semicolons would be doubled
        // too. The names "a" and "b" give "a;b;", while the single name "a;b" gives "a\;b;".
        text.replace(u"\\", u"\\\\");
        text.replace(u";", u"\\;");
        key += text + u";";
    };
    std::ranges::for_each(m_memberNames, append);
    for (const OlapDrillState& state : m_drillStates) {
        key += u"\\:;"; // no text is written like this
        std::ranges::for_each(state.members, append);
        for (const OlapDrillState::Range& range : state.ranges) {
            // A range from 1 up to but without 5 becomes "[1;5);", and an end that is lacking
            // becomes an empty text.
            append(range.start ? (range.includesStart ? u"[" : u"(") + *range.start : KTString());
            append(range.end ? *range.end + (range.includesEnd ? u"]" : u")") : KTString());
        }
    }
    return key.isEmpty() ? u";" : key;
}

KTResult<DSOlapPlace::PageTexts> DSOlapPlace::applyPageMembers(OlapView& view) const
{
    PageTexts texts;
    // Name i belongs to condition i only if no name was left out, so an incomplete place changes
    // nothing in the view.
    for (std::size_t i = 0; isComplete() && i < m_memberNames.size(); ++i) {
        const RDOlapGridQualifyDimCondition& condition = *m_definition.qualifyConditions[i];
        if (!condition.usesMemberFields() && !condition.getParameterField())
            continue;
        const KTString dimension = condition.getLookupName();
        const KTString member = TRY(toUniqueName(view, dimension, m_memberNames[i]));
        const KTString text = TRY(selectPageMember(view, dimension, member, m_definition.qualifiesDimensions));
        if (!condition.usesMemberFields())
            texts[std::u16string(dimension.view())] = text;
    }
    return texts;
}

KTCode DSOlapPlace::applyDimensionStates(OlapView& view, const FindLevels& findLevels) const
{
    for (std::size_t i = 0; i < m_drillStates.size(); ++i) {
        const RDOlapGridFieldLink& link = *m_definition.fieldLinks[i];
        const std::optional<OlapView::Place> place = view.locate(link.dimensionName);
        // Dimensions on the page axis, or not in this view at all, have nothing to open.
        if (!link.linkedField || !place || place->axis == OlapAxisNumber::pages)
            continue;
        if (const std::optional<OlapLevels> levels = findLevels(link))
            TRY(applyDrillState(view, link.dimensionName, *levels, m_drillStates[i]));
    }
    return success;
}
