#pragma once

#include "ktlib/base/KTCode.h"

#include <concepts>

// The value that an operation produced, or the code of its failure.
template <typename T>
class [[nodiscard]] KTResult {
public:
    template <typename U = T>
    requires(std::convertible_to<U&&,
                 T> && !std::same_as<std::remove_cvref_t<U>, KTCode> && !std::same_as<std::remove_cvref_t<U>, KTResult>)
        KTResult(U&& value)
        : m_content(std::in_place_index<1>, std::forward<U>(value))
    {
    }
    KTResult(KTCode code)
        : m_content(std::in_place_index<0>, code)
    {
        assert(code.failed());
    }

    bool failed() const { return m_content.index() == 0; }
    bool succeeded() const { return !failed(); }
    KTCode code() const { return failed() ? std::get<0>(m_content) : KTCode(); }

    T take() { return std::move(std::get<1>(m_content)); }
    T& operator*() { return std::get<1>(m_content); }
    const T& operator*() const { return std::get<1>(m_content); }
    T* operator->() { return &std::get<1>(m_content); }
    const T* operator->() const { return &std::get<1>(m_content); }

private:
    std::variant<KTCode, T> m_content;
};

// The same for a pointer, which is how the values of records are returned. The compiler keeps two plain members in
// registers, whereas it passes a variant through memory.
template <typename T>
class [[nodiscard]] KTResult<T*> {
public:
    template <std::convertible_to<T*> U = T*>
    KTResult(U&& value)
        : m_value(std::forward<U>(value))
    {
    }
    KTResult(KTCode code)
        : m_code(code)
    {
        assert(code.failed());
    }

    bool failed() const { return m_code.failed(); }
    bool succeeded() const { return !failed(); }
    KTCode code() const { return m_code; }

    T* take() { return **this; }
    T*& operator*()
    {
        assert(succeeded());
        return m_value;
    }
    T* const& operator*() const
    {
        assert(succeeded());
        return m_value;
    }

private:
    T* m_value = nullptr;
    KTCode m_code;
};

// Yields the expression's value. When the expression failed, the enclosing function returns its code.
//
// Don't use it in braces after something that owns memory, as in `Step {.name = name, .text = TRY(write())}`: compilers
// destroy the arguments of a call on the way out, but not the finished members of an aggregate.
#define TRY(expression)                                                                                                \
    __extension__({                                                                                                    \
        auto result_ = (expression);                                                                                   \
        if (result_.failed()) [[unlikely]]                                                                             \
            return result_.code();                                                                                     \
        result_.take();                                                                                                \
    })
