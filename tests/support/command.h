#pragma once

#include <cstdio>
#include <stdexcept>
#include <string>
#include <sys/wait.h>

namespace velith::support {

struct CommandEnd {
    int status; // of its exit
    std::string output;
};

// Runs a line of shell and waits for its end.
inline CommandEnd run(const std::string& line) {
    std::FILE* pipe = ::popen(("{ " + line + "\n} 2>&1 </dev/null").c_str(), "re");
    if (!pipe)
        throw std::runtime_error("no shell");
    CommandEnd end{};
    char block[4096];
    while (const auto size = std::fread(block, 1, sizeof block, pipe))
        end.output.append(block, size);
    end.status = WEXITSTATUS(::pclose(pipe));
    return end;
}

// What a command says that has to succeed.
inline std::string output_of(const std::string& line) {
    auto end = run(line);
    if (end.status != 0)
        throw std::runtime_error(line + ": " + end.output);
    return std::move(end.output);
}

} // namespace velith::support
