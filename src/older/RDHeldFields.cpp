#include "older/RDHeldFields.h"

// Releasing a field may remove others, so each leaves the map first.
void RDHeldFields::releaseAll()
{
    while (!m_holds.empty())
        m_holds.extract(m_holds.begin());
}

void RDHeldFields::dependeeChanged(KTObject& sender, const KTChange& change)
{
    if (change.code == KTChange::goingAway)
        m_holds.extract(&sender);
}
