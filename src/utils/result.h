#pragma once

#include <expected>
#include <utility>

namespace velith {

// What a call gives, or why it failed. A caller that drops it doesn't compile: it has to say "(void)".
template <class T, class E>
class [[nodiscard]] Result : public std::expected<T, E> {
    using Base = std::expected<T, E>;

  public:
    using Base::Base;

    Result() = default;

    // The base's comparisons are ambiguous for a derived class, since each also fits the other way round.
    friend bool operator==(const Result& a, const Result& b) {
        return static_cast<const Base&>(a) == static_cast<const Base&>(b);
    }

    template <class Other>
    friend bool operator==(const Result& result, const Other& other) {
        return static_cast<const Base&>(result) == other;
    }
};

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
