#pragma once

#include "query/QEQuery.h"
#include "query/run/QERun.h"
#include "query/run/QEValueCopy.h"

#include <thread>

class QERunRowset;

class QERunColumn final : public QERowsetColumn {
public:
    QERunColumn(QERunRowset&, QERef<QEField>);

    std::uint32_t addRef() override;
    std::uint32_t release() override;

    QEField* getField() const override { return m_field.get(); }
    const KTString& getName() const override { return m_field->getName(); }
    bool isNamed(std::u16string_view name) const; // compares with the field's name in formulas
    bool isMeantBy(const QEBinding&) const;

    void bind(const QEBinding& binding) { m_binding = binding; }
    QEType getWantedType() const { return m_binding ? m_binding->type : m_field->getType(); }
    void setSource(const QEBlockColumn&); // at each new block
    void show(std::size_t row); // writes the row's value to the binding

    bool isDirect() const override { return m_copy != nullptr; }
    const void* getBoundPlace() const override { return m_binding ? m_binding->place : nullptr; }
    bool isNull() const override;
    bool copyTo(const QEBinding&) const override;
    std::optional<QEMoment> getMoment() const override;
    KTString getText() const override;
    bool isTextWithin(std::size_t units) const override;
    std::span<const std::byte> getBytes() const override;

private:
    bool fitsPlace() const;

    QERunRowset& m_rowset;
    QERef<QEField> m_field;
    std::optional<QEBinding> m_binding;
    const QEBlockColumn* m_source = nullptr;
    QEStorage m_storage = QEStorage::integer; // of the source
    QEValueCopy m_copy = nullptr; // set if values are written straight to the binding
    bool m_hasValue = false; // the current row has such a value
};

// The rows of a run.
class QERunRowset final : public QERowset {
public:
    QERunRowset(QERunPlan, const QEQuery&, std::span<const QEBinding>);
    ~QERunRowset() override;

    QECode start(); // runs until the first row is current
    void startInBackground();

    QEResult<bool> isComplete() override;
    plat::Event& getCompletion() override { return m_completion; }
    void cancel() override { m_run.cancel(); }

    bool isSorted() const override { return m_run.getPlan().isSorted; }
    bool isSelected() const override { return m_run.getPlan().isSelected; }

    bool isAtEnd() const override { return m_isAtEnd; }
    QECode moveNext() override;
    std::int64_t getRowCount() const override { return m_isAtEnd ? m_rowNumber : -1; }
    std::size_t getRow() const { return m_row; } // within the block

    std::span<QERowsetColumn* const> getColumns() const override { return m_columnList; }
    QERowsetColumn* findColumn(const QEField&) const override;
    QERowsetColumn* findColumn(std::u16string_view name) const override;

private:
    void enterBlock();
    void showRow();

    QERun m_run;
    std::int64_t m_maximumRows;
    std::vector<std::unique_ptr<QERunColumn>> m_columns;
    std::vector<QERowsetColumn*> m_columnList;
    std::vector<QERunColumn*> m_directColumns;

    std::size_t m_row = 0;
    std::int64_t m_rowNumber = 0; // rows that were passed
    bool m_isAtEnd = false;

    bool m_isBehind = false; // the background thread's first row isn't in the bindings yet
    std::thread m_thread;
    plat::Event m_completion; // the start is over; the members below hold the background thread's result
    QECode m_answer;
    plat::Ref<plat::IErrorInfo> m_errorInfo;
};
