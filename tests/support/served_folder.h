#pragma once

#include "support/scripted_sftp_server.h"
#include "support/temporary_folder.h"

#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <sstream>
#include <sys/stat.h>
#include <unistd.h>

namespace velith::sftp {

// A folder for a server to work in.
struct ServedFolder : testing::Test {
    std::string path(const std::string& name) const { return folder / name; }

    std::string put(const std::string& name, const std::string& content = "") const {
        std::ofstream(path(name), std::ios::binary) << content;
        return path(name);
    }

    std::string content_of(const std::string& name) const {
        std::ostringstream content;
        content << std::ifstream(path(name), std::ios::binary).rdbuf();
        return std::move(content).str();
    }

    // The system doesn't tell where an open folder is whose path is longer than 4096 bytes. Any account can
    // make one. Gives its path from here, which is short enough for a link.
    std::string make_folder_too_deep_to_name(uid_t owner) const {
        std::string deep;
        for (Descriptor at(::open(folder.path().c_str(), O_RDONLY | O_DIRECTORY)); deep.size() < 4080;) {
            const std::string name(254, 'a');
            EXPECT_EQ(::mkdirat(at.get(), name.c_str(), 0755), 0);
            at = Descriptor(::openat(at.get(), name.c_str(), O_RDONLY | O_DIRECTORY));
            EXPECT_EQ(::fchown(at.get(), owner, owner), 0);
            deep += name + '/';
        }
        return deep;
    }

    support::TemporaryFolder folder;
};

// No two stretches of it are alike, so a piece in the wrong place shows.
inline std::string noise(std::size_t size) {
    std::mt19937_64 random(size);
    std::vector<std::uint64_t> words(size / 8 + 1);
    std::ranges::generate(words, std::ref(random));
    return {reinterpret_cast<const char*>(words.data()), size};
}

inline Answer<std::string> read_to_end(RemoteFile& file, const std::stop_token& stop = {}) {
    std::string content;
    Bytes buffer(128 * 1024);
    while (const auto size = TRY(file.read(buffer, stop)))
        content += as_text(ByteView(buffer).first(size));
    return content;
}

template <class T, class E>
std::string failure_of(const Result<T, E>& result) {
    return result ? "no failure" : result.error().display();
}

} // namespace velith::sftp
