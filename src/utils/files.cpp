#include "utils/files.h"

#include "utils/descriptor.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <limits>
#include <sys/stat.h>
#include <unistd.h>

namespace velith {

namespace {

Result<void, IoError> replace_through(int number, const std::filesystem::path& temporary,
                                      const std::filesystem::path& path, std::string_view content) {
    const Descriptor file(number); // for the user alone
    if (!file)
        return Fail(IoError::last());
    auto written = write_all(file.get(), content);
    if (written && ::fsync(file.get()) < 0)
        written = Fail(IoError::last());
    if (written && std::rename(temporary.c_str(), path.c_str()) < 0)
        written = Fail(IoError::last());
    if (!written)
        ::unlink(temporary.c_str());
    return written;
}

template <class Text>
Result<Text, IoError> read(const std::filesystem::path& path, std::size_t most) {
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file)
        return Fail(IoError::last());
    Text content;
    struct stat status;
    if (::fstat(file.get(), &status) == 0 && status.st_size > 0)
        content.reserve(std::min(static_cast<std::size_t>(status.st_size), most) + 1);
    char block[16384];
    while (content.size() < most) {
        const auto size = ::read(file.get(), block, std::min(sizeof block, most - content.size()));
        if (size < 0 && errno == EINTR)
            continue;
        if (size < 0)
            return Fail(IoError::last());
        if (size == 0)
            break;
        content.append(block, static_cast<std::size_t>(size));
    }
    return content;
}

} // namespace

Result<void, IoError> write_all(int file, std::string_view content) {
    while (!content.empty()) {
        const auto written = ::write(file, content.data(), content.size());
        if (written < 0 && errno == EINTR)
            continue;
        if (written < 0)
            return Fail(IoError::last());
        content.remove_prefix(static_cast<std::size_t>(written));
    }
    return {};
}

Result<std::string, IoError> read_file(const std::filesystem::path& path) {
    return read<std::string>(path, std::numeric_limits<std::size_t>::max() - 1);
}

Result<WipedString, IoError> read_secret_file(const std::filesystem::path& path, std::size_t most) {
    return read<WipedString>(path, most);
}

Result<void, IoError> replace_file(const std::filesystem::path& path, std::string_view content) {
    std::string temporary = path.string() + ".XXXXXX";
    return replace_through(::mkostemp(temporary.data(), O_CLOEXEC), temporary, path, content);
}

Result<void, IoError> replace_file(const std::filesystem::path& path, std::string_view content,
                                   const std::filesystem::path& temporary) {
    ::unlink(temporary.c_str()); // may be left from a run that was killed
    const int file = ::open(temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR);
    return replace_through(file, temporary, path, content);
}

} // namespace velith
