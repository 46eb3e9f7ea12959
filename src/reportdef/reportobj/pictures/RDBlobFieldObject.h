#pragma once

#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/reportobj/pictures/RDGraphicObject.h"

#include <unordered_set>

// Shows the picture in a column of the database. The report keeps the bytes when it is saved with data, in two numbered
// streams: one in the current format and one for older readers.
class RDBlobFieldObject final : public RDGraphicObject {
public:
    RDBlobFieldObject(); // for loading
    RDBlobFieldObject(RDSection&, RDFieldDefinition&);
    ~RDBlobFieldObject() override;

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::blobField; }
    bool supportsCanGrow() const override { return true; }
    KTString getKindName() const override;

    RDFieldDefinition* getFieldDefinition() const override { return m_field.get(); }
    void setField(RDFieldDefinition* field) { m_field.set(field); }
    std::optional<TwipSize> getPreferredSize() const override { return m_naturalSize; }
    void setNaturalSize(TwipSize size) { m_naturalSize = size; }
    using Bytes = std::shared_ptr<const std::vector<std::byte>>;
    const Bytes& getBlobData() const { return m_blobData; } // null: none
    void setBlobData(Bytes);
    KTCode loadOlderStream(KTDoc&, std::uint32_t number); // of a report of version 5

    KTString getDefaultToolTip() const override;
    bool isSingleUseField() const override;
    void visitConditionFormulas(RDFieldVisit&) const override;
    // Adds the numbers of the object's streams to the set.
    void addStreamNumbers(std::unordered_set<std::uint32_t>&) const;
    bool prepareForRemoval() override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    KTRecordLayout getLayout() const override { return layout(); }
    std::optional<KTRecordLayout> getPageLayout() const override;
    static KTRecordLayout layout();

protected:
    KTCode storeComponents(KTRecordArchive&) const override; // also writes the streams
    KTCode loadComponents(KTRecordArchive&) override;
    void dumpComponents(KTString& out) const override;

private:
    bool writesZlibBlob() const { return !m_packedBlob || m_hasZlibBlob; }
    void setHasZlibBlob(bool has) { m_hasZlibBlob = has; }
    std::uint32_t getBlobStreamId() const { return m_blobStreamId; }
    void setStreamIds(std::uint32_t);
    KTString getFieldName() const;
    KTCode storeBlobStreams() const;
    KTCode loadBlobStreams(KTDoc&);

    RDFieldUse<> m_field {*this};
    TwipSize m_naturalSize {1440, 1440};
    Bytes m_blobData;
    Bytes m_packedBlob; // a stream that couldn't be unpacked, which is saved again unchanged
    std::uint32_t m_blobStreamId = 0;
    std::uint32_t m_zlibStreamId = 0;
    bool m_hasZlibBlob = false; // from the file; when false, only the older stream exists
};
