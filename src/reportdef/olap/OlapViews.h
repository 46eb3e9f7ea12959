#pragma once

#include "cube/OlapView.h"
#include "reportdef/olap/Forward.h"

// --- Links

OlapView& resolveView(OlapView&); // the last of its sources, or else itself
// These name the resolved view and link that. Without a source or session they fail with olapCubeUnavailable.
KTCode linkViewToSource(std::shared_ptr<OlapView> source, OlapView&);
KTCode bindViewToSession(std::shared_ptr<OlapSession>, OlapView&); // also fails for another provider's view
// Opens the cube and binds the view to it. Returns false if it was bound to that session already.
KTResult<bool> bindViewToCube(RDOlapCubeInfo&, OlapView&);

// The XML texts of a view and its sources, the last source first. Restoring fails with olapLoadFailed.
std::vector<KTString> saveViewChain(const OlapView&);
KTResult<std::shared_ptr<OlapView>> restoreViewChain(std::span<const KTString>); // no text: notSupported

// Undoes all changes of the view when it is destroyed.
class OlapThrowAwayUnit {
public:
    explicit OlapThrowAwayUnit(OlapView& view)
        : m_view(view)
        , m_before(view)
    {
    }
    OlapThrowAwayUnit(const OlapThrowAwayUnit&) = delete;
    OlapThrowAwayUnit& operator=(const OlapThrowAwayUnit&) = delete;
    ~OlapThrowAwayUnit() { m_view = std::move(m_before); }

private:
    OlapView& m_view;
    OlapView m_before;
};

// --- Properties

void ensureViewProperty(OlapView&, std::u16string_view name);
void ensureHeadingProperties(OlapView&); // those of sorts, filters and subtotals

// --- For designers

// The target gets subtotals on the axes on which the source has some, and on no other.
void copySubtotalSettings(const OlapView& source, OlapView& target);

KTResult<std::shared_ptr<OlapView>> cloneViewChain(const OlapView&, RDOlapCubeInfo&); // the copy is bound to the cube

std::size_t countActiveSorts(const OlapAxis&);
void toggleSortSwitch(OlapSortEntry&);
void toggleSortKind(OlapSortEntry&);

// Appends the totals that fit the filters and sorts of the other axis, which act on this one.
void addSubtotalsToAxis(OlapView&, OlapAxisNumber, OlapSubtotal::Placement);
