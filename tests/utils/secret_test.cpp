/*
 * Checks that secrets stay intact when no more memory can be locked, and that a destroyed
 * WipedString leaves no trace where it stood. The first check gives up capabilities and lowers a
 * limit for its whole process, so it runs in a child and reports through stderr.
 */
#include "utils/secret.h"

#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <vector>

namespace velith {
namespace {

constexpr std::size_t limit = 1024 * 1024;

bool lower_limit() {
    // Whoever has capabilities may lock any amount.
    __user_cap_header_struct self{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct none[_LINUX_CAPABILITY_U32S_3]{};
    rlimit locked{};
    getrlimit(RLIMIT_MEMLOCK, &locked);
    // A soft limit above the hard one would be refused.
    locked.rlim_cur = std::min<rlim_t>(limit, locked.rlim_max);
    return syscall(SYS_capset, &self, none) == 0 && setrlimit(RLIMIT_MEMLOCK, &locked) == 0;
}

std::string_view keep_more_than_the_limit() {
    if (!lower_limit())
        return "the limit stays";
    // Small secrets share their pages, large ones have their own.
    const std::string texts[] = {std::string(1000, 's'), std::string(100'000, 'l')};
    // The views point into texts, which therefore has to outlive this vector.
    std::vector<std::pair<SecureString, std::string_view>> secrets;
    for (const auto& text : texts)
        for (std::size_t kept = 0; kept < 2 * limit; kept += text.size())
            secrets.emplace_back(SecureString(text), text);

    const std::vector<char> more(limit / 2);
    // Proves that the limit was really reached: half of it could still be locked if the secrets
    // held less than the other half.
    if (syscall(SYS_mlock, more.data(), more.size()) == 0)
        return "the secrets weren't locked";
    for (const auto& [secret, text] : secrets)
        if (secret.view() != text)
            return "a secret has changed";
    return "all are kept";
}

TEST(Secrets, GoOnWhenNoMoreMemoryMayBeLocked) {
    // In this style the child runs the test program anew instead of going on from a bare fork,
    // which matters once other threads exist.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto in_own_process = [] {
        std::cerr << keep_more_than_the_limit() << std::endl;
        _exit(0);
    };
    EXPECT_EXIT(in_own_process(), testing::ExitedWithCode(0), "all are kept");
}

TEST(Secrets, LeaveNothingWhereAWipedTextHasStood) {
    // A short text lies in the object itself, and so do the first letters of one that has grown.
    for (const std::string_view more : {"", ", and more than fits into the object"}) {
        // Building the object in an array of our own lets its bytes be examined after its
        // destruction.
        alignas(WipedString) char place[sizeof(WipedString)] = {};
        auto* text = new (place) WipedString("the PIN: 123456");
        // The empty text leaves everything in place, the long one forces the letters to move
        // elsewhere.
        text->append(more);
        std::destroy_at(text);
        EXPECT_FALSE(std::string_view(place, sizeof place).contains("123456")) << more;
    }
}

} // namespace
} // namespace velith
