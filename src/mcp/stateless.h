#pragma once

#include "mcp/methods.h"

// The generation of the Model Context Protocol without a handshake: each request names its version, in its
// headers and in its parameters.
namespace velith::mcp {

bool is_stateless(const Head& head, const json::Value& message);
Response answer_stateless(const Service& service, const ToolCaller& call, const Head& head,
                          const json::Value& message);

} // namespace velith::mcp
