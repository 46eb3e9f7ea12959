/*
 * Reads the fields of a report, the manager that lists them, and the sorting, grouping and formula
 * variables that refer to them. Each kind of field starts with Field::serialize(), because the
 * common part is stored first and later steps use its type and size. Some values of parameters and
 * group options lie in separate slip streams. When such a stream is absent, the members keep the
 * values they had.
 */
#include "older/version5/Fields.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

namespace v5 {

KTCode Field::serialize(KTArchive& archive)
{
    // The size is stored in 16 bits, although the member has 32.
    TRY(loadPart(archive, this,
        {archived<&Field::name>(), archived<&Field::type>(), archived<&Field::size, std::uint16_t>(), unusedObject,
            archived<&Field::heading>()}));
    // For strings the stored size counts characters, for other types bytes. A string of 20 becomes
    // 20 * 2 = 40 bytes before the correction. The wider member is needed because 65535 characters
    // take 131070 bytes.
    size = correctValueSize(type, type == RDValueType::string ? size * sizeof(char16_t) : size);
    return success;
}

KTCode DatabaseField::serialize(KTArchive& archive)
{
    TRY(Field::serialize(archive));
    TRY(loadPart(archive));
    TRY(loadPart(archive));
    // The column is looked up in the column source of the document being loaded, so the document's
    // definition must have that source before its fields are read.
    RDColumnSource& database = *RDReportDocument::of(archive.getDocument())->getDefinition().getColumnSource();
    // Takes the type and size that Field::serialize() has just set, so it can't move ahead of that
    // call.
    column = TRY(database.loadFieldReference(archive, type, size));
    // The reference may be read without an error and still yield no column, which is reported as a
    // failure of its own.
    return column ? success : KTRStoreError(codes::notSupported);
}

KTCode Formula::serialize(KTArchive& archive)
{
    constexpr KTArchiveField dependency = passedOver<std::uint16_t>(); // compiling finds these and the fields again
    TRY(Field::serialize(archive));
    // After the two kinds come five numbers and a list of fields, all of them dropped.
    TRY(loadPart(archive, this,
        {archived<&Formula::text>(), archived<&Formula::kind>(), archived<&Formula::resultKind>(), dependency,
            dependency, dependency, dependency, dependency, passedOver<List<Field>>()}));
    return loadPart(archive);
}

KTCode SpecialField::serialize(KTArchive& archive)
{
    TRY(Field::serialize(archive));
    return loadPart(archive, this, {archived<&SpecialField::kind>()});
}

KTCode GroupName::serialize(KTArchive& archive)
{
    TRY(Field::serialize(archive));
    return loadPart(archive, this,
        {archived<&GroupName::groupKind>(), archived<&GroupName::groupNumber>(), passedOver<KTString>()});
}

KTCode Summary::serialize(KTArchive& archive)
{
    TRY(Field::serialize(archive));
    // The group and the cross-tab are taken as plain objects, and the closing number is dropped.
    return loadPart(archive, this,
        {archived<&Summary::group>(), archived<&Summary::crossTab>(), archived<&Summary::field>(),
            archived<&Summary::operation>(), passedOver<std::int32_t>()});
}

// --- Parameters

KTCode Parameter::serialize(KTArchive& archive)
{
    TRY(Field::serialize(archive));
    // The version is read by hand and not through loadPart(), because it decides on the layout
    // below and on that of the slip stream.
    const std::uint16_t version = TRY(loadVersion(archive, fourthVersion));
    // The value type has to be known before the default values, which are decoded by it.
    TRY(loadValues(archive, id, settings.promptText, settings.madeForLink, linkedField, settings.valueType));
    // The first version stores a single default value without a count, so the loop then runs once.
    std::uint16_t count = 1;
    if (version >= secondVersion)
        TRY(archive.loadCount(count, sizeof(std::uint16_t)));
    // The pick list exists from here on, even if no value is added to it.
    std::vector<RDDefaultValue>& values = settings.pickList.emplace().values;
    for (; count > 0; --count) {
        // Empty values are read but not listed. Three stored values of which one is empty give a
        // list of two.
        if (RDValueBytes value = TRY(loadValueOfType(archive, settings.valueType)); !value.empty())
            values.push_back({std::move(value), {}});
    }
    if (version >= thirdVersion)
        TRY(archive.load(settings.disallowsEditing));
    // A choice needs at least two values, so the flag is dropped for shorter lists. This must
    // follow the loop, as it counts the values that were kept.
    settings.disallowsEditing = settings.disallowsEditing && values.size() > 1;
    // A preset that loadAdditions() may replace.
    settings.allowsNull = true;
    KTArchive* slip = getSlipStream(archive, Slip::parameters);
    return slip ? loadAdditions(*slip, version) : success;
}

// Reads the rest of a parameter from the slip stream. The version is the one found in the main
// archive, and it governs this stream too.
KTCode Parameter::loadAdditions(KTArchive& slip, std::uint16_t version)
{
    double maximum = 0;
    double minimum = 0;
    // The maximum is stored before the minimum, in contrast to the moments below.
    TRY(loadValues(slip, settings.hasRangeLimit, maximum, minimum, settings.editMask));
    std::array<std::int32_t, 8> moments; // two dates, two times and two date-times, each with its minimum first
    // Before the fourth version no moments are stored, and these marks then lead to empty limits.
    moments.fill(noDate);
    if (version >= fourthVersion) {
        TRY(slip.loadBlock(moments.data(), sizeof moments));
        TRY(loadValues(slip, parameterType, settings.allowsNull));
    }
    if (parameterType == vxQueryParameter)
        parameterType = vxStoreProcedureParameter;
    // A report parameter doesn't allow null, whatever was read. The other kinds lose a mask that
    // marks a password, but keep any other mask.
    if (parameterType == vxReportParameter)
        settings.allowsNull = false;
    else if (isPasswordEditMask(settings.editMask))
        settings.editMask.clear();

    // Takes the index of the first number of the minimum and how many numbers one limit has. With
    // 4 and 2, the minimum comes from numbers 4 and 5 and the maximum from 6 and 7.
    auto takeMoments = [&](std::size_t first, std::size_t count) {
        auto getLimit = [&](std::size_t start) {
            auto bytes = std::as_bytes(std::span(moments).subspan(start, count));
            // The first number alone decides whether the limit is present. The result holds the
            // numbers' bytes as they lie in memory.
            return moments[start] == noDate ? RDValueBytes() : RDValueBytes(bytes.begin(), bytes.end());
        };
        settings.minimum = getLimit(first);
        settings.maximum = getLimit(first + count);
    };
    auto getNumber = [](double number) {
        constexpr double hundredths = 100;
        // Limits are kept in hundredths, so 12.5 becomes 1250. A number whose magnitude reaches
        // the greatest allowed one means no limit and gives an empty value.
        return std::abs(number) < RDParameterLimits::greatestNumber ? toValueBytes(number * hundredths)
                                                                    : RDValueBytes();
    };
    // All stored values have been consumed by now, so leaving early doesn't shift what is read
    // next from the stream.
    if (!settings.hasRangeLimit || settings.valueType == RDValueType::boolean)
        return success;
    if (settings.valueType == RDValueType::date) {
        takeMoments(0, 1);
    } else if (settings.valueType == RDValueType::time) {
        takeMoments(2, 1);
    } else if (settings.valueType == RDValueType::dateTime) {
        // A date-time takes two numbers for each limit, a date or a time just one.
        takeMoments(4, 2);
    } else {
        settings.minimum = getNumber(minimum);
        settings.maximum = getNumber(maximum);
    }
    return success;
}

// --- The lists of fields

KTCode FieldManager::serialize(KTArchive& archive)
{
    TRY(loadPart(archive));
    const std::uint16_t version = TRY(loadVersion(archive, thirdVersion));
    KTObject* unused = nullptr;
    // One object precedes the lists and is dropped.
    TRY(loadValues(archive, unused, databaseFields, formulas, specialFields, summaries, groupNames, parameters));
    // Found in the second version alone, hence the test for equality: two lists of fields and an
    // object, all dropped.
    if (version == secondVersion) {
        List<Field> olapFields;
        return loadValues(archive, olapFields, olapFields, unused);
    }
    std::int16_t option = 0;
    // The third version ends with a number that is read and dropped, while the first has nothing
    // after the lists.
    return version == thirdVersion ? archive.load(option) : success;
}

// --- Sorting and grouping

KTCode SortField::serialize(KTArchive& archive)
{
    return loadPart(archive, this, {archived<&SortField::field>(), archived<&SortField::direction>()});
}

KTCode ValueRange::serialize(KTArchive& archive)
{
    // The fields are those of the wrapped range, so its address is passed and not that of this
    // object.
    return loadPart(archive, &range, {archived<&RDValueRange::name>(), archived<&RDValueRange::condition>()});
}

KTCode ValueRangeList::serialize(KTArchive& archive)
{
    return loadPart(archive, this, {archived<&ValueRangeList::ranges>(), archived<&ValueRangeList::others>()});
}

KTCode GroupOptions::serialize(KTArchive& archive)
{
    using Options = GroupOptions;
    constexpr KTArchiveField derivedField = unusedObject; // the group's name and its order formula
    TRY(loadPart(archive, this,
        {archived<&Options::field>(), archived<&Options::condition>(), archived<&Options::direction>(),
            passedOver<std::int16_t>(), unusedObject, archived<&Options::ranges>(),
            archived<&Options::otherValuesName>(), archived<&Options::topN>(), archived<&Options::discardsOthers>(),
            archived<&Options::otherGroupsName>(), derivedField, derivedField}));
    // The two streams are looked up separately, so either can be missing. The summary then stays
    // -1, or the two flags stay false.
    if (KTArchive* slip = getSlipStream(archive, Slip::groupSorting))
        TRY(slip->load(sortSummary));
    KTArchive* slip = getSlipStream(archive, Slip::groupOptions);
    return slip ? loadValues(*slip, useEndOfPeriod, suppressSubtotal) : success;
}

// --- Variables of formulas

KTCode Variable::serialize(KTArchive& archive)
{
    return loadPart(archive, this, {unusedObject, archived<&Variable::name>(), archived<&Variable::type>()});
}

KTCode VariableManager::serialize(KTArchive& archive)
{
    return loadPart(archive, this, {archived<&VariableManager::variables>()});
}

KTCode FormulaInterface::serialize(KTArchive& archive)
{
    // Two dropped objects fill a part of their own, and the variables follow in the next one.
    TRY(loadPart(archive, this, {unusedObject, unusedObject}));
    return loadPart(archive, this, {archived<&FormulaInterface::variables>()});
}

} // namespace v5
