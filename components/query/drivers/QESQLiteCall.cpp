#include "platform/system/SmallBlocks.h"
#include "query/drivers/QESQLite.h"

static constexpr std::int64_t mostMemory = 1 << 30; // for one statement

static constinit thread_local QESQLiteCall* innermostCall = nullptr;

QESQLiteCall::QESQLiteCall(QESQLiteStatement* statement)
    : m_statement(statement)
    , m_ownMemory(0)
    , m_memory(statement ? statement->m_takenMemory : m_ownMemory)
    , m_outer(std::exchange(innermostCall, this))
{
}

QESQLiteCall::~QESQLiteCall() { innermostCall = m_outer; }

bool QESQLiteCall::isCancelled() const
{
    return m_statement ? m_statement->isCancelled() : QEPatience::hasEnded(m_patience);
}

bool QESQLiteCall::isThisThreadCancelled() { return innermostCall && innermostCall->isCancelled(); }

void QESQLiteCall::noteMissingMemory()
{
    if (innermostCall)
        innermostCall->m_lacksMemory = true;
}

// --- SQLite's allocator

static sqlite3_mem_methods usualMemory;

// Opening a database, preparing its statements and closing it takes and frees hundreds of blocks.
static void freeForGood(void* block) { usualMemory.xFree(block); }
using SpareBlocks = plat::SmallBlocks<freeForGood>;

bool QESQLiteCall::mayTake(int size) const { return m_memory + size <= mostMemory && !isCancelled(); }

void* QESQLiteCall::allocate(int size)
{
    QESQLiteCall* call = innermostCall;
    if (call && !call->mayTake(size))
        return nullptr;
    void* block = SpareBlocks::take(static_cast<std::size_t>(size));
    if (!block)
        block = usualMemory.xMalloc(static_cast<int>(SpareBlocks::roundUp(static_cast<std::size_t>(size))));
    if (call && block)
        call->m_memory += usualMemory.xSize(block);
    return block;
}

void* QESQLiteCall::reallocate(void* block, int size)
{
    QESQLiteCall* call = innermostCall;
    if (!call)
        return usualMemory.xRealloc(block, size);
    const int before = usualMemory.xSize(block);
    void* moved = call->mayTake(size - before) ? usualMemory.xRealloc(block, size) : nullptr;
    if (moved)
        call->m_memory += usualMemory.xSize(moved) - before;
    return moved;
}

void QESQLiteCall::release(void* block)
{
    const int size = usualMemory.xSize(block);
    if (innermostCall)
        innermostCall->m_memory -= size;
    SpareBlocks::giveBack(block, static_cast<std::size_t>(size));
}

void QESQLiteCall::watchMemory()
{
    if (sqlite3_config(SQLITE_CONFIG_GETMALLOC, &usualMemory) != SQLITE_OK)
        return;
    sqlite3_mem_methods watched = usualMemory;
    watched.xMalloc = allocate;
    watched.xRealloc = reallocate;
    watched.xFree = release;
    sqlite3_config(SQLITE_CONFIG_MALLOC, &watched);
}
