/*
 * Holds streams and short tagged texts on behalf of other components. A stream is copied into the
 * storage when it is added, and the document remembers only its number and name; a save passes on
 * the list of those that were kept. Data items live in the main report's memory and share one
 * stream, written during a save and removed again once it has been read. Both directions of each
 * record must keep the same field order.
 */
#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "messages/document.h"
#include "messages/ktlib.h"
#include "platform/files/Access.h"
#include "reportdef/containers/document/RDReportDocument.h"

// What the document keeps for other components: whole streams, and small data items.

// --- Pass-through streams. They stay in the document's storage, and each save copies them under the same number.

KTCode RDReportDocument::PassThroughStream::store(KTRecordArchive& archive) const
{
    TRY(archive.store(number));
    return archive.store(name);
}

KTCode RDReportDocument::PassThroughStream::load(KTRecordArchive& archive)
{
    TRY(archive.load(number));
    return archive.load(name);
}

static KTCode copyToStream(KTDoc& document, KTFileBase& content, std::uint32_t number, const KTString& name)
{
    using namespace plat::access;
    std::unique_ptr<KTOleStreamFile> target =
        document.openStream(number, create | exclusive | plat::access::write, name);
    if (!target)
        return KTRStoreError(codes::dosError);
    TRY(content.copyEntireStreamTo(*target));
    // Closing may still fail, and returning its code keeps that from being lost.
    return target->close();
}

KTCode RDReportDocument::addPassThroughStream(const KTString& name, KTFileBase& content)
{
    const std::uint32_t number = assignStreamID();
    TRY(copyToStream(*this, content, number, name));
    // Listed only after the copy succeeded, so a failure leaves no entry without a stream.
    m_passThroughStreams.push_back({number, name});
    return success;
}

std::unique_ptr<KTOleStreamFile> RDReportDocument::openPassThroughStream(const KTString& name)
{
    // If several streams share a name, this finds the one added first.
    auto found = std::ranges::find(m_passThroughStreams, name, &PassThroughStream::name);
    return found == m_passThroughStreams.end() ? nullptr : openStream(found->number, plat::access::exclusive, name);
}

KTCode RDReportDocument::storePassThroughStreams(std::vector<PassThroughStream>& written)
{
    // Without an earlier storage there is nothing to copy, and the written list stays empty.
    plat::IStorage* source = getStorageBeforeSave();
    const bool keepsData = getSaveDataWithReport() && !getMainReport().m_omitsData;
    for (const PassThroughStream& stream : m_passThroughStreams) {
        // A name with ".data" anywhere in it, such as "Grid.data1", marks a stream that goes when
        // the report is stored without its data.
        if (!source || (!keepsData && stream.name.find(u".data") != KTString::notFound))
            continue;
        std::unique_ptr<KTOleStreamFile> content =
            openStream(stream.number, plat::access::exclusive, stream.name, source);
        // A stream that can't be opened is left out of the new list and doesn't fail the save.
        if (!content)
            continue;
        // When the document is saved into the storage it came from, the stream is already in
        // place. Creating it anew would replace the very stream being read.
        if (source != getStorage().get())
            TRY(copyToStream(*this, *content, stream.number, stream.name));
        // The caller's list gets the entry, while the document's own stays whole, also when
        // streams are left out.
        written.push_back(stream);
    }
    return success;
}

// --- Data items

static constexpr std::size_t tagSize = 8; // with the terminating NUL
static constexpr char16_t itemStreamName[] = u"ExportFormatOptionsStream";

const std::string* RDReportDocument::getDataItem(std::string_view tag, std::uint32_t number) const
{
    // Subreports share the main report's items. The pointer returned is good until setDataItem
    // next changes the list.
    for (const DataItem& item : getMainReport().m_dataItems) {
        if (item.tag == tag && item.number == number)
            return &item.text;
    }
    return nullptr;
}

KTCode RDReportDocument::setDataItem(std::string_view tag, std::uint32_t number, std::string_view text)
{
    std::vector<DataItem>& items = getMainReport().m_dataItems;
    auto found =
        std::ranges::find_if(items, [&](const DataItem& item) { return item.tag == tag && item.number == number; });
    // A tag has at most 7 characters, as the eighth byte is the NUL. An empty text removes an
    // item, so it is an error if there is none to remove.
    if (tag.size() >= tagSize || (found == items.end() && text.empty()))
        return KTRStoreError(codes::notSupported);
    if (found == items.end())
        items.push_back({std::string(tag), number, std::string(text)});
    else if (text.empty())
        items.erase(found);
    else
        found->text = text;
    SetModifiedFlag();
    return success;
}

KTCode RDReportDocument::DataItem::store(KTRecordArchive& archive) const
{
    // Starts as zeros, so "ABC" is stored with five of them behind it. The copy relies on the
    // length check in setDataItem, since a longer tag would overrun the array.
    std::array<char, tagSize> padded {};
    std::ranges::copy(tag, padded.begin());
    TRY(archive.startRecord(RecordType::dataItem, 0x0700, 4));
    TRY(archive.store(std::uint16_t {tagSize}));
    TRY(archive.storeBlock(padded.data(), tagSize));
    TRY(archive.store(number));
    TRY(archive.store(static_cast<std::uint32_t>(text.size())));
    TRY(archive.storeBlock(text.data(), text.size()));
    return archive.endRecord();
}

KTCode RDReportDocument::DataItem::load(KTRecordArchive& archive)
{
    std::uint16_t version = 0x0700;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(RecordType::dataItem, version, RecordType::endOfDataItemList, length));
    std::uint16_t storedTagSize = 0;
    TRY(archive.load(storedTagSize));
    if (storedTagSize != tagSize)
        return KTRStoreError(codes::memoryFull);
    std::array<char, tagSize> padded {};
    TRY(archive.loadBlock(padded.data(), tagSize));
    // The last byte must be NUL because the assignment below reads up to the first one and would
    // otherwise run past the array.
    if (padded.back() != 0)
        return KTRStoreError(codes::invalidTaggedRecord);
    tag = padded.data();
    TRY(archive.load(number));
    // Reuses the variable that held the length from the record header; from here on it is the
    // number of bytes in the text.
    TRY(archive.loadCount(length, 1));
    text.resize(length);
    TRY(archive.loadBlock(text.data(), length));
    return archive.skipRestOfRecord();
}

struct RDReportDocument::DataItemList {
    std::vector<DataItem> items;

    static KTRecordLayout layout()
    {
        // The count belongs to the list's own record, and the items follow it as records of their
        // own up to the end record.
        static constexpr KTRecordField fields[] = {countOf<&DataItemList::items>("count")};
        static constexpr KTRecordField parts[] = {elementsOf<&DataItemList::items>("items")};
        return {.type = RecordType::dataItemList,
            .level = 1,
            .fields = fields,
            .parts = parts,
            .end = RecordType::endOfDataItemList};
    }

    KTCode storeTo(KTFileBase& stream, KTDoc& document) const
    {
        KTRecordArchive archive(stream, 0x0700, 0, &document);
        TRY(archive.storeStreamHeader());
        TRY(storeRecord(archive, *this));
        return archive.compress();
    }

    KTCode loadFrom(KTFileBase& stream, KTDoc& document)
    {
        KTRecordArchive archive(stream, 0x0700, 0, &document);
        // Streams without compression have no header to read, as in loadContents.
        if (archive.isCompressed())
            TRY(archive.loadStreamHeader());
        return loadRecord(archive, *this);
    }
};

KTCode RDReportDocument::storeDataItems()
{
    using namespace plat::access;
    // No items, no stream: loadDataItems takes a missing one as an empty list.
    if (m_dataItems.empty())
        return success;
    std::unique_ptr<KTOleStreamFile> stream = openStream(0, create | exclusive | readWrite, itemStreamName);
    if (!stream)
        return KTRStoreError(codes::dataItemsNotStored);
    const KTCode code = DataItemList {m_dataItems}.storeTo(*stream, *this);
    return code.failed() ? KTRStoreError(codes::dataItemsNotStored, code) : success;
}

KTCode RDReportDocument::loadDataItems()
{
    std::unique_ptr<KTOleStreamFile> stream =
        isSubreport() ? nullptr : openStream(0, plat::access::exclusive, itemStreamName);
    if (!stream)
        return success;
    // Loads into a list of its own, so a failure halfway leaves the document's items as they were.
    DataItemList list;
    const KTCode code = list.loadFrom(*stream, *this);
    // Closed first, since it was opened for exclusive use and is removed next, even if reading
    // failed. The items are then in memory, and the next save writes the stream anew.
    stream.reset();
    (void)removeStream(0, itemStreamName);
    if (code.failed())
        return KTRStoreError(codes::dataItemsNotLoaded, code);
    // setDataItem treats an empty text as no item, so such entries from a file are dropped.
    std::erase_if(list.items, [](const DataItem& item) { return item.text.empty(); });
    m_dataItems = std::move(list.items);
    return success;
}
