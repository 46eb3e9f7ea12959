/*
 * Tells the archive which members of each prompt object are stored, and tests and makes the URIs
 * that connect the objects. Each layout function keeps a constant table of member pointers with
 * their names and passes it to makeLayout, which adds the record type and the level. The generic
 * storeRecord and loadRecord work from these layouts, as the stream templates in the header show.
 * Objects nest through their members: a group contains its prompts, and a prompt its rows and
 * attachment. Parameters, groups and sources refer to one another only by URI.
 */
#include "prompting/PromptObjects.h"

#include "platform/com/Guid.h"
#include "prompting/PromptRecordType.h"

bool isObjectUri(std::u16string_view uri) { return uri.starts_with(objectScheme); }

bool isRepositoryUri(std::u16string_view uri) { return uri.starts_with(repositoryScheme); }

// A new GUID each time keeps URIs apart without a look at the existing objects. The result passes
// isObjectUri.
KTString makeNewPromptObjectURI() { return KTString(objectScheme) + plat::newGuid().toText(); }

// --- Records. They are stored in separate streams.

static constexpr KTRecordLayout makeLayout(PromptRecordType type, std::span<const KTRecordField> fields)
{
    // The span only refers to the caller's table. The tables below are static, so they are still
    // there after layout has returned.
    return {.type = type, .level = 1, .fields = fields};
}

KTRecordLayout PromptRow::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&PromptRow::value>("value"),
        stored<&PromptRow::description>("description"),
    };
    return makeLayout(PromptRecordType::row, fields);
}

// For the records below: a kind that only a damaged file can name is corrected.
template <typename As>
KTCode loadValue(KTRecordArchive& archive, PromptValueKind& kind)
{
    // The number is read into a plain integer and clamped before it becomes a kind, so the enum
    // never holds the raw code. If reading fails, kind keeps its old value.
    std::int32_t code = 0;
    TRY(archive.load(code));
    kind = clampPromptCode(code);
    return success;
}

// A new member of Prompt is not stored until it is added to this table. The member values is left
// out, so the answers of a run don't get into the report.
KTRecordLayout Prompt::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&Prompt::name>("name"),
        stored<&Prompt::text>("text"),
        stored<&Prompt::kind>("kind"),
        stored<&Prompt::linkedFieldName>("linkedField"),
        stored<&Prompt::allowsNull>("allowsNull"),
        stored<&Prompt::allowsMultipleValues>("allowsMultipleValues"),
        stored<&Prompt::allowsDiscreteValues>("allowsDiscreteValues"),
        stored<&Prompt::allowsRangeValues>("allowsRangeValues"),
        stored<&Prompt::allowsCustomValues>("allowsCustomValues"),
        stored<&Prompt::hasRangeLimit>("hasRangeLimit"),
        stored<&Prompt::minimum>("minimum"),
        stored<&Prompt::maximum>("maximum"),
        stored<&Prompt::editMask>("editMask"),
        stored<&Prompt::rows>("rows"),
        stored<&Prompt::showsDescriptionOnly>("showsDescriptionOnly"),
        stored<&Prompt::sortMethod>("sortMethod"),
        stored<&Prompt::isSortedByDescription>("isSortedByDescription"),
        stored<&Prompt::attachment>("attachment"),
    };
    return makeLayout(PromptRecordType::prompt, fields);
}

// One table serves both forms, so a discrete value is stored with its end and bounds as well,
// though only start matters for it.
KTRecordLayout PromptValue::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&PromptValue::start>("start"),
        stored<&PromptValue::end>("end"),
        stored<&PromptValue::isNull>("isNull"),
        stored<&PromptValue::isRange>("isRange"),
        stored<&PromptValue::startBound>("startBound"),
        stored<&PromptValue::endBound>("endBound"),
    };
    return makeLayout(PromptRecordType::value, fields);
}

// Both indexes are stored as they are, including the default of -1.
KTRecordLayout PromptBinding::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&PromptBinding::first>("first"),
        stored<&PromptBinding::second>("second"),
        stored<&PromptBinding::third>("third"),
        stored<&PromptBinding::promptIndex>("promptIndex"),
        stored<&PromptBinding::valueIndex>("valueIndex"),
    };
    return makeLayout(PromptRecordType::binding, fields);
}

// The group is stored as its URI and not as an object, so loading a parameter does not need the
// groups to be there yet.
KTRecordLayout PromptParameter::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&PromptParameter::uri>("uri"),
        stored<&PromptParameter::name>("name"),
        stored<&PromptParameter::kind>("kind"),
        stored<&PromptParameter::groupUri>("group"),
        stored<&PromptParameter::initialValues>("initialValues"),
        stored<&PromptParameter::binding>("binding"),
        stored<&PromptParameter::isPartOfGroup>("isPartOfGroup"),
        stored<&PromptParameter::groupNumber>("groupNumber"),
        stored<&PromptParameter::isExclusiveGroup>("isExclusiveGroup"),
    };
    return makeLayout(PromptRecordType::parameter, fields);
}

// The prompts lie inside the group's record, and their order matters: a prompt without an
// attachment takes its level from its position.
KTRecordLayout PromptGroup::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&PromptGroup::uri>("uri"),
        stored<&PromptGroup::name>("name"),
        stored<&PromptGroup::prompts>("prompts"),
        stored<&PromptGroup::sourceUri>("source"),
        stored<&PromptGroup::isHidden>("isHidden"),
    };
    return makeLayout(PromptRecordType::group, fields);
}

// Attachments refer to a level by its number, so the order of the levels has to survive storing.
KTRecordLayout PromptValueSource::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&PromptValueSource::uri>("uri"),
        stored<&PromptValueSource::name>("name"),
        stored<&PromptValueSource::levels>("levels"),
    };
    return makeLayout(PromptRecordType::valueSource, fields);
}

KTRecordLayout PromptAttachment::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&PromptAttachment::level>("level"),
    };
    return makeLayout(PromptRecordType::attachment, fields);
}

// A field with an empty column is stored like any other and still means no field after loading.
KTRecordLayout PromptSourceField::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&PromptSourceField::table>("table"),
        stored<&PromptSourceField::column>("column"),
    };
    return makeLayout(PromptRecordType::sourceField, fields);
}

KTRecordLayout PromptSourceLevel::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&PromptSourceLevel::value>("value"),
        stored<&PromptSourceLevel::description>("description"),
    };
    return makeLayout(PromptRecordType::sourceLevel, fields);
}

KTRecordLayout PromptSelection::Level::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&PromptSelection::Level::values>("values"),
    };
    return makeLayout(PromptRecordType::selectedLevel, fields);
}

// The levels run from the first one downwards, so a level's position says which one the values
// were chosen in.
KTRecordLayout PromptSelection::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&PromptSelection::levels>("levels"),
    };
    return makeLayout(PromptRecordType::selection, fields);
}
