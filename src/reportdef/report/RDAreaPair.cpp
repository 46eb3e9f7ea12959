#include "reportdef/report/RDAreaPair.h"

std::uint16_t RDAreaPair::getGroupLevel() const
{
    switch (getKind()) {
    case RDAreaPairKind::report:
        return 0;
    case RDAreaPairKind::group:
        return static_cast<std::uint16_t>(getGroupIndex() + 1);
    case RDAreaPairKind::page:
    case RDAreaPairKind::detail:
        break;
    }
    return noLevel;
}
