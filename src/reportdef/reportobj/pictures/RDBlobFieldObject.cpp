/*
 * Keeps the bytes of a database picture in numbered streams of the report's document, beside the
 * object's own records. Construction draws one number for both stream names, and the record layout
 * saves the numbers with a flag that tells which stream holds the picture. loadBlobStreams depends
 * on those values, so they must be restored before it runs. It leaves unpacked bytes in
 * m_blobData, or the raw stream in m_packedBlob if unpacking fails, and storeBlobStreams writes
 * from whichever is set.
 */
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"

#include "ktlib/archive/KTImplode.h"
#include "ktlib/archive/KTZCompressor.h"
#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTDoc.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "platform/files/Access.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/RDObjectNames.h"
#include "reportdef/reportobj/sections/RDSection.h"

static constexpr const char16_t* zlibStreamName = u"zlibBLOB";
static constexpr const char16_t* implodedStreamName = u"BLOB";

RDBlobFieldObject::RDBlobFieldObject() = default;

// Numbers begin again after the highest one. An object whose picture was never saved has its number all the same.
static std::uint32_t drawStreamNumber(RDReportDefinition& report, KTDoc& document)
{
    // Until the document's numbers have wrapped, the drawn one is returned at once, without a walk
    // through the report's objects.
    std::uint32_t number = document.assignStreamID();
    if (!document.streamIDsWrapped)
        return number;
    std::unordered_set<std::uint32_t> taken;
    for (const RDBlobFieldObject* object : report.getObjects<RDBlobFieldObject>())
        object->addStreamNumbers(taken);
    // The count bounds the search. With numbers rising by one, 7 and 8 taken and 7 drawn, two
    // redraws end at 9. No more redraws are needed than there are taken numbers, and the loop ends
    // even if the document keeps giving taken ones.
    for (std::size_t tries = taken.size(); tries > 0 && taken.contains(number); --tries)
        number = document.assignStreamID();
    return number;
}

RDBlobFieldObject::RDBlobFieldObject(RDSection& section, RDFieldDefinition& field)
    : RDGraphicObject(&section)
{
    m_field.set(&field);
    RDReportDefinition* report = RDReportObject::getReport();
    // Without a report or a document no number is drawn, and both stream ids stay 0.
    if (KTDoc* document = report ? report->getDocument() : nullptr)
        setStreamIds(drawStreamNumber(*report, *document));
    getName(); // assigns the default name now
}

// Lets go of the field in the destructor's body, while the members of this object still exist.
RDBlobFieldObject::~RDBlobFieldObject() { m_field.set(nullptr); }

KTString RDBlobFieldObject::getKindName() const { return makeNameFromField(m_field.get()); }

KTString RDBlobFieldObject::getDefaultToolTip() const { return KTString::fromStringTable(codes::blobFieldObject); }

bool RDBlobFieldObject::isSingleUseField() const { return m_field && m_field->isSingleUseField(); }

void RDBlobFieldObject::visitConditionFormulas(RDFieldVisit& visit) const
{
    RDGraphicObject::visitConditionFormulas(visit);
    if (m_field)
        m_field->visitFields(visit);
}

void RDBlobFieldObject::dependeeChanged(KTObject& sender, const KTChange& change)
{
    // Changes from anything but the field are left to the base class.
    if (&sender != m_field.get()) {
        RDGraphicObject::dependeeChanged(sender, change);
        return;
    }
    if (change.code != KTChange::goingAway && change.code != KTChange::valueTypeChanged)
        return;
    // The report is fetched and the field released before deleteObject, because this object may
    // not be used after that call. A field with a new value type removes the object just as a
    // vanished field does.
    RDReportDefinition* report = getReport();
    m_field.set(nullptr);
    if (report)
        report->deleteObject(*this);
}

// --- The picture in the report's file

void RDBlobFieldObject::setBlobData(Bytes bytes)
{
    // New bytes replace a stream that couldn't be unpacked. If m_packedBlob stayed set,
    // storeBlobStreams would prefer it and write the old picture again.
    m_blobData = std::move(bytes);
    m_packedBlob = nullptr;
}

void RDBlobFieldObject::addStreamNumbers(std::unordered_set<std::uint32_t>& numbers) const
{
    numbers.insert({m_blobStreamId, m_zlibStreamId});
}

bool RDBlobFieldObject::prepareForRemoval()
{
    RDReportDefinition* report = getReport();
    KTDoc* document = report ? report->getDocument() : nullptr;
    // Without a document there is nothing to remove from, and the caller gets false.
    if (!document)
        return false;
    auto remove = [&](std::uint32_t number, const char16_t* name) {
        const KTCode code = document->removeStream(number, name);
        return code.succeeded() || code == codes::fileNotFound; // it was never saved
    };
    // The first result is kept in a variable so that the second stream is removed even when the
    // first removal fails. Joining the two calls with && would skip it.
    const bool isOlderRemoved = remove(m_blobStreamId, implodedStreamName);
    return remove(m_zlibStreamId, zlibStreamName) && isOlderRemoved;
}

// Opens or creates the numbered stream, lets the caller's function fill it and closes it. The
// given failure code is used only when the stream can't be opened; errors from writing keep their
// own code.
template <typename Write>
static KTCode writeStream(
    KTDoc& document, std::uint32_t number, const char16_t* name, KTCode failure, const Write& write)
{
    constexpr std::uint32_t mode = plat::access::create | plat::access::write | plat::access::exclusive;
    std::unique_ptr<KTOleStreamFile> stream = document.openStream(number, mode, name);
    if (!stream)
        return KTRStoreError(failure);
    TRY(write(*stream));
    // Closed explicitly so that an error on closing reaches the caller. After a failed write the
    // stream is merely destroyed, and the write error is the one returned.
    return stream->close();
}

// The stream for older readers is no longer written: it holds the picture unenciphered, unlike all other saved data.
KTCode RDBlobFieldObject::storeBlobStreams() const
{
    // Having no picture, or a report that doesn't store pictures, counts as success, and no stream
    // is touched. The report must not be null here, which storeComponents checks first.
    if ((!m_blobData && !m_packedBlob) || !getReport()->storesPictures())
        return success;
    KTDoc* document = getReport()->getDocument();
    if (!document)
        return KTRStoreError(codes::notSupported);
    // These bytes are still packed as they were read, so they go back under the same number and
    // name without another round of compression or enciphering.
    if (m_packedBlob) {
        return writeStream(*document, m_hasZlibBlob ? m_zlibStreamId : m_blobStreamId,
            m_hasZlibBlob ? zlibStreamName : implodedStreamName, codes::systemResourcesLow,
            [&](KTFileBase& stream) { return stream.write(m_packedBlob->data(), m_packedBlob->size()); });
    }
    // A picture that could be unpacked goes to the zlib stream, even if it was loaded from the
    // older one. writesZlibBlob gives true in that case, so the saved flag agrees with the stream
    // written here.
    KTMemFile content(*m_blobData);
    return writeStream(*document, m_zlibStreamId, zlibStreamName, codes::systemResourcesLow, [&](KTFileBase& stream) {
        std::uint32_t length = 0;
        return KTZCompressor().compress(
            &content, 0, content.getLength(), stream, length, KTZCompressor::Encipher::yes, getEncipheringKey());
    });
}

static KTResult<RDBlobFieldObject::Bytes> readAll(KTFileBase& stream)
{
    // The failed attempt to unpack may have moved the position, so the copy starts again from the
    // beginning.
    std::vector<std::byte> bytes(stream.getLength());
    TRY(stream.seek(0));
    TRY(stream.read(bytes.data(), bytes.size()));
    return std::make_shared<const std::vector<std::byte>>(std::move(bytes));
}

// Without a stream the report was saved without data. A damaged stream costs only its picture.
KTCode RDBlobFieldObject::loadOlderStream(KTDoc& document, std::uint32_t number)
{
    setStreamIds(number);
    return loadBlobStreams(document);
}

KTCode RDBlobFieldObject::loadBlobStreams(KTDoc& document)
{
    constexpr std::uint32_t mode = plat::access::read | plat::access::exclusive;
    // The flag picks number, name and unpacking method together. They must match, because the two
    // formats are unpacked by different classes.
    std::unique_ptr<KTOleStreamFile> stream = m_hasZlibBlob
        ? document.openStream(m_zlibStreamId, mode, zlibStreamName)
        : document.openStream(m_blobStreamId, mode, implodedStreamName);
    if (!stream)
        return success;
    KTMemFile content(4096);
    std::uint64_t length = 0;
    const KTCode code = m_hasZlibBlob
        ? KTZCompressor().decompress(*stream, 0, stream->getLength(), content, length, getEncipheringKey())
        : KTCompressor::uncompress(*stream, content);
    if (code.failed()) {
        // The error is dropped and loading goes on with the raw bytes kept for the next save. Only
        // a failure to read those bytes is passed on.
        KTRIgnoreError();
        m_packedBlob = TRY(readAll(*stream));
        return success;
    }
    m_blobData = std::make_shared<const std::vector<std::byte>>(content.detach());
    return success;
}

// --- Records

void RDBlobFieldObject::setStreamIds(std::uint32_t number) { m_blobStreamId = m_zlibStreamId = number; }

KTString RDBlobFieldObject::getFieldName() const { return m_field ? m_field->getName() : KTString(); }

KTRecordLayout RDBlobFieldObject::layout()
{
    using Object = RDBlobFieldObject;
    // The order matters: setting blobStream fills both ids, and zlibStream then replaces the
    // second. A record that ends after blobStream leaves the two equal and hasZlibBlob false, so
    // the older stream is opened.
    static constexpr KTRecordField fields[] = {
        baseRecord<Object, RDGraphicObject>("graphic"),
        fieldReference<&Object::m_field>("field"),
        stored<&Object::m_naturalSize>("naturalSize"),
        exchanged<&Object::getBlobStreamId, &Object::setStreamIds>("blobStream"), // older files have this one alone
        exchanged<&Object::writesZlibBlob, &Object::setHasZlibBlob>("hasZlibBlob"),
        stored<&Object::m_zlibStreamId>("zlibStream"),
    };
    return objectLayout(RecordType::blobFieldObject, 1, fields, RecordType::endOfBlobFieldObject);
}

std::optional<KTRecordLayout> RDBlobFieldObject::getPageLayout() const
{
    static constexpr KTRecordField fields[] = {
        boundsField(),
        written<&RDBlobFieldObject::getFieldName>("field"),
        written<&RDBlobFieldObject::getPageToolTip>("toolTip"),
        written<&RDBlobFieldObject::getPageName>("name"),
    };
    return KTRecordLayout {.type = PageRecordType::blobFieldObject, .version = 0x0550, .level = 2, .fields = fields};
}

KTCode RDBlobFieldObject::storeComponents(KTRecordArchive& archive) const
{
    if (!getReport())
        return KTRStoreError(codes::notSupported);
    TRY(RDGraphicObject::storeComponents(archive));
    return storeBlobStreams();
}

KTCode RDBlobFieldObject::loadComponents(KTRecordArchive& archive)
{
    TRY(RDGraphicObject::loadComponents(archive));
    KTDoc* document = archive.getDocument();
    return document ? loadBlobStreams(*document) : success;
}

void RDBlobFieldObject::dumpComponents(KTString& out) const
{
    RDGraphicObject::dumpComponents(out);
    out += u"blobData ";
    // A picture held only in packed form shows as 0 here, because m_packedBlob isn't counted.
    dumpValue(out, m_blobData ? m_blobData->size() : 0);
    out += u'\n';
}
