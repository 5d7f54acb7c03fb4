#include "lib/folder_claim.h"

#include "utils/files.h"
#include "utils/number.h"

#include <chrono>
#include <fcntl.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace velith::lib {

Result<Descriptor, pid_t> claim_folder(const std::filesystem::path& folder,
                                       std::chrono::milliseconds patience) {
    using std::chrono::steady_clock;
    const auto path = folder / "running.lock";
    Descriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, S_IRUSR | S_IWUSR));
    const auto deadline = steady_clock::now() + patience;
    for (;;) {
        // This lock belongs to the descriptor. One of the process would go as soon as velith closed the file
        // anywhere else, as after an upload of the folder.
        struct flock whole{.l_type = F_WRLCK, .l_whence = SEEK_SET};
        const bool is_locked = ::fcntl(file.get(), F_OFD_SETLK, &whole) == 0;
        // The system doesn't tell whose lock it is, so the file does.
        if (is_locked && ::ftruncate(file.get(), 0) == 0)
            (void)write_all(file.get(), std::to_string(::getpid()));
        if (is_locked || (errno != EAGAIN && errno != EACCES))
            return file;
        if (steady_clock::now() > deadline) {
            ::fcntl(file.get(), F_OFD_GETLK, &whole);
            if (whole.l_type != F_UNLCK)
                return Fail(text::read_number<pid_t>(read_file(path).value_or("")).value_or(whole.l_pid));
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
}

} // namespace velith::lib
