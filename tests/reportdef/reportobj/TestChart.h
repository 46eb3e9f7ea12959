/*
 * Gives tests a small chart whose analysis definition is saved, loaded and dumped after the parts
 * of its base class.
 */
#pragma once

#include "reportdef/reportobj/analysis/RDAnalysisObject.h"

// A chart without a look of its own.
class TestChart final : public RDAnalysisObject {
public:
    using RDAnalysisObject::RDAnalysisObject;

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::chart; }
    KTRecordLayout getLayout() const override
    {
        static constexpr KTRecordField fields[] = {baseRecord<TestChart, RDAnalysisObject>("object")};
        static constexpr KTRecordField parts[] = {componentsField()};
        return {.type = RecordType {180},
            .version = 0x0700,
            .level = 4,
            .fields = fields,
            .parts = parts,
            .end = RecordType {181}};
    }

protected:
    KTCode storeComponents(KTRecordArchive& archive) const override
    {
        // The definition follows the base class's parts, and loadComponents() has to read in the
        // same order.
        TRY(RDAnalysisObject::storeComponents(archive));
        return getDefinition()->store(archive);
    }
    KTCode loadComponents(KTRecordArchive& archive) override
    {
        TRY(RDAnalysisObject::loadComponents(archive));
        // The new definition needs a report, so the chart must have its place in one before it is
        // loaded. Loading replaces a definition that was set before.
        setDefinition(std::make_shared<RDAnalysisObjectDefinition>(*getReport()));
        return getDefinition()->load(archive);
    }
    void dumpComponents(KTString& out) const override
    {
        RDAnalysisObject::dumpComponents(out);
        out += getDefinition()->dump();
    }
};
