#pragma once

#include "mcp/http.h"
#include "utils/json_value.h"

// The Model Context Protocol over its streamable HTTP transport, as far as a server of tools needs it. Two
// generations live on one path: the one with a handshake and sessions (2024-11-05 to 2025-11-25), and the one
// in which each request stands alone (2026-07-28).
namespace velith::mcp {

struct ToolResult {
    std::string text;
    bool is_error = false;
};

// Runs a tool for the client that was admitted. The arguments are an object. The call may take a minute.
using ToolCaller = std::function<ToolResult(const std::string& name, const json::Value& arguments)>;

// The sender of a request that was admitted.
struct Client {
    std::string id;
    ToolCaller call;
};

struct ServerInfo {
    std::string name;
    std::string version;
    std::string instructions;
};

struct Service {
    // Each request is admitted by itself, before any of its body is read.
    std::function<Result<Client, Response>(const Head&)> admit;
    ServerInfo info;
    json::Value tools;
};

// The service's sessions end with the handler.
Handler handler_for(Service service);

} // namespace velith::mcp
