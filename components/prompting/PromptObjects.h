#pragma once

#include "ktlib/archive/KTRecordLayout.h"
#include "prompting/PromptValue.h"

// The objects behind a report's prompts: parameters, how each is asked for, and where the offered values come from.
// Values are kept as texts; see PromptValue.h.

// A value to choose from.
struct PromptRow {
    KTString value;
    KTString description;

    bool operator==(const PromptRow&) const = default;
    static KTRecordLayout layout();
};

// One discrete value or a range.
struct PromptValue {
    enum class Bound : std::int32_t { none = 0, excluded = 1, included = 2 };

    KTString start; // for a discrete value, the value itself
    KTString end;
    bool isNull = false;
    bool isRange = false;
    Bound startBound = Bound::included;
    Bound endBound = Bound::included;

    bool operator==(const PromptValue&) const = default;
    static KTRecordLayout layout();
};

// Says which level of its group's source offers the values of a prompt.
struct PromptAttachment {
    std::uint16_t level = 0;

    static KTRecordLayout layout();
};

struct Prompt {
    KTString name;
    KTString text;
    PromptValueKind kind = PromptValueKind::string;
    KTString linkedFieldName; // the column whose values are offered
    bool allowsNull = false;
    bool allowsMultipleValues = false;
    bool allowsDiscreteValues = true;
    bool allowsRangeValues = false;
    bool allowsCustomValues = true; // values that aren't in the list
    bool hasRangeLimit = false;
    KTString minimum; // for strings the minimum length; empty for no limit
    KTString maximum;
    KTString editMask;
    std::vector<PromptRow> rows;
    bool showsDescriptionOnly = false;
    std::int32_t sortMethod = 0;
    bool isSortedByDescription = false;
    std::optional<PromptAttachment> attachment; // without one, the level is the prompt's position in its group
    std::vector<PromptValue> values; // those shown or answered in a run; not stored

    static KTRecordLayout layout();
};

// Says which prompt of its group asks for a parameter. The three texts are stored for the caller and not interpreted.
struct PromptBinding {
    KTString first;
    KTString second;
    KTString third;
    std::int32_t promptIndex = -1;
    std::int32_t valueIndex = -1;

    static KTRecordLayout layout();
};

// A PromptManager keeps the following three kinds of objects and assigns their URIs.
struct PromptParameter {
    KTString uri;
    KTString name;
    PromptValueKind kind = PromptValueKind::string;
    KTString groupUri;
    std::vector<PromptValue> initialValues;
    std::optional<PromptBinding> binding;
    bool isPartOfGroup = false; // Boolean parameters that are asked together
    std::uint16_t groupNumber = 0;
    bool isExclusiveGroup = false;

    static KTRecordLayout layout();
};

struct PromptGroup {
    KTString uri;
    KTString name;
    std::vector<Prompt> prompts;
    KTString sourceUri; // the source of the offered values; empty if the prompts list them
    bool isHidden = false; // not offered to a user who looks for a group to share

    static KTRecordLayout layout();
};

// A column of one of the report's tables.
struct PromptSourceField {
    KTString table; // the alias
    KTString column; // empty for no field

    bool operator==(const PromptSourceField&) const = default;
    static KTRecordLayout layout();
};

struct PromptSourceLevel {
    PromptSourceField value;
    PromptSourceField description;

    static KTRecordLayout layout();
};

// A list of values from the report's own tables. Each level is narrowed by the values chosen in the levels before it.
struct PromptValueSource {
    KTString uri;
    KTString name;
    std::vector<PromptSourceLevel> levels;

    static KTRecordLayout layout();
};

// What the user chose in each level of a group, from the first down to that of one parameter.
struct PromptSelection {
    struct Level {
        std::vector<PromptValue> values;

        static KTRecordLayout layout();
    };
    std::vector<Level> levels;

    static KTRecordLayout layout();
};

// Save and load a single object, such as the current values of a parameter between two runs.
template <KTHasLayout T>
KTCode savePromptObjectToStream(const T& object, KTFileBase& stream)
{
    KTRecordArchive archive(stream);
    TRY(storeRecord(archive, object));
    return archive.flush();
}
template <KTHasLayout T>
KTCode loadPromptObjectFromStream(KTFileBase& stream, T& object)
{
    KTRecordArchive archive(stream);
    return loadRecord(archive, object);
}

// A URI names an object of the report or of a repository. Repository objects are never removed with the report.
inline constexpr std::u16string_view objectScheme = u"vxobj://";
inline constexpr std::u16string_view repositoryScheme = u"eor://";
inline constexpr std::u16string_view invalidPromptUri = u"INVALID"; // replaces the URI of a source that lost a field
bool isObjectUri(std::u16string_view);
bool isRepositoryUri(std::u16string_view);
KTString makeNewPromptObjectURI();
