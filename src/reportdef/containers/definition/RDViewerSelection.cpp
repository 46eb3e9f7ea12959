/*
 * Exchanges the text of the record selection formula for that of a viewer and puts the designed
 * one back later. Both directions go through setText, which also checks the formula and discards
 * the page information of the document and its children.
 */
#include "reportdef/containers/definition/RDViewerSelection.h"

#include "reportdef/containers/definition/RDReportDefinition.h"

void RDViewerSelection::apply(const KTString& text)
{
    if (text.isEmpty())
        return restoreDesign();
    const RDFormulaFieldDefinition& formula = m_document.getDefinition().getRecordSelectionFormula();
    if (text == formula.getText())
        return;
    // Only the first replacement saves the design. A second viewer text finds m_design set, so it
    // can't be mistaken for the designed one.
    if (!m_design)
        m_design = {formula.getText(), formula.getSyntax()};
    setText(text, FLSyntax::vortane);
}

void RDViewerSelection::restoreDesign()
{
    if (!m_design)
        return;
    setText(m_design->text, m_design->syntax); // Without memory, the next call tries again.
    m_design.reset();
}

// A text that doesn't compile is reported by the next run.
void RDViewerSelection::setText(const KTString& text, FLSyntax syntax)
{
    RDReportDefinition& definition = m_document.getDefinition();
    definition.changeFormulaText(definition.getRecordSelectionFormula(), text, syntax);
    (void)definition.getRecordSelectionFormula().check();
    m_document.discardPFInfos(KTDoc::Children::included);
}
