#pragma once

#include <cerrno>
#include <string>

namespace velith {

// A failed input or output operation: its errno value (0 for what has none) and its description.
struct IoError {
    int code = 0;
    std::string text;

    static IoError last() { return from_code(errno); }

    static IoError from_code(int code);

    static IoError other(std::string text) { return {0, std::move(text)}; }

    const std::string& display() const { return text; }

    const std::string& user_message() const { return text; }

    bool operator==(const IoError&) const = default;
};

} // namespace velith
