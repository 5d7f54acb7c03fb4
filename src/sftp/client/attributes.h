#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <sys/stat.h>

namespace velith::sftp {

// What a server tells of a file, or is asked to set. Each part can be absent.
struct Attributes {
    struct Owner {
        std::uint32_t uid = 0;
        std::uint32_t gid = 0;

        bool operator==(const Owner&) const = default;
    };

    struct Times {
        std::uint32_t accessed = 0;
        std::uint32_t modified = 0;
    };

    std::optional<std::uint64_t> size;
    std::optional<Owner> owner;
    std::optional<std::uint32_t> permissions; // with the kind of file in its upper bits
    std::optional<Times> times;

    bool is_dir() const { return permissions && S_ISDIR(*permissions); }

    bool is_link() const { return permissions && S_ISLNK(*permissions); }

    // Also true when the server names no file type.
    bool is_regular() const { return !permissions || !(*permissions & S_IFMT) || S_ISREG(*permissions); }
};

struct DirEntry {
    std::string name; // bytes, not always UTF-8
    Attributes attributes;
};

} // namespace velith::sftp
