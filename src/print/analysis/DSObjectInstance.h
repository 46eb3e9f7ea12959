#pragma once

#include "charts/valuegrid/DSValueGrids.h"
#include "print/analysis/DSObjectInstanceKey.h"

// The state of a chart or map at one place of the report. Its manager shares it with the pages that show it, which may
// outlive the data source and the object of its key.
class DSObjectInstance : public KTObject {
public:
    explicit DSObjectInstance(DSObjectInstanceKey = {}); // without a key it is to be loaded
    ~DSObjectInstance() override;
    static KTResult<std::shared_ptr<DSObjectInstance>> create(DSObjectInstanceKey); // of the kind of the object
    static KTResult<std::shared_ptr<DSObjectInstance>> loadInstance(KTRecordArchive&);

    const DSObjectInstanceKey& getKey() const { return m_key; }
    RDAnalysisObjectDefinition* getDefinition() const { return m_definition.get(); }
    bool storable = false; // it has state of its own, which is saved with the data

    // The instance forgets the grid when that is destroyed.
    DSGridValueBase* getBoundGrid() const { return m_grid.get(); }
    virtual void setValueGrid(DSGridValueBase* grid) { m_grid.set(grid); }

    virtual bool hasStyle() const = 0; // one of its own
    virtual void copyStyleFrom(const RDAnalysisObjectDefinition&) = 0; // into its own, if it has one
    virtual std::size_t getCacheSize() const { return 0; } // the bytes of its pictures
    virtual void discardCache() { }

    KTCode store(KTRecordArchive&) override = 0;
    virtual KTCode load(KTRecordArchive&) = 0;

    void dependeeChanged(KTObject& sender, const KTChange&) override;

protected:
    // A subclass stores the key after its own records. Loading the key also finds the definition and makes the
    // instance storable.
    KTCode storeKey(KTRecordArchive& archive) const { return m_key.store(archive); }
    KTCode loadKey(KTRecordArchive&);
    // The report as a whole has one instance, which therefore uses the definition's style.
    bool keepsOwnStyle() const;

private:
    DSObjectInstanceKey m_key;
    std::shared_ptr<RDAnalysisObjectDefinition> m_definition;
    RDFollowed<DSGridValueBase> m_grid {*this};
};
