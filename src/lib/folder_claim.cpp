#include "lib/folder_claim.h"

#include <chrono>
#include <fcntl.h>
#include <sys/stat.h>
#include <thread>

namespace velith::lib {

Result<Descriptor, pid_t> claim_folder(const std::filesystem::path& folder,
                                       std::chrono::milliseconds patience) {
    using std::chrono::steady_clock;
    Descriptor file(
        ::open((folder / "running.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, S_IRUSR | S_IWUSR));
    const auto deadline = steady_clock::now() + patience;
    for (;;) {
        struct flock whole{.l_type = F_WRLCK, .l_whence = SEEK_SET};
        if (::fcntl(file.get(), F_SETLK, &whole) == 0 || (errno != EAGAIN && errno != EACCES))
            return file;
        if (steady_clock::now() > deadline) {
            ::fcntl(file.get(), F_GETLK, &whole);
            if (whole.l_type != F_UNLCK)
                return Fail(whole.l_pid);
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
}

} // namespace velith::lib
