#include "query/QESession.h"

bool QESession::isAlive(Doubt doubt)
{
    const std::unique_lock lock(m_mutex, std::try_to_lock);
    if (lock && !m_hasGone) {
        plat::Ref<plat::IErrorInfo> failure = plat::getErrorInfo();
        m_hasGone = doubt == Doubt::yes ? m_database->hasLostConnection() : !m_database->isAlive();
        plat::setErrorInfo(std::move(failure));
    }
    return !m_hasGone;
}

// Rates how well an entry matches; 0 means not at all.
static int rate(const QETableInfo& entry, const QETableInfo& meant)
{
    if ((entry.kind == QETableKind::procedure) != (meant.kind == QETableKind::procedure))
        return 0;
    KTString full = entry.getQualifiedName();
    KTString wanted = meant.getQualifiedName();
    if (full == wanted)
        return 4;
    if (full.equalsNoCase(wanted))
        return 3;
    auto fits = [&](KTCase letterCase) {
        const std::int32_t start = full.getCharCount() - wanted.getCharCount();
        return start > 0 && full[start - 1] == u'.' && full.mid(start).startsWith(wanted, letterCase);
    };
    return fits(KTCase::exact) ? 2 : fits(KTCase::ignore) ? 1 : 0;
}

static const QETableInfo* findIn(const std::vector<QETableInfo>& tables, const QETableInfo& meant)
{
    const QETableInfo* best = nullptr;
    int bestRate = 0;
    for (const QETableInfo& entry : tables) {
        if (const int each = rate(entry, meant); each > bestRate) {
            best = &entry;
            bestRate = each;
        }
    }
    return best;
}

// The whole catalogue is read only if the name isn't there as it is written.
QEResult<std::optional<QETableInfo>> QESession::findTable(const QETableInfo& meant)
{
    const std::scoped_lock lock(m_mutex);
    const std::u16string_view name = meant.name;
    std::vector<QETableInfo> tables = TRY(m_database->findTables(name.substr(name.rfind(u'.') + 1)));
    if (!findIn(tables, meant))
        tables = TRY(m_database->getTables());
    const QETableInfo* found = findIn(tables, meant);
    return found ? std::optional(*found) : std::nullopt;
}

QEResult<bool> QESession::isThere(const QETableInfo& table)
{
    const std::scoped_lock lock(m_mutex);
    auto isIt = [&](const QETableInfo& entry) {
        return entry.name == table.name && entry.qualifiers == table.qualifiers;
    };
    return std::ranges::any_of(TRY(m_database->findTables(table.name)), isIt)
        || std::ranges::any_of(TRY(m_database->getTables()), isIt);
}

// --- Reading that goes on between queries

static constexpr std::chrono::milliseconds longestReading {50};

void QESession::keepReading()
{
    const auto now = std::chrono::steady_clock::now();
    if (m_isReading && m_isWatched && now - m_readingSince < longestReading)
        return;
    endReading();
    if (!m_database->beginReading())
        return;
    m_isReading = true;
    m_readingSince = now;
    if (!startWatch())
        endReading();
}

void QESession::holdReading()
{
    if (!m_isReading)
        m_isReading = m_database->beginReading();
}

void QESession::endReading()
{
    m_isReading = m_isReading && !m_database->endReading();
    if (m_isReading)
        startWatch(); // which tries it again
}

bool QESession::startWatch()
{
    if (m_isWatched)
        return true;
    try {
        m_watch = std::jthread([this](const std::stop_token& stop) { watchReading(stop); });
        m_isWatched = true;
    } catch (const std::exception&) { // There is no memory or thread left.
    }
    return m_isWatched;
}

// Runs on a thread of its own, which ends with it, so that an idle session has none.
void QESession::watchReading(const std::stop_token& stop)
{
    std::unique_lock lock(m_mutex);
    do {
        m_watchWait.wait_for(lock, stop, longestReading, [] { return false; });
        endReading(); // whatever is being read now has begun within that time
    } while (m_isReading && !stop.stop_requested());
    m_isWatched = false;
}
