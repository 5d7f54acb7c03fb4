/*
 * Takes the calls of argon2_ctx and fsync that the linker redirects, tells the living SlowSteps of
 * them, if there is one, and then passes them on.
 */
#include "slow_steps.h"

#include <argon2.h>
#include <filesystem>

static velith::test::SlowSteps* steps;

velith::test::SlowSteps::SlowSteps() {
    steps = this;
}

velith::test::SlowSteps::~SlowSteps() {
    steps = nullptr;
}

extern "C" int __real_argon2_ctx(argon2_context* context, argon2_type type);
extern "C" int __real_fsync(int file);

extern "C" int __wrap_argon2_ctx(argon2_context* context, argon2_type type) {
    if (steps) {
        ++steps->derivations;
        // By default 262144 KiB becomes 256, while 8192 stays as it is.
        if (context->m_cost >= steps->cheap_from)
            context->m_cost = 256;
        steps->while_deriving();
    }
    return __real_argon2_ctx(context, type);
}

extern "C" int __wrap_fsync(int file) {
    if (steps)
        steps->while_flushing(std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file)));
    return __real_fsync(file);
}
