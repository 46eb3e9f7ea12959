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

// Whether the entry's name, with as many of its qualifiers as the wanted one has, is the wanted one.
static bool isNamed(const QETableInfo& entry, const QETableInfo& meant, KTCase letterCase, const KTString& openDatabase)
{
    if ((entry.kind == QETableKind::procedure) != (meant.kind == QETableKind::procedure))
        return false;
    const KTString wanted = meant.getQualifiedName();
    std::vector<KTString> qualifiers = entry.qualifiers;
    if (qualifiers.empty() && !openDatabase.isEmpty())
        qualifiers.push_back(openDatabase);
    KTString name = entry.name;
    for (std::size_t left = qualifiers.size();; --left) {
        if (letterCase == KTCase::exact ? name == wanted : name.equalsNoCase(wanted))
            return true;
        if (left == 0)
            return false;
        name = qualifiers[left - 1] + u"." + name;
    }
}

// Of several tables with that name, the server's own order decides. Where it has none, nobody can know which is meant.
static QEResult<std::optional<QETableInfo>> choose(
    QEDatabase& database, const std::vector<QETableInfo>& tables, const QETableInfo& meant)
{
    KTString openDatabase; // of a server without schemas
    if (!database.getDialect().hasSchemas) {
        for (const KTString& name : TRY(database.getSearchPath()))
            openDatabase = name;
    }
    std::vector<const QETableInfo*> named;
    for (const QETableInfo& entry : tables) {
        // Other databases than the open one must be named.
        const bool isLeftOut = !openDatabase.isEmpty() && !entry.qualifiers.empty()
            && !entry.getQualifiedName().equalsNoCase(meant.getQualifiedName());
        if (!isLeftOut && isNamed(entry, meant, KTCase::ignore, openDatabase))
            named.push_back(&entry);
    }
    if (named.empty())
        return std::nullopt;
    const std::vector<KTString> path = TRY(database.getSearchPath());
    auto rank = [&](const QETableInfo* entry) {
        const KTString place = entry->qualifiers.empty() ? KTString() : entry->qualifiers.back();
        const auto position = std::ranges::find(path, place) - path.begin();
        const bool isOnPath = position < std::ssize(path);
        return std::tuple(!isOnPath, !isNamed(*entry, meant, KTCase::exact, openDatabase), isOnPath ? position : 0);
    };
    std::ranges::stable_sort(named, {}, rank);
    if (named.size() > 1 && rank(named[0]) == rank(named[1])) {
        return QEFail(qe::databaseError,
            KTString(u"Several tables have this name: ") + named[0]->getQualifiedName() + u", "
                + named[1]->getQualifiedName());
    }
    return *named.front();
}

// The whole catalogue is read only if the name isn't there as it is written.
QEResult<std::optional<QETableInfo>> QESession::findTable(const QETableInfo& meant)
{
    const std::scoped_lock lock(m_mutex);
    const std::u16string_view name = meant.name;
    auto found = TRY(choose(*m_database, TRY(m_database->findTables(name.substr(name.rfind(u'.') + 1))), meant));
    if (!found)
        found = TRY(choose(*m_database, TRY(m_database->getTables()), meant));
    // The connection's own text says where a name alone leads, and the host may change it.
    const bool setsPath = std::ranges::any_of(m_logon.options,
        [](const auto& option) { return option.second.findIgnoringCase(u"search_path") != KTString::notFound; });
    const bool isNameAlone =
        found && found->name == meant.name && meant.qualifiers.empty() && !found->qualifiers.empty();
    if (setsPath && isNameAlone && found->kind != QETableKind::procedure
        && std::ranges::count(TRY(m_database->getSearchPath()), found->qualifiers.back()) > 0)
        found->qualifiers.clear();
    return found;
}

QEResult<bool> QESession::isThere(const QETableInfo& table)
{
    const std::scoped_lock lock(m_mutex);
    auto isIt = [&](const QETableInfo& entry) {
        return entry.name == table.name && entry.qualifiers == table.qualifiers
            && (entry.kind == QETableKind::procedure) == (table.kind == QETableKind::procedure);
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
