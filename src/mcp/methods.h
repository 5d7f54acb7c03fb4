#pragma once

#include "mcp/json_rpc.h"
#include "mcp/service.h"

// What both generations of the Model Context Protocol, with and without a handshake, answer alike.
namespace velith::mcp {

inline constexpr char version_header[] = "MCP-Protocol-Version";

json::Object name_and_version(const ServerInfo& info);
json::Object capabilities();

// Lists and calls the tools. Prompts, resources and completions aren't offered, so their lists are empty.
RpcResult run_method(const Service& service, const ToolCaller& call, const Request& request);

} // namespace velith::mcp
