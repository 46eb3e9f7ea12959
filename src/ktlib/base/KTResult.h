#pragma once

#include "ktlib/base/KTCode.h"

#include <cassert>
#include <concepts>
#include <utility>
#include <variant>

// What an operation made, or the code that tells why it could not.
template <typename T>
class [[nodiscard]] KTResult {
public:
    template <typename U = T>
        requires(std::convertible_to<U &&, T> && !std::same_as<std::remove_cvref_t<U>, KTCode>
            && !std::same_as<std::remove_cvref_t<U>, KTResult>)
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

// The expression's value. When it failed, its code is passed up at once.
#define TRY(expression)                        \
    __extension__({                            \
        auto result_ = (expression);           \
        if (result_.failed()) [[unlikely]]     \
            return result_.code();             \
        result_.take();                        \
    })
