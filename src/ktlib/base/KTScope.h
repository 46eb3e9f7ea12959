#pragma once

#include <exception>

// Does work that may be left undone when memory runs out, for destructors and others that must not throw.
template <typename Work>
void KTDoIfPossible(Work&& work) noexcept
{
    try {
        work();
    } catch (const std::exception&) {
    }
}

// Gives a variable another value for the rest of the block, however the block is left.
template <typename T>
class KTValueScope {
public:
    KTValueScope(T& variable, std::type_identity_t<T> value)
        : m_variable(variable)
        , m_before(std::exchange(variable, std::move(value)))
    {
    }
    KTValueScope(const KTValueScope&) = delete;
    ~KTValueScope() { m_variable = std::move(m_before); }

private:
    T& m_variable;
    T m_before;
};

// Undoes the beginning of a change at the end of the block, unless all of it was done.
template <typename Undo>
class KTUndo {
public:
    explicit KTUndo(Undo undo)
        : m_undo(std::move(undo))
    {
    }
    KTUndo(const KTUndo&) = delete;
    ~KTUndo()
    {
        if (!m_isDone)
            KTDoIfPossible(m_undo);
    }
    void allDone() { m_isDone = true; }

private:
    Undo m_undo;
    bool m_isDone = false;
};

// Does work at the end of the block, however the block is left.
template <typename Work>
class KTAtEnd {
public:
    explicit KTAtEnd(Work work)
        : m_work(std::move(work))
    {
    }
    KTAtEnd(const KTAtEnd&) = delete;
    ~KTAtEnd() { KTDoIfPossible(m_work); }

private:
    Work m_work;
};
