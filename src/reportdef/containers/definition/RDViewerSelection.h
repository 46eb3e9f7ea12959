#pragma once

#include "ktlib/base/KTString.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

// A viewer may send a record selection with its requests. That text takes the place of the designed one until a request
// comes without it, or the report is run or saved by its host. The designed text is kept here meanwhile.
class RDViewerSelection {
public:
    static RDViewerSelection& of(RDReportDocument& document)
    {
        return document.attachments.get<RDViewerSelection>(document);
    }
    explicit RDViewerSelection(RDReportDocument& document)
        : m_document(document)
    {
    }

    void apply(const KTString&); // an empty text restores the design
    void restoreDesign();

    struct Design {
        KTString text;
        FLSyntax syntax;
    };
    const std::optional<Design>& getReplacedDesign() const { return m_design; }

private:
    void setText(const KTString&, FLSyntax);

    RDReportDocument& m_document;
    std::optional<Design> m_design;
};
