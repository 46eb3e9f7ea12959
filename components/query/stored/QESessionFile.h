#pragma once

#include "platform/files/Path.h"
#include "query/QETableLink.h"
#include "query/base/QECode.h"

class KTFileBase;

// Stores connection infos, tables and links in a report, so that it can be opened without its database. Each object
// gets an id, by which other records of the report refer to it. Secrets are never stored.
class QESessionWriter final : public QEObject {
public:
    QECode write(KTFileBase&, std::span<const QERef<QETable>>, std::span<const QERef<QETableLink>>);
    // Returns the id of a table, field, parameter, link or connection info that was written. A field of a copied table
    // has the id of the field with the same long name.
    QEResult<std::uint32_t> getId(const QEObject&) const;

private:
    std::unordered_map<const QEObject*, std::uint32_t> m_ids;
    std::unordered_map<KTString, std::uint32_t> m_fieldIds; // by long name in lower case
};

class QESessionReader final : public QEObject {
public:
    explicit QESessionReader(QERoot& root)
        : m_root(&root)
    {
    }
    ~QESessionReader() override;

    // Relative paths of data files begin at the folder.
    QECode read(KTFileBase&, const KTString& reportFolder = plat::networkPath(u"."));
    QEResult<QERef<QEObject>> getObject(std::uint32_t id) const;

private:
    QERef<QERoot> m_root;
    std::vector<QERef<QEObject>> m_objects; // the first one has the number 1
};

// Describes a session as text for debugging, one line for each value.
KTString QEDescribeSession(std::span<const QERef<QETable>>, std::span<const QERef<QETableLink>>);
