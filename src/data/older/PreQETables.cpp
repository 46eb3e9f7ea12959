// The records of the tables, with their fields, parameters and indexes.

#include "data/older/PreQEDatabase.h"
#include "ktlib/module/KTAlert.h"

namespace {

// Each of these versions added a word to the descriptor of a table.
constexpr char tableDescriptorVersions[] = {'C', 'H', 'K', 'L', 'M'};
constexpr char firstWithVerifyWord = 'D';
constexpr char firstWithSessionText = 'P';

// The texts have to be asked for in the order of the stream. Each search passes over whatever lies
// before its record, so a changed order would lose records that are needed later. The driver of
// the table must be known by now, because it becomes part of the connection.
KTCode readTableLogon(PreQERecordReader& reader, PreQETable& table, PreQEDatabaseInfo& info)
{
    DBServerLogonRecord logon;
    logon.serverType = TRY(reader.findText(PreQETag::serverType));
    logon.serverName = TRY(reader.findText(PreQETag::serverName));
    logon.databaseName = TRY(reader.findText(PreQETag::databaseName));
    logon.userId = TRY(reader.findText(PreQETag::userId));
    table.connectionIndex = info.addConnection({std::move(logon), table.driver});
    return success;
}

KTCode readTableDescriptor(PreQERecordReader& reader, char version, PreQETable& table, PreQEDatabaseInfo& info)
{
    enum Word : std::size_t { kind, hasAlternateLocation = 2, hasLogon, hasLocation, hasObjectName };
    constexpr std::uint16_t procedureKind = 2;
    // One word, and one more for each listed version that is reached: version 'K' reaches 'C', 'H'
    // and 'K', which makes 4 words, so hasLogon is the last that can be asked for.
    const auto wordCount = static_cast<std::size_t>(
        1 + std::ranges::count_if(tableDescriptorVersions, [&](char first) { return version >= first; }));
    const PreQERecord descriptor = TRY(reader.find(PreQETag::tableDescriptor, wordCount * sizeof(std::uint16_t)));
    // A word that the version doesn't have counts as unset, even if the record is longer than
    // required.
    auto says = [&](Word word) { return word < wordCount && descriptor.getWord(word) != 0; };

    // Before version 'C' the only word is the second of the pair, and the first keeps its initial
    // value.
    if (wordCount > 1)
        table.kindWords = {descriptor.getWord(kind), descriptor.getWord(kind + 1)};
    else
        table.kindWords[1] = descriptor.getWord(0);
    table.isProcedure = table.kindWords[0] == procedureKind;
    if (says(hasAlternateLocation))
        table.alternateLocation = TRY(reader.findText(PreQETag::alternateLocation));
    if (says(hasLogon))
        TRY(readTableLogon(reader, table, info));
    if (says(hasLocation)) {
        table.location = TRY(reader.findText(PreQETag::tableLocation));
        table.userId = TRY(reader.findText(PreQETag::tableUserId));
    }
    // Read only to get past it, as its value isn't used. From version 'P' on it is required even
    // if the table has no location.
    if (says(hasLocation) || version >= firstWithSessionText)
        TRY(reader.find(PreQETag::tableSession));
    if (says(hasObjectName))
        table.objectName = TRY(reader.findText(PreQETag::objectName));
    return success;
}

// Notes and a block about the field's indexes may lie between its descriptor and its description.
KTCode skipFieldNotes(PreQERecordReader& reader)
{
    while (reader.peek() >= PreQETag::firstFieldNote && reader.peek() <= PreQETag::lastFieldNote)
        TRY(reader.skip());
    return success;
}

KTResult<PreQEField> readTableField(PreQERecordReader& reader)
{
    constexpr std::size_t descriptorSize = 18;
    constexpr std::uint16_t unterminatedText = 255; // its length lacks the terminator
    constexpr std::uint32_t longestText = 0xFFFE;
    constexpr auto text = static_cast<std::uint16_t>(RDValueType::string);

    PreQEField field;
    field.name = TRY(reader.findText(PreQETag::fieldName));
    const PreQERecord descriptor = TRY(reader.find(PreQETag::fieldDescriptor, descriptorSize));
    field.valueType = descriptor.getWord(0);
    field.length = descriptor.getWord(1);
    // A length of 10 with this type becomes 11 here, and 22 bytes in the next step.
    if (field.valueType == unterminatedText) {
        field.valueType = text;
        ++field.length;
    }
    // From characters to bytes of UTF-16. A length of 40000 would give 80000 bytes and is cut to
    // 65534, which still is a whole number of characters.
    if (field.valueType == text)
        field.length = std::min<std::uint32_t>(field.length * sizeof(char16_t), longestText);
    // Words 0 and 1 are used above and word 2 isn't kept, so the others start at word 3.
    for (std::size_t i = 0; i < field.otherWords.size(); ++i)
        field.otherWords[i] = descriptor.getWord(i + 3);
    // The description is taken only if it is the very next record. With the notes still in
    // between, it would come out empty.
    TRY(skipFieldNotes(reader));
    field.description = TRY(reader.readTextIfNext(PreQETag::fieldDescription));
    return field;
}

KTResult<PreQEIndex> readTableIndex(PreQERecordReader& reader, char version)
{
    // Versions up to 'D' have 2 words, 'E' and 'F' have 4, 'G' and 'H' have 5, and later ones 7.
    // Words that a version lacks keep their initial value in the index.
    const std::size_t wordCount = version > 'H' ? 7 : version > 'F' ? 5 : version > 'D' ? 4 : 2;
    const PreQERecord descriptor = TRY(reader.find(PreQETag::indexDescriptor, wordCount * sizeof(std::uint16_t)));
    PreQEIndex index;
    for (std::size_t i = 0; i < wordCount; ++i)
        index.words[i] = descriptor.getWord(i);
    // A descriptor of 4 words ends just before this one, so an index with a name gets its value
    // here.
    if (wordCount == 4 && index.words[PreQEIndex::lacksName] == 0)
        index.words[4] = 2;

    // An index has either a list of field numbers or an expression with a key length, and the
    // count decides which. For 3 fields the list must have at least 6 bytes, or the search passes
    // over it.
    if (const std::size_t count = index.words[PreQEIndex::fieldCount]; count > 0) {
        const PreQERecord fields = TRY(reader.find(PreQETag::indexFields, count * sizeof(std::uint16_t)));
        for (std::size_t i = 0; i < count; ++i)
            index.fields.push_back(fields.getWord(i));
    } else {
        index.expression = TRY(reader.findText(PreQETag::indexExpression));
        index.keyLength = TRY(reader.findWord(PreQETag::indexKeyLength));
    }
    // This word and the one for the tag tell what is absent, so zero means that the record must
    // follow.
    if (index.words[PreQEIndex::lacksName] == 0)
        index.name = TRY(reader.findText(PreQETag::indexName));
    if (index.words[PreQEIndex::lacksTag] == 0)
        index.tag = TRY(reader.findText(PreQETag::indexTag));
    return index;
}

KTCode readTableParameters(PreQERecordReader& reader, PreQETable& table, PreQEDatabaseInfo& info)
{
    // Only a logon in the table's descriptor sets the connection, so a procedure without one is
    // refused.
    if (!table.connectionIndex)
        return refuseOlderRecords();
    for (std::uint16_t count = TRY(reader.findWord(PreQETag::parameterCount)); count > 0; --count) {
        PhysDbParamDescription& parameter = table.parameters.emplace_back(TRY(PhysDbParamDescription::read(reader)));
        // The flag is shared by all tables and is never reset here. Once a parameter has the
        // oldest form, its values and those of the parameters after it are kept.
        info.hasParameterValues |= parameter.hasOldestForm;
        if (!info.hasParameterValues)
            parameter.values.clear(); // later versions keep the values that count with the report's parameters
    }
    return success;
}

// The driver has been read already. Each count stands before its records, and parameters are
// looked for only if the descriptor named a procedure, so the descriptor must come before them.
KTCode readTable(PreQERecordReader& reader, char version, PreQETable& table, PreQEDatabaseInfo& info)
{
    table.name = TRY(reader.findText(PreQETag::tableName));
    table.folder = TRY(reader.findText(PreQETag::tableFolder));
    table.alias = TRY(reader.findText(PreQETag::tableAlias));
    TRY(readTableDescriptor(reader, version, table, info));
    for (std::uint16_t count = TRY(reader.findWord(PreQETag::fieldCount)); count > 0; --count)
        table.fields.push_back(TRY(readTableField(reader)));
    std::ranges::reverse(table.fields); // the last one is stored first
    if (table.isProcedure)
        TRY(readTableParameters(reader, table, info));
    for (std::uint16_t count = TRY(reader.findWord(PreQETag::indexCount)); count > 0; --count)
        table.indexes.push_back(TRY(readTableIndex(reader, version)));
    return success;
}

} // namespace

KTCode readPreQETables(PreQERecordReader& reader, char version, PreQEDatabaseInfo& info)
{
    const bool hasVerifyWord = version >= firstWithVerifyWord;
    // From version 'D' on the record must have both words, and a shorter one is passed over.
    const PreQERecord counts = TRY(reader.find(PreQETag::tableCount, (hasVerifyWord ? 2 : 1) * sizeof(std::uint16_t)));
    info.options.verifyOnEveryPrint = hasVerifyWord && counts.getWord(1) != 0;
    // A table joins the list before it is read, so after a failure the last one may be filled only
    // in part.
    while (info.tables.size() < counts.getWord(0)) {
        PreQETable& table = info.tables.emplace_back();
        table.driver = TRY(reader.findText(PreQETag::tableDriver));
        // Tested before the rest of the table is read, so that the user learns the reason. The
        // error blames the source of the data and not the records.
        if (table.driver.equalsNoCase(u"p2sessbase.dll")) {
            KTAlert(u"Error",
                u"Reports based on the Essbase script method are not supported in this release. "
                u"The release notes describe how to migrate them.");
            return refuseOlderSource(codes::notSupported);
        }
        if (readTable(reader, version, table, info).failed())
            return refuseOlderRecords();
    }
    return success;
}
