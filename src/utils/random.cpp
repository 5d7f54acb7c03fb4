/*
 * Fills buffers with random bytes from the kernel, by getrandom() or, where that is missing, from
 * a device file that is opened once and kept open.
 */
#include "utils/random.h"

#include "utils/fatal.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <string>
#include <sys/random.h>
#include <unistd.h>

namespace velith::random {

namespace {

[[noreturn]] void fail(int code) {
    fatal(std::string("OS random number generator failed: ") +
          (code ? std::strerror(code) : "it gave no bytes"));
}

// The device file, for kernels without the system call; -1 where the call works.
int device() {
    static const int file = [] {
        char byte;
        // Asks for zero bytes, just to see whether the call exists; only ENOSYS means it doesn't.
        if (::getrandom(&byte, 0, 0) >= 0 || errno != ENOSYS)
            return -1;
        const int opened = ::open("/dev/urandom", O_RDONLY | O_CLOEXEC);
        if (opened < 0)
            fail(errno);
        return opened;
    }();
    return file;
}

} // namespace

void fill_os_random(std::span<std::uint8_t> buffer) {
    while (!buffer.empty()) {
        const auto got = device() < 0 ? ::getrandom(buffer.data(), buffer.size(), 0)
                                      : ::read(device(), buffer.data(), buffer.size());
        // Either source may give fewer bytes than asked, so the loop asks for the rest, as it does
        // after EINTR.
        if (got > 0)
            buffer = buffer.subspan(static_cast<std::size_t>(got));
        else if (got == 0 || errno != EINTR)
            fail(got == 0 ? 0 : errno);
    }
}

} // namespace velith::random
