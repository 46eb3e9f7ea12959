#include "query/run/QERunRowset.h"

#include "ktlib/base/KTScope.h"
#include "platform/threads/ServerWait.h"
#include "query/QEFieldSet.h"

// --- A column

QERunColumn::QERunColumn(QERunRowset& rowset, QERef<QEField> field)
    : m_rowset(rowset)
    , m_field(std::move(field))
{
}

std::uint32_t QERunColumn::addRef() { return m_rowset.addRef(); }
std::uint32_t QERunColumn::release() { return m_rowset.release(); }

// Formulas put "%" before the names of SQL expressions.
bool QERunColumn::isNamed(std::u16string_view name) const
{
    const KTString longName = m_field->getLongName();
    return longName.equalsNoCase(name) || (name.starts_with(u'%') && longName.equalsNoCase(name.substr(1)));
}

bool QERunColumn::isMeantBy(const QEBinding& binding) const
{
    return binding.field ? QEIsSameField(*binding.field, *m_field) : isNamed(binding.name);
}

// Texts are written straight to the binding only if every one fits.
bool QERunColumn::fitsPlace() const
{
    return m_binding->type != QEType::string || (m_field->getLength() > 0 && m_field->getLength() <= m_binding->size);
}

void QERunColumn::setSource(const QEBlockColumn& source)
{
    if (m_binding && (!m_source || source.storage != m_storage) && fitsPlace())
        m_copy = QEChooseCopy(source.storage, m_binding->type);
    m_source = &source;
    m_storage = source.storage;
}

void QERunColumn::show(std::size_t row)
{
    m_hasValue = !m_source->isNull(row) && m_copy(*m_source, row, *m_binding);
    if (!m_hasValue)
        std::memset(m_binding->place, 0, m_binding->size);
}

bool QERunColumn::isNull() const
{
    if (m_rowset.isAtEnd())
        return true;
    return m_copy ? !m_hasValue : m_source->isNull(m_rowset.getRow());
}

bool QERunColumn::copyTo(const QEBinding& binding) const
{
    if (isNull())
        return false;
    QEValueCopy copy = QEChooseCopy(m_source->storage, binding.type);
    return copy && copy(*m_source, m_rowset.getRow(), binding);
}

std::optional<QEMoment> QERunColumn::getMoment() const
{
    if (isNull() || m_source->storage != QEStorage::moment)
        return std::nullopt;
    return m_source->at<QEMoment>(m_rowset.getRow());
}

KTString QERunColumn::getText() const { return isNull() ? KTString() : QETextOf(*m_source, m_rowset.getRow()); }

bool QERunColumn::isTextWithin(std::size_t units) const
{
    const std::size_t row = m_rowset.getRow();
    return (m_source->storage == QEStorage::text && m_source->at<std::u16string_view>(row).size() <= units)
        || (m_source->storage == QEStorage::utf8 && m_source->at<std::string_view>(row).size() <= units);
}

std::span<const std::byte> QERunColumn::getBytes() const
{
    if (isNull() || m_source->storage != QEStorage::bytes)
        return {};
    return m_source->at<std::span<const std::byte>>(m_rowset.getRow());
}

// --- The rows

QERunRowset::QERunRowset(QERunPlan plan, const QEQuery& query, std::span<const QEBinding> bindings)
    : m_run(std::move(plan), query.getOptions().cancellation)
    , m_maximumRows(query.getOptions().maximumRows)
{
    m_columns.reserve(query.getResultFields().size());
    m_columnList.reserve(query.getResultFields().size());
    for (const auto& field : query.getResultFields()) {
        m_columns.push_back(std::make_unique<QERunColumn>(*this, field));
        m_columnList.push_back(m_columns.back().get());
    }

    // Most callers bind the fields in their order.
    std::size_t next = 0;
    for (const QEBinding& binding : bindings) {
        for (std::size_t tried = 0; tried < m_columns.size(); ++tried) {
            QERunColumn& column = *m_columns[next];
            next = (next + 1) % m_columns.size();
            if (column.isMeantBy(binding)) {
                column.bind(binding);
                break;
            }
        }
    }
    std::vector<QEType> types;
    types.reserve(m_columns.size());
    for (const auto& column : m_columns)
        types.push_back(column->getWantedType());
    m_run.setTypes(std::move(types));
}

QERunRowset::~QERunRowset()
{
    if (m_thread.joinable()) {
        KTDoIfPossible([this] { m_run.cancel(); }); // Some drivers open a connection for that.
        m_thread.join();
    }
}

QECode QERunRowset::start()
{
    m_completion.set();
    TRY(m_run.start());
    enterBlock();
    return {};
}

void QERunRowset::startInBackground()
{
    m_isBehind = true;
    auto run = [this, caller = plat::ServerWait::getOwner()] {
        plat::ServerWait::workFor(caller);
        try {
            m_answer = m_run.start();
        } catch (const std::exception&) { // std::bad_alloc, or a length that no string can have
            m_answer = QEFail(plat::E_OUTOFMEMORY);
        }
        if (m_answer.failed())
            m_errorInfo = plat::getErrorInfo(); // which each thread has for itself
        m_completion.set();
    };
    try {
        m_thread = std::thread(run);
    } catch (const std::system_error&) {
        run(); // The system has no thread left.
    }
}

QEResult<bool> QERunRowset::isComplete()
{
    if (!m_completion.isSet())
        return false;
    if (m_thread.joinable())
        m_thread.join();
    if (m_answer.failed()) {
        plat::setErrorInfo(m_errorInfo);
        return m_answer;
    }
    if (std::exchange(m_isBehind, false))
        enterBlock();
    return true;
}

void QERunRowset::enterBlock()
{
    const QEBlock& block = m_run.getBlock();
    m_row = 0;
    m_isAtEnd = block.rowCount == 0 || (m_maximumRows > 0 && m_rowNumber == m_maximumRows);
    if (m_isAtEnd)
        return;
    for (std::size_t i = 0; i < m_columns.size(); ++i) {
        m_columns[i]->setSource(block.columns[m_run.getPlace(i)]);
        if (m_rowNumber == 0 && m_columns[i]->isDirect())
            m_directColumns.push_back(m_columns[i].get());
    }
    showRow();
}

void QERunRowset::showRow()
{
    for (QERunColumn* column : m_directColumns)
        column->show(m_row);
}

QECode QERunRowset::moveNext()
{
    if (m_isAtEnd)
        return {};
    ++m_rowNumber;
    ++m_row;
    if (m_rowNumber == m_maximumRows) {
        m_isAtEnd = true;
    } else if (m_row < m_run.getBlock().rowCount) {
        showRow();
    } else {
        m_isAtEnd = true; // also after a failure: there is no row to look at
        TRY(m_run.fetch());
        enterBlock();
    }
    return {};
}

QERowsetColumn* QERunRowset::findColumn(const QEField& field) const
{
    for (const auto& column : m_columns) {
        if (QEIsSameField(*column->getField(), field))
            return column.get();
    }
    QERowsetColumn* column = findColumn(field.getLongName());
    return column ? column : findColumn(field.getName());
}

QERowsetColumn* QERunRowset::findColumn(std::u16string_view name) const
{
    auto isCalled = [name](const auto& column) { return column->getName().equalsNoCase(name); };
    auto place = std::ranges::find_if(m_columns, [name](const auto& column) { return column->isNamed(name); });
    if (place == m_columns.end())
        place = std::ranges::find_if(m_columns, isCalled);
    return place == m_columns.end() ? nullptr : place->get();
}
