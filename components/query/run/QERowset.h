#pragma once

#include "platform/threads/Event.h"
#include "query/QEField.h"

// The buffer that receives a column's value for each row, in the report engine's form: integers in their own width,
// numbers and currency as doubles in hundredths, Booleans as 16 bits, dates and times as 32-bit numbers,
// zero-terminated texts.
struct QEBinding {
    void* place = nullptr;
    std::uint32_t size = 0; // bytes; a longer text is cut
    QEType type = QEType::unknown; // up to 15
    KTString name; // the field's name in formulas; used without a field object
    QERef<QEField> field = {};
};

// A column of the result. The rowset owns it, and a reference to the column keeps the rowset alive.
class QERowsetColumn : public QEObject {
public:
    virtual QEField* getField() const = 0; // null for columns of a command that the query doesn't name
    virtual const KTString& getName() const = 0;
    // Whether values are written straight to the binding. For texts this holds only if every value fits.
    virtual bool isDirect() const = 0;
    virtual const void* getBoundPlace() const = 0; // null without a binding

    // The current row.
    virtual bool isNull() const = 0;
    // Returns false, and leaves the buffer unchanged, for null and for a value that can't be converted.
    virtual bool copyTo(const QEBinding&) const = 0;
    virtual std::optional<QEMoment> getMoment() const = 0; // of a date or time, with its fraction of a second
    virtual KTString getText() const = 0; // of any type, the same in every locale
    virtual bool isTextWithin(std::size_t units) const = 0; // false also where only getText() can tell
    virtual std::span<const std::byte> getBytes() const = 0; // of a blob; valid until the next row
};

// A forward-only cursor over the rows of a query. Once it is complete, it is positioned on the first row.
class QERowset : public QEObject {
public:
    // An asynchronous run continues until this returns true or fails. A waiting run is complete from the start.
    virtual QEResult<bool> isComplete() = 0;
    virtual plat::Event& getCompletion() = 0; // is set when isComplete() no longer returns false
    virtual void cancel() = 0; // may be called from any thread; the running call then returns qe::cancelled

    // What the databases have done. After a lost connection it may differ from what was planned.
    virtual bool isSorted() const = 0;
    virtual bool isSelected() const = 0;

    virtual bool isAtEnd() const = 0;
    virtual QECode moveNext() = 0;
    virtual std::int64_t getRowCount() const = 0; // -1 until it is known

    virtual std::span<QERowsetColumn* const> getColumns() const = 0;
    // Searches by field object or an equal field, then by long name, then by name. Returns null if there is none.
    virtual QERowsetColumn* findColumn(const QEField&) const = 0;
    virtual QERowsetColumn* findColumn(std::u16string_view name) const = 0;
};
