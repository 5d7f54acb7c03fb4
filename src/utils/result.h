#pragma once

#include <expected>
#include <utility>

namespace velith {

template <class T, class E>
using Result = std::expected<T, E>;

template <class E>
std::unexpected<std::decay_t<E>> Fail(E&& error) {
    return std::unexpected<std::decay_t<E>>(std::forward<E>(error));
}

} // namespace velith

// The value of a Result, or an early return with its error.
#define TRY(...)                                                                                             \
    ({                                                                                                       \
        auto&& try_result_ = (__VA_ARGS__);                                                                  \
        if (!try_result_)                                                                                    \
            return std::unexpected(std::move(try_result_).error());                                          \
        *std::move(try_result_);                                                                             \
    })
