#include "agents/endpoint/endpoint.h"

#include "agents/store/access_keys.h"
#include "agents/tools/dispatch.h"
#include "config/agent_tools.json.h"
#include "mcp/service.h"
#include "shell/running_version.h"
#include "utils/text.h"

#include <fmt/format.h>

namespace velith::agents {

namespace {

using mcp::Response;

// The time of a key's last use is saved once a minute at most: a busy agent mustn't cause a write to the disk
// with each request.
constexpr std::int64_t last_use_precision_ms = 60'000;

struct Catalogue {
    std::string instructions;
    json::Value tools;
};
BOOST_DESCRIBE_STRUCT(Catalogue, (), (instructions, tools))

// Refuses pages in browsers, which can reach the loopback address too: they send an Origin, or by DNS
// rebinding a foreign Host.
std::optional<Response> refusal(const mcp::Head& head, std::uint16_t port) {
    if (head.path != "/mcp")
        return Response::plain(404, "velith's agent server answers on /mcp.");
    if (head.header("Origin"))
        return Response::plain(403, "velith's agent server does not answer web pages.");
    const auto host = text::ascii_lower(head.header("Host").value_or(""));
    if (host != fmt::format("127.0.0.1:{}", port) && host != fmt::format("localhost:{}", port))
        return Response::plain(403, "Unexpected Host header.");
    return std::nullopt;
}

std::optional<SecureString> bearer_token(const mcp::Head& head) {
    constexpr std::string_view scheme = "bearer ";
    const auto header = head.header("Authorization").value_or("");
    const auto value = text::trim(header);
    if (!std::ranges::all_of(header, [](char c) { return (c >= ' ' && c <= '~') || c == '\t'; }) ||
        !text::equal_ignoring_ascii_case(value.substr(0, scheme.size()), scheme))
        return std::nullopt;
    return SecureString(text::trim(value.substr(scheme.size())));
}

Response unauthorized() {
    auto response =
        Response::plain(401, "Unknown access key. Make one in velith under Settings › AI agents.");
    response.headers.emplace_back("WWW-Authenticate", "Bearer realm=\"velith\"");
    return response;
}

// Finds the agent by its access key, and gives nothing for an unknown one. A failure says why no key at all
// is accepted now, for example because agents are switched off.
Result<std::optional<AgentIdentity>, std::string> authenticate(AgentsRuntime& runtime,
                                                               const std::optional<SecureString>& token) {
    const auto who = TRY(runtime.signed_in());
    return runtime.with_account(
        who, [&](Account& account) -> Result<std::optional<AgentIdentity>, std::string> {
            const auto access = account.access();
            if (!access->enabled)
                return Fail(switched_off);
            const auto* key = token ? key_for_token(*access, *token) : nullptr;
            if (!key)
                return std::nullopt;
            if (const auto now = runtime.clock.utc_ms();
                !key->lastUsedAt || *key->lastUsedAt <= now - last_use_precision_ms) {
                auto used = *access;
                std::ranges::find(used.keys.value, key->id, &AgentKey::id)->lastUsedAt = now;
                (void)account.save(std::move(used)); // the agent gets in even if the disk is full
                runtime.emit_changed();
            }
            return AgentIdentity{key->id, key->name, who.epoch, who.user_id};
        });
}

Result<mcp::Client, Response> admit(AgentsRuntime& runtime, const mcp::Head& head, std::uint16_t port) {
    if (auto refused = refusal(head, port))
        return Fail(std::move(*refused));
    const auto agent = authenticate(runtime, bearer_token(head));
    if (!agent)
        return Fail(Response::plain(503, agent.error()));
    if (!*agent)
        return Fail(unauthorized());
    return mcp::Client{(*agent)->key_id,
                       [&runtime, agent = **agent](const std::string& name, const json::Value& arguments) {
                           auto [text, is_error] = tools::dispatch(runtime, agent, name, arguments);
                           return mcp::ToolResult{std::move(text), is_error};
                       }};
}

} // namespace

mcp::Handler endpoint(AgentsRuntime& runtime, std::uint16_t port) {
    const auto& version = runtime.app().state<shell::RunningVersion>()->text;
    auto catalogue = json::read<Catalogue>(config::agent_tools_json).value();
    return mcp::handler_for({
        .admit = [&runtime, port](const mcp::Head& head) { return admit(runtime, head, port); },
        .info = {"velith", version.substr(0, version.find('-')), std::move(catalogue.instructions)},
        .tools = std::move(catalogue.tools),
    });
}

} // namespace velith::agents
