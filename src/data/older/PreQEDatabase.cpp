/*
 * Turns the database records of an older report into a `PreQEDatabaseInfo`.
 * `readPreQEDatabaseInfo` takes the version stamp and the header, which then leads either to a
 * reference to a query file or dictionary or to the tables, links and options themselves. The
 * helpers share one reader and, unless they seek, start where the one before stopped, so their
 * order is that of the records. Blobs come after the tables because they are attached by table
 * alias and connection index.
 */
#include "data/older/PreQEDatabase.h"

#include "ktlib/base/KTError.h"
#include "ktlib/files/KTFile.h"
#include "ktlib/files/KTMemFile.h"
#include "main/OptionGroups.h"
#include "messages/database.h"
#include "messages/ktlib.h"
#include "platform/files/Access.h"
#include "platform/files/Path.h"
#include "platform/system/OutsideNames.h"

bool isPreQENull(const KTString& text) { return text.equalsNoCase(u"NULL") || text.equalsNoCase(u"VXWNull"); }

// The password isn't compared, so logons that differ just in it count as the same.
bool DBServerLogonRecord::matches(const DBServerLogonRecord& other) const
{
    auto isSame = [](KTString a, KTString b) {
        a.trim();
        b.trim();
        return a.equalsNoCase(b);
    };
    return isSame(serverName, other.serverName) && isSame(databaseName, other.databaseName)
        && isSame(serverType, other.serverType) && isSame(userId, other.userId);
}

KTString PreQETable::getQueryText() const
{
    constexpr std::uint32_t firstTextKind = 4;
    constexpr std::uint32_t lastTextKind = 7;
    return blob && blob->kind >= firstTextKind && blob->kind <= lastTextKind ? blob->content.getText() : KTString();
}

// An equal logon is enough for a match: the driver isn't compared, and the new connection's blob
// is dropped when an entry is found. Entries are only appended, so indexes that tables already
// hold stay right.
std::size_t PreQEDatabaseInfo::addConnection(PreQEConnection connection)
{
    const std::optional<PreQEBlob>& blob = connection.blob;
    auto found = std::ranges::find_if(connections, [&](const PreQEConnection& other) {
        // Blobs keep equal logons apart only if the new one is marked for it, both connections
        // have one and the bytes differ. The mark of the entry already listed isn't asked.
        const bool mustDiffer =
            blob && blob->separatesServers && other.blob && other.blob->content.bytes != blob->content.bytes;
        return !mustDiffer && other.logon.matches(connection.logon);
    });
    // Taken before `push_back`, which may invalidate `found`. With two connections and no match
    // this is 2, the place that the new one gets.
    auto index = static_cast<std::size_t>(found - connections.begin());
    if (found == connections.end())
        connections.push_back(std::move(connection));
    return index;
}

PreQETable* PreQEDatabaseInfo::findTable(const KTString& alias)
{
    auto found = std::ranges::find(tables, alias, &PreQETable::alias);
    return found == tables.end() ? nullptr : &*found;
}

// --- Options

PreQEDatabaseOptions::PreQEDatabaseOptions()
{
    const DatabaseOptionGroup& settings = getDatabaseOptionGroup();
    useIndexForSpeed = settings.indexSpeed;
    dateTimeConversion = static_cast<std::uint16_t>(settings.convertDateTimeOption);
    convertNullsToDefault = settings.convertDatabaseNullToDefault;
    caseSensitive = settings.caseSensitiveSQLData;
    asyncQuery = settings.doAsyncQuery;
    browseDistinct = settings.browseDistinct;
}

void PreQEDatabaseOptions::read(const PreQERecord& record)
{
    using Options = PreQEDatabaseOptions;
    constexpr std::pair<std::size_t, std::uint16_t Options::*> wordsByOffset[] = {
        {0, &Options::useIndexForSpeed},
        {6, &Options::dateTimeConversion},
        {8, &Options::convertNullsToDefault},
        {12, &Options::moreErrorMessages},
        {24, &Options::caseSensitive},
        {26, &Options::printSetupOption},
        {88, &Options::includesGroupTree},
        {102, &Options::asyncQuery},
        {108, &Options::selectDistinct},
        {110, &Options::browseDistinct},
    };
    // A word counts only if it lies wholly inside the record. One of 26 bytes still sets
    // `caseSensitive`, as 24 + 2 = 26, but not `printSetupOption`.
    for (auto [offset, word] : wordsByOffset) {
        if (offset + sizeof(std::uint16_t) <= record.bytes.size())
            this->*word = record.get<std::uint16_t>(offset);
    }
}

namespace {

// --- The edited SQL statement

constexpr char firstWithSqlClauses = 'S';

// FROM and WHERE each have three words: whether the clause is set, and whether each of its two texts follows.
KTCode readSqlClauses(PreQERecordReader& reader, PreQEDatabaseInfo& info)
{
    constexpr std::size_t wordsPerClause = 3;
    // Six words: 0 to 2 belong to FROM, 3 to 5 to WHERE.
    const PreQERecord flags = TRY(reader.find(PreQETag::sqlClauses, 2 * wordsPerClause * sizeof(std::uint16_t)));
    std::size_t word = 0;
    for (PreQESqlClause& clause : std::span(info.clauses).first(2)) {
        clause.isSet = flags.getWord(word++) != 0;
        for (KTString* text : {&clause.text, &clause.secondText}) {
            // The word is used up even when it is 0, which keeps the later flags in step.
            if (flags.getWord(word++) != 0)
                *text = TRY(reader.readTextIfNext(PreQETag::sqlText));
        }
    }
    return success;
}

KTCode readOrderClause(PreQERecordReader& reader, PreQESqlClause& clause)
{
    // This clause has no flag word, so the presence of a text decides. The check must come before
    // the next line consumes that record.
    clause.isSet = reader.isNext(PreQETag::sqlText);
    clause.text = TRY(reader.readTextIfNext(PreQETag::sqlText));
    clause.secondText = TRY(reader.readTextIfNext(PreQETag::sqlText));
    return success;
}

// --- Links

KTCode readLinkDescriptor(PreQERecordReader& reader, char version, PreQELink& link)
{
    // Positions in words. The indexes of the fields fill words 3 to 12, which gives room for ten.
    enum Word : std::size_t { index, lookupType = 2, firstIndexOfField, indexCount = 13, linkType, end };
    // Up to 'I' two words are enough, from 'J' to 'M' three, and from 'O' it takes all 15. For 'N'
    // none are demanded, because the length itself tells whether the index list is there.
    const std::size_t leastWords = version > 'N' ? std::size_t {end} : version == 'N' ? 0 : version > 'I' ? 3 : 2;
    const PreQERecord descriptor = TRY(reader.find(PreQETag::linkDescriptor, leastWords * sizeof(std::uint16_t)));
    link.index = descriptor.getWord(index);
    if (version <= 'I')
        return success;

    link.lookupType = descriptor.getWord(lookupType);
    const bool hasIndexList = version >= 'N' && descriptor.bytes.size() >= linkType * sizeof(std::uint16_t);
    // From 'O' the link type has its own word. Before that, word 2 serves as link type and lookup
    // type alike, and a short 'N' record leaves the link an equal join.
    if (version != 'N' || hasIndexList)
        link.linkType = descriptor.getWord(version > 'N' ? linkType : lookupType);
    const std::size_t count = hasIndexList ? descriptor.getWord(indexCount) : 0;
    // The bound keeps a count above ten from running into `indexCount`: a count of 2 takes words 3
    // and 4, a count of 12 stops after word 12.
    for (std::size_t word = firstIndexOfField; word < std::min<std::size_t>(firstIndexOfField + count, indexCount);
         ++word)
        link.indexOfField.push_back(descriptor.getWord(word));
    return success;
}

KTCode readLinks(PreQERecordReader& reader, char version, std::vector<PreQELink>& links)
{
    if (!reader.seek(PreQETag::linkCount))
        return success;
    const std::uint16_t count = TRY(reader.findWord(PreQETag::linkCount));
    while (version > 'A' && links.size() < count) {
        PreQELink& link = links.emplace_back();
        link.fromTable = TRY(reader.findText(PreQETag::linkTable));
        for (std::uint16_t fields = TRY(reader.findWord(PreQETag::linkFieldCount)); fields > 0; --fields)
            link.fromFields.push_back(TRY(reader.findText(PreQETag::linkField)));
        link.toTable = TRY(reader.findText(PreQETag::linkTable));
        TRY(readLinkDescriptor(reader, version, link));
    }
    return success;
}

// --- Blobs

constexpr std::uint32_t dataObjectBlob = 3; // it stood for an object of the host, and may lack its bytes

KTCode readTableBlobs(PreQERecordReader& reader, PreQEDatabaseInfo& info)
{
    while (reader.isNext(PreQETag::tableBlobName)) {
        const KTString alias = TRY(reader.readAny()).getText();
        PreQEBlob blob;
        blob.kind = TRY(reader.read(PreQETag::tableBlobKind, 1)).get<std::uint32_t>(0);
        blob.content = TRY(reader.read(PreQETag::tableBlobBytes, 1));
        PreQETable* table = info.findTable(alias);
        if (alias.isEmpty() || !table)
            return refuseOlderRecords();
        // A data object is dropped for drivers with "smon" at positions 2 to 5, and the table
        // stays without a blob.
        if (blob.kind != dataObjectBlob || !table->driver.mid(2, 4).equalsNoCase(u"smon"))
            table->blob = std::move(blob);
    }
    return success;
}

KTResult<PreQEBlob> readConnectionBlob(PreQERecordReader& reader)
{
    PreQEBlob blob;
    blob.kind = TRY(reader.read(PreQETag::serverBlobKind, 1)).get<std::uint32_t>(0);
    if (blob.kind != dataObjectBlob || reader.isNext(PreQETag::serverBlobBytes))
        blob.content = TRY(reader.read(PreQETag::serverBlobBytes));
    blob.separatesServers = TRY(reader.read(PreQETag::serverBlobMark, 1)).get<std::uint32_t>(0) == 1;
    return blob;
}

// Each entry names a table and a number. A blob follows the first entry of its number.
KTCode readServerBlobs(PreQERecordReader& reader, PreQEDatabaseInfo& info)
{
    std::map<std::uint32_t, PreQEBlob> blobs;
    while (reader.isNext(PreQETag::serverBlobNumber)) {
        const auto number = TRY(reader.read(PreQETag::serverBlobNumber, 1)).get<std::uint32_t>(0);
        PreQETable* table = info.findTable(TRY(reader.readAny()).getText());
        if (!blobs.contains(number))
            blobs.emplace(number, TRY(readConnectionBlob(reader)));
        if (!table || !table->connectionIndex)
            return refuseOlderRecords();
        PreQEConnection& connection = info.connections[*table->connectionIndex];
        // The first blob to reach a connection stays there. Say tables a and b share the only
        // connection, 0, and have the numbers 0 and 1: a's blob goes to it, then b asks
        // `addConnection`, which returns 1 if b's blob is marked and differs, else 0. That call
        // may move the connections, so `connection` must not be used after it.
        if (!connection.blob)
            connection.blob = blobs[number];
        else if (number != *table->connectionIndex)
            table->connectionIndex = info.addConnection({connection.logon, table->driver, blobs[number]});
    }
    return success;
}

// --- A reference to a query file or a dictionary

KTString getReferencedPath(const PreQERecord& reference)
{
    constexpr std::size_t shortPathSize = 80;
    constexpr std::size_t longPathOffset = 164;
    constexpr std::size_t longPathSize = 260;
    constexpr std::size_t fullSize = 684;
    // The long path wins. The short one counts only in a record under 684 bytes, so a full record
    // without a long path gives an empty result.
    const KTString path = reference.getText(longPathOffset, longPathSize);
    return path.isEmpty() && reference.bytes.size() < fullSize ? reference.getText(0, shortPathSize) : path;
}

// The copy stays in memory, so nothing of it is left on a disk.
KTResult<MemoryHandle> extractEmbeddedQueryFile(PreQERecordReader& reader)
{
    if (!reader.seek(PreQETag::embeddedQueryFile))
        return KTRStoreError(codes::endOfFile);
    KTMemFile copy;
    const KTCode code =
        explodeRecords(reader.getStream(), static_cast<std::uint16_t>(PreQETag::embeddedQueryFile), copy);
    if (code.failed())
        return KTRStoreError(codes::versionMismatch, code);
    return copy.detach();
}

KTCode identifyReferencedFile(PreQERecordReader& reader, PreQEFileReference& file)
{
    const KTString extension(plat::splitPath(file.path).extension);
    // A dictionary is known by its extension alone. It is neither opened nor looked for here, and
    // `isQueryFile` stays false.
    for (const std::u16string_view ofDictionary : {u".dct", u".dc5", u".civ"}) {
        if (extension.equalsNoCase(ofDictionary))
            return success;
    }
    const bool exists = KTFile::Exists(file.path);
    const std::u16string refusal = plat::refuseOutside(plat::Outside::queryFile, plat::NamedBy::report, file.path);
    // The embedded copy steps in when the file is missing or `refuseOutside` gives a reason
    // against it. Without a copy, the error carries that reason if the file exists, else the
    // failure of the copy.
    if (!exists || !refusal.empty()) {
        KTResult<MemoryHandle> copy = extractEmbeddedQueryFile(reader);
        if (copy.failed())
            return exists ? KTRStoreErrorAt(refusal, codes::dataObjectInaccessible) : refuseOlderSource(copy.code());
        file.embeddedCopy = copy.take();
    }
    file.isQueryFile = extension.equalsNoCase(u".qry");
    // Other extensions are settled by content. `open` prefers the embedded copy, which must
    // therefore be set by now.
    if (!file.isQueryFile) {
        TLVDescriptor content;
        TRY(file.open(content));
        file.isQueryFile = PreQERecordReader(content).seek(PreQETag::reportQuery);
    }
    return success;
}

KTResult<MemoryHandle> readRawRecords(PreQERecordReader& reader, std::uint64_t start)
{
    TLVDescriptor& stream = reader.getStream();
    TRY(SeekToTLV(stream, start));
    // The raw records end at the first table blob name, failing that at the first sub-location,
    // and failing both at the end of the stream, where skipping fails.
    if (!reader.seek(PreQETag::tableBlobName) && !reader.seek(PreQETag::subLocation)) {
        while (SkipTLV(stream).succeeded()) { }
    }
    MemoryHandle records(stream.getPosition() - start);
    TRY(SeekToTLV(stream, start));
    TRY(ReadBytesTLV(stream, records.data(), records.size()));
    return records;
}

KTCode readFileReference(PreQERecordReader& reader, PreQEDatabaseInfo& info)
{
    // The options are read ahead of the reference, so the stream has to return here. The raw
    // records start here too and thus include the reference itself.
    const std::uint64_t start = reader.getStream().getPosition();
    if (reader.seek(PreQETag::options))
        info.options.read(TRY(reader.readAny()));
    // A setting of 1 forces the conversion on and -1 forces it off, whatever the record says.
    // Other values change nothing.
    if (const std::int32_t forced = getDatabaseOptionGroup().overrideConvertDatabaseNullsToDefault;
        forced == 1 || forced == -1)
        info.options.convertNullsToDefault = forced == 1;

    TRY(SeekToTLV(reader.getStream(), start));
    PreQEFileReference& file = info.file.emplace();
    file.path = getReferencedPath(TRY(reader.readAny()));
    TRY(identifyReferencedFile(reader, file));
    file.rawRecords = TRY(readRawRecords(reader, start));
    return success;
}

// --- The whole stream

KTCode readVersionStamp(PreQERecordReader& reader, PreQEDatabaseInfo& info)
{
    if (!reader.isNext(PreQETag::versionStamp))
        return success;
    // Four bytes of version and one of letter. A stamp of another size is consumed but ignored, so
    // the defaults stay.
    if (const PreQERecord stamp = TRY(reader.readAny()); stamp.bytes.size() == sizeof info.version + 1) {
        info.version = stamp.get<std::uint32_t>(0);
        info.versionLetter = stamp.get<std::uint8_t>(sizeof info.version);
    }
    return success;
}

KTCode readDatabaseOfVersion(PreQERecordReader& reader, char version, PreQEDatabaseInfo& info)
{
    if (version >= firstWithSqlClauses)
        TRY(readSqlClauses(reader, info));
    TRY(readPreQETables(reader, version, info));
    TRY(readLinks(reader, version, info.links));
    if (reader.isNext(PreQETag::options))
        info.options.read(TRY(reader.readAny()));
    TRY(readTableBlobs(reader, info));
    TRY(readOrderClause(reader, info.clauses.back()));
    // A failure here doesn't fail the whole read, and blobs assigned before it stay.
    if (readServerBlobs(reader, info).failed())
        KTRIgnoreError(); // the servers still have their names
    // Sub-locations carry no alias and go to the tables in order. With three tables and two
    // records, the last table keeps an empty one.
    for (PreQETable& table : info.tables) {
        if (!reader.seek(PreQETag::subLocation))
            break;
        table.subLocation = TRY(reader.readAny()).getText();
    }
    return success;
}

} // namespace

KTCode PreQEFileReference::open(TLVDescriptor& content) const
{
    // The copy goes first even if the path exists, since that file may have been refused.
    return embeddedCopy ? OpenTLVBlock(*embeddedCopy, content) : OpenTLVFile(path, plat::access::denyWrite, content);
}

KTResult<PreQEDatabaseInfo> readPreQEDatabaseInfo(TLVDescriptor& stream)
{
    enum Word : std::size_t { isReference, major, minor, letter };
    constexpr std::size_t letterOffset = letter * sizeof(std::uint16_t);
    PreQERecordReader reader(stream);
    PreQEDatabaseInfo info;
    TRY(readVersionStamp(reader, info));
    if (!reader.seek(PreQETag::header))
        return info;

    const PreQERecord header = TRY(reader.find(PreQETag::header, letterOffset + 1));
    const char version = header.get<char>(letterOffset);
    // A reference is followed whatever the version. Otherwise only 1.0 with a letter from 'A' to
    // 'T' is read, and other headers leave just the stamp and the default options.
    if (header.getWord(isReference) != 0)
        TRY(readFileReference(reader, info));
    else if (header.getWord(major) == 1 && header.getWord(minor) == 0 && version >= 'A' && version <= 'T')
        TRY(readDatabaseOfVersion(reader, version, info));
    return info;
}
