/*
 * Starts a definition from old database records, adds sections to it within a limit, and completes
 * its objects and its database once everything has been read. The three functions are meant for
 * these successive stages of a conversion.
 */
#include "older/RDConversion.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/sections/RDSection.h"

KTCode initFromOldDatabase(
    RDReportDefinition& definition, TLVDescriptor& records, RDReportDefinition::PagePair pagePair)
{
    // The converter is supplied by a higher layer and may be unset; the definition is then left
    // untouched.
    auto convertDatabase = getUpperLayers().convertDatabase;
    if (!convertDatabase)
        return KTRStoreError(codes::notSupported);
    definition.options.setFromDefaults();
    definition.initConverted(TRY(convertDatabase(definition, records)), pagePair);
    return success;
}

KTResult<RDSection*> addConvertedSection(RDArea& area, std::size_t index)
{
    constexpr std::size_t mostSections = 4096;
    RDReportDefinition& definition = *area.getReport();
    // Counts the sections of the whole report, not those of the area.
    if (definition.getSections().size() >= mostSections)
        return KTRStoreError(codes::invalidTaggedRecord);
    return &definition.addSection(area, index);
}

KTCode finishConvertedDefinition(RDReportDefinition& definition)
{
    // A chart may move to another section meanwhile.
    for (RDReportObject* object : definition.getObjects())
        TRY(object->finishLoading());
    return definition.getDatabase()->bindParameterValueSets();
}
