#include "query/base/QEType.h"

static constexpr plat::VariantType blobVariantType = 65; // describes columns; no Variant holds it

QEType QETypeOf(plat::VariantType type)
{
    switch (type & ~plat::vt::byRef) {
    case plat::vt::i1:
        return QEType::int8;
    case plat::vt::ui1:
        return QEType::uint8;
    case plat::vt::i2:
        return QEType::int16;
    case plat::vt::ui2:
        return QEType::uint16;
    case plat::vt::i4:
        return QEType::int32;
    case plat::vt::ui4:
        return QEType::uint32;
    case plat::vt::r4:
        return QEType::single;
    case plat::vt::r8:
        return QEType::number;
    case plat::vt::currency:
        return QEType::currency;
    case plat::vt::boolean:
        return QEType::boolean;
    case plat::vt::bstr:
        return QEType::string;
    case blobVariantType:
        return QEType::blob;
    case plat::vt::date:
        return QEType::dateTime;
    case plat::vt::decimal:
        return QEType::decimal;
    case plat::vt::i8:
        return QEType::int64;
    case plat::vt::ui8:
        return QEType::uint64;
    case plat::vt::pointer:
        return QEType::pointer;
    case plat::vt::dispatch:
    case plat::vt::unknown:
        return QEType::object;
    default:
        return QEType::unknown;
    }
}
