#pragma once

#include "query/QEParameter.h"
#include "query/base/QEProperty.h"

#include <span>

// What verifying a table found. The bits are those that the report engine reads.
struct QETableChanges {
    static constexpr std::uint32_t tableGone = 2;
    static constexpr std::uint32_t fieldsRemoved = 1;
    static constexpr std::uint32_t fieldsAdded = 2;
    static constexpr std::uint32_t typeChanged = 4;
    static constexpr std::uint32_t lengthChanged = 8;
    static constexpr std::uint32_t otherChanged = 16; // the order, a description

    std::uint32_t table = 0;
    std::uint32_t fields = 0;
    std::uint32_t indexes = 0; // 1 when they changed
    std::uint32_t parameters = 0; // the same bits as for fields

    bool isEmpty() const { return !(table | fields | indexes | parameters); }
};

struct QEIndex {
    KTString name;
    std::vector<QETableField*> fields; // of the table that has the index
    bool isUnique = false;
    bool operator==(const QEIndex&) const = default;
};

// A table of a report: a table, view, stored procedure or command of a database under the name that the report gives
// it. Its columns are known from the last time that it was verified, so that a report opens without its database.
class QETable final : public QEObject {
public:
    QETable(QERef<QEConnectionInfo>, KTString name, QETableInfo place);
    ~QETable() override;

    QEConnectionInfo& getConnection() const { return *m_connection; }
    void setConnection(QERef<QEConnectionInfo>); // the table of the same place in another database
    QETableKind getKind() const { return m_place.kind; }

    const KTString& getName() const { return m_name; }
    QECode setName(std::u16string_view); // E_INVALIDARG when it is no valid alias
    const KTString& getDescription() const { return m_place.description; }
    void setDescription(KTString description) { m_place.description = std::move(description); }

    // Where it lies in its database.
    const QETableInfo& getPlace() const { return m_place; }
    const KTString& getLocation() const { return m_place.name; } // its name there
    // A text from elsewhere, which may hold qualifiers: "dbo.Orders". The catalogue tells the place when it is needed.
    void setLocation(KTString);
    QECode locate(); // changes nothing when the place is known already
    bool isLocated() const { return m_isLocated; }
    const KTString& getExtraText() const { return m_extraText; } // the report engine's own
    void setExtraText(KTString text) { m_extraText = std::move(text); }

    // The SQL of a command, in which {?Name} stands for a parameter's value.
    const KTString& getCommandText() const { return m_commandText; }
    void setCommandText(KTString text) { m_commandText = std::move(text); }

    std::span<QETableField* const> getFields() const { return m_fieldList; }
    QETableField* findField(std::u16string_view name) const; // without regard to case; null when there is none
    QETableField& addField(KTString name, QEType, std::uint32_t length = 0);
    void removeField(QETableField&); // from the list; who refers to it goes on doing so
    std::vector<QETableField*> getFormerFields() const; // those that were removed, by hand or with their columns
    std::span<const QEIndex> getIndexes() const { return m_indexes; }
    std::span<QEParameter* const> getParameters() const { return m_parameterList; }
    QEParameter* findParameter(std::u16string_view name) const;
    QEParameter& addParameter(KTString name, QEType, QEDirection = QEDirection::input);

    // What the report engine wants kept with the table. It is stored with the session.
    QEPropertyBag& getProperties() const { return *m_properties; }

    // Asks the database what the table is like now and takes that over. The field object of a column that still exists
    // stays, with its new type and length. A table that has gone keeps its columns and says so in the changes.
    // Commands and procedures may need values for their parameters; where none is given, their own are taken.
    QEResult<QETableChanges> verify(const QEParameterValues* = nullptr);
    const QETableChanges& getLastChanges() const { return m_lastChanges; }
    // Takes the columns over from a list, as verify does. The answer is made of the bits for fields.
    std::uint32_t updateFields(std::span<const QEColumnInfo>);
    bool updateIndexes(std::span<const QEIndexInfo>); // true when they changed

    QERef<QETable> copy() const; // with fields, indexes, parameters and properties of its own

private:
    QEResult<std::optional<std::vector<QEColumnInfo>>> readColumns(QESession&, const QEParameterValues*);
    QEResult<std::vector<QEColumnInfo>> describeResult(QEDatabase&, const QEParameterValues*);
    std::uint32_t updateParameters(std::span<const QEParameterInfo>);

    QERef<QEConnectionInfo> m_connection;
    KTString m_name;
    QETableInfo m_place;
    bool m_isLocated; // the place is as the catalogue has it
    KTString m_extraText;
    KTString m_commandText;
    // All that were ever handed out stay; the lists hold those of today.
    std::vector<std::unique_ptr<QETableField>> m_fields;
    std::vector<QETableField*> m_fieldList;
    std::vector<std::unique_ptr<QEParameter>> m_parameters;
    std::vector<QEParameter*> m_parameterList;
    std::vector<QEIndex> m_indexes;
    QERef<QEPropertyBag> m_properties;
    QETableChanges m_lastChanges;
};
