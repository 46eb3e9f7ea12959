#pragma once

#include "ktlib/base/KTCode.h"

#include <cassert>
#include <concepts>
#include <utility>
#include <variant>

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

// Yields the expression's value. When the expression failed, the enclosing function returns its code.
#define TRY(expression)                                                                                                \
    __extension__({                                                                                                    \
        auto result_ = (expression);                                                                                   \
        if (result_.failed()) [[unlikely]]                                                                             \
            return result_.code();                                                                                     \
        result_.take();                                                                                                \
    })
