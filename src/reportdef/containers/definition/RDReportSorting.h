#pragma once

#include "interfaces/Enumerations.h"
#include "ktlib/objects/KTObject.h"
#include "reportdef/containers/Forward.h"
#include "reportdef/containers/RDOwnedList.h"

// The fields by which a report's records and groups are sorted, and those whose values index its saved records. An
// entry leaves its list when its field is removed.
class RDReportSorting final : public KTObject {
public:
    explicit RDReportSorting(RDReportDefinition&);
    ~RDReportSorting() override;

    std::span<RDSortField* const> getRecordFields() const { return m_recordFields.get(); }
    std::span<RDSortField* const> getGroupFields() const { return m_groupFields.get(); }
    std::span<RDBurstingField* const> getBurstingFields() const { return m_burstingFields.get(); }
    // A setter replaces the entry, or appends at the list's length; other indexes return false.
    bool setRecordField(std::size_t index, std::unique_ptr<RDSortField>);
    bool setGroupField(std::size_t index, std::unique_ptr<RDSortField>);
    RDSortField& addRecordField(RDFieldDefinition&, VXSortDirection);
    RDSortField& addGroupField(RDFieldDefinition&, VXSortDirection);
    bool deleteRecordField(std::size_t index);
    enum class ResetGroup : bool { no, yes }; // ends the top-N sorting of a group that loses its last sort field
    bool deleteGroupField(std::size_t index, ResetGroup);
    void clear();

    // --- Loading, in the order of the file
    KTCode loadRecordFields(KTRecordArchive&, std::uint16_t count);
    KTCode loadGroupFields(KTRecordArchive&, std::uint16_t count);
    KTCode loadBurstingFields(KTRecordArchive&, std::uint16_t count);

    void dependeeChanged(KTObject& sender, const KTChange&) override;

    // --- For designers
    bool setBurstingField(std::size_t index, std::unique_ptr<RDBurstingField>);
    bool swapRecordFields(std::size_t, std::size_t);
    bool isWithoutGroupSorting() const;

private:
    template <typename T>
    bool setEntry(RDOwnedList<T>&, std::size_t index, std::unique_ptr<T>);
    template <typename T>
    KTCode load(KTRecordArchive&, RDOwnedList<T>&, std::uint16_t count);

    RDReportDefinition& m_report;
    RDOwnedList<RDSortField> m_recordFields;
    RDOwnedList<RDSortField> m_groupFields;
    RDOwnedList<RDBurstingField> m_burstingFields;
};
