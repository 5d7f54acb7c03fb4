#pragma once

#include "support/scripted_sftp_server.h"
#include "support/temporary_folder.h"

#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <sstream>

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
