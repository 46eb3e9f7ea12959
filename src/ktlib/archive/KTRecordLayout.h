#pragma once

#include "ktlib/archive/KTRecordArchive.h"

#include <span>

// A record described as data: the archive walks the description to store, load and dump it.
//
//   const KTRecordLayout& RDSubreportSourceRef::layout()
//   {
//       static constexpr KTRecordField fields[] = {
//           stored<&RDSubreportSourceRef::m_path>("path"),
//           stored<&RDSubreportSourceRef::m_stampDate>("stampDate"),
//       };
//       static constexpr KTRecordLayout layout {.type = 322, .version = 0x0700, .level = 2, .fields = fields};
//       return layout;
//   }
//
// Members that an older record lacks keep their values; what a newer one adds is skipped.
struct KTRecordField {
    const char* name;
    KTCode (*store)(KTRecordArchive&, const void* object);
    KTCode (*load)(KTRecordArchive&, void* object);
    void (*dump)(KTString& out, const void* object);
};

struct KTRecordLayout {
    std::uint16_t type;
    std::uint16_t version;
    std::uint16_t level;
    std::span<const KTRecordField> fields;
};
