#pragma once

#include "utils/result.h"

#include <functional>

namespace velith {

// The result with its error turned into another: map_error(result, &CryptoError::display). The standard
// library of Debian 12 has no transform_error yet.
template <class T, class E, class Convert>
Result<T, std::invoke_result_t<Convert, const E&>> map_error(Result<T, E> result, Convert convert) {
    if (!result)
        return Fail(std::invoke(convert, result.error()));
    return std::move(*result);
}

} // namespace velith
