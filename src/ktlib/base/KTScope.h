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

// Does work at the end of the block, however the block is left, unless it is dismissed. So it can undo the beginning of
// a change that isn't completed.
template <typename Work>
class KTAtEnd {
public:
    explicit KTAtEnd(Work work)
        : m_work(std::move(work))
    {
    }
    KTAtEnd(const KTAtEnd&) = delete;
    ~KTAtEnd()
    {
        if (!m_isDismissed)
            KTDoIfPossible(m_work);
    }
    void dismiss() { m_isDismissed = true; }

private:
    Work m_work;
    bool m_isDismissed = false;
};
