#pragma once

#include "query/QEField.h"

#include <span>

// Where the values of a column go, row after row, in the report engine's own form: integers in their width, numbers and
// currency as doubles in hundredths, flags as 16 bits, dates and times as 32-bit numbers, texts ended by a zero.
struct QEBinding {
    void* place = nullptr;
    std::uint32_t size = 0; // bytes; a longer text is cut
    QEType type = QEType::unknown; // up to 15
    KTString name; // of the field in formulas: finds the column when the field object doesn't
};

// A column of the result. It belongs to the rowset and lives as long: a reference to it keeps the rowset.
class QERowsetColumn : public QEObject {
public:
    virtual QEField* getField() const = 0; // null for columns of a command that the query doesn't name
    virtual const KTString& getName() const = 0;
    // Values go straight to the place that was bound. Texts do so only when each of them fits there.
    virtual bool isDirect() const = 0;

    // The current row.
    virtual bool isNull() const = 0;
    virtual void copyTo(const QEBinding&) const = 0; // leaves the place as it is for null
    virtual KTString getText() const = 0; // of any type, the same in every locale
    virtual std::span<const std::byte> getBytes() const = 0; // of a blob; valid until the next row
};

// The rows of a query, one after the other. It stands on the first one when it is complete.
class QERowset : public QEObject {
public:
    // An asynchronous run goes on until this is true or fails. Others are complete from the start.
    virtual QEResult<bool> isComplete() = 0;
    virtual void cancel() = 0; // from any thread, at any moment: what runs then answers qe::cancelled

    virtual bool isAtEnd() const = 0;
    virtual QECode moveNext() = 0;
    virtual std::int64_t getRowCount() const = 0; // -1 until it is known

    virtual std::span<QERowsetColumn* const> getColumns() const = 0;
    // By the field object, or one that means the same; else by its long name, then by its name. Null without one.
    virtual QERowsetColumn* findColumn(const QEField&) const = 0;
    virtual QERowsetColumn* findColumn(std::u16string_view name) const = 0;
};
