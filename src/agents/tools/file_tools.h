#pragma once

#include "agents/tools/governed.h"

namespace velith::agents::tools {

struct ListDirectoryArgs {
    std::string server;
    std::optional<std::string> path;
    json::Defaulted<bool> as_root;
};
BOOST_DESCRIBE_STRUCT(ListDirectoryArgs, (), (server, path, as_root))

struct ReadFileArgs {
    std::string server;
    std::string path;
    std::optional<std::uint64_t> offset;
    std::optional<std::uint64_t> max_bytes;
    json::Defaulted<bool> as_root;
};
BOOST_DESCRIBE_STRUCT(ReadFileArgs, (), (server, path, offset, max_bytes, as_root))

struct WriteFileArgs {
    std::string server;
    std::string path;
    std::optional<std::string> content;
    std::optional<std::string> content_base64;
    json::Defaulted<bool> append;
    json::Defaulted<bool> as_root;
};
BOOST_DESCRIBE_STRUCT(WriteFileArgs, (), (server, path, content, content_base64, append, as_root))

Result<Call, std::string> list_directory(AgentsRuntime& runtime, const AgentIdentity& agent,
                                         ListDirectoryArgs args);
Result<Call, std::string> read_file(AgentsRuntime& runtime, const AgentIdentity& agent, ReadFileArgs args);
// Replaces a file only once its new content is on the server. What is appended or written into a new file
// stays there after a failure.
Result<Call, std::string> write_file(AgentsRuntime& runtime, const AgentIdentity& agent, WriteFileArgs args);

} // namespace velith::agents::tools
