/*
 * Searches a server's words, whatever their case, for a phrase that tells of an expired or
 * changing password.
 */
#include "ssh/connection/expired_password.h"

#include "utils/text.h"

#include <algorithm>

namespace velith::ssh {

bool wants_new_password(std::string_view words) {
    // All in lower case, as they are compared with lowered words.
    constexpr std::string_view signs[] = {"new password",    "password has expired", "password expired",
                                          "password change", "change your password", "changing password"};
    const auto lower = text::lower(words);
    return std::ranges::any_of(signs, [&](auto sign) { return lower.contains(sign); });
}

} // namespace velith::ssh
