#pragma once

#include "reportdef/fieldmgr/RDFieldManager.h"

// The fields that one run of the report needs, in the manager's order. They belong to the manager.
class DSFieldManagerInterface final : public RDFieldManagerInterface {
public:
    explicit DSFieldManagerInterface(RDFieldManager&);
    ~DSFieldManagerInterface() override; // sends no change hints for the summaries that it releases

    RDFieldManager& getManager() const { return m_manager; }

    // Only fields that are in use are taken, each once.
    enum class With : std::uint8_t { nothing, whatItIsBuiltOn, summariesToo };
    void addUsedField(RDFieldDefinition*, With);
    void addGroupingFields(); // of groups, cross-tabs and charts on detail records
    void orderLikeManager();
    void clearUsedFields();
    bool isTaken(const RDFieldDefinition& field) const { return m_usedFields.contains(&field); }

    // Summaries that the data source creates for its own purposes.
    void addHeldSummaryField(RDSummaryFieldDefinition&);
    void releaseHeldSummaryFields();
    std::size_t getNSummaryFields(bool ownOnly) const;
    RDSummaryFieldDefinition* getSummaryField(std::size_t index, bool ownOnly) const; // the held ones come last

    void dependeeChanged(KTObject& sender, const KTChange&) override;

    // --- For designers
    void removeUsedField(RDFieldDefinition*, With);

private:
    static std::vector<RDFieldDefinition*> findWhatItIsBuiltOn(RDFieldDefinition&, With);
    void addGroupingField(RDFieldDefinition*);

    RDFieldManager& m_manager;
    std::unordered_set<const RDFieldDefinition*> m_usedFields;
    std::vector<RDFieldUse<RDSummaryFieldDefinition>> m_heldSummaryFields;
};
