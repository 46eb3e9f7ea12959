#pragma once

#include "reportdef/format/RDFormatOptionsBase.h"

// A conditional format with a second list of formulas, generated from the highlighting of its field object. These are
// applied last, and are neither stored nor copied.
template <typename Format>
class RDHighlightedFormat : public Format {
public:
    KTCode attachConditionFormulas(RDFieldDefinition* formattedField) override
    {
        return doWithAll(bothLists(), [&](RDConditionFormulas* list) { return list->attach(formattedField); });
    }
    KTCode attachConditionFormulasToObject(KTObject* owner, RDFieldDefinition* formattedField) override
    {
        return doWithAll(
            bothLists(), [&](RDConditionFormulas* list) { return list->attachToObject(owner, formattedField); });
    }
    void visitConditionFormulas(RDFieldVisit& visit) const override
    {
        Format::visitConditionFormulas(visit);
        m_highlighting.visitFields(visit);
    }

    void clearHighlightingFormulas() { m_highlighting.clear(); }

protected:
    template <typename... Arguments>
    explicit RDHighlightedFormat(std::span<const RDFormatProperty> properties, Arguments&&... arguments)
        : Format(std::forward<Arguments>(arguments)...)
        , m_highlighting(properties)
    {
    }

    RDConditionFormulas m_highlighting;

private:
    std::array<RDConditionFormulas*, 2> bothLists() { return {&this->m_formulas, &m_highlighting}; }
};
