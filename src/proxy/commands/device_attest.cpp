/*
 * Registers one command that makes two requests: it gets a challenge from the server, signs it and
 * posts the proof. prove_device checks the account, the server and the session before it sends
 * anything, and both requests take the same session token. The command sets a time limit whose
 * stop token reaches each send and read. Local failures come back as text, a refusal by the server
 * as its status.
 */
#include "crypto/device_identity.h"
#include "keychain/keychain.h"
#include "keychain/origins.h"
#include "proxy/cloud_proxy.h"
#include "proxy/commands/commands.h"
#include "proxy/http_proxy.h"
#include "proxy/sessions.h"
#include "utils/tasks.h"
#include "utils/text.h"

// Proves to an account's server that the account works from this device: the server gives a challenge, and
// the device signs it with its key for that server and account.
namespace velith::cloud_proxy {

namespace {

using key_manager::KeyManagerState;

// 1,048,576 bytes, for each of the two answers.
constexpr std::size_t largest_answer = 1 << 20;

struct Challenge {
    std::string challenge;
};
BOOST_DESCRIBE_STRUCT(Challenge, (), (challenge))

struct Proof {
    std::string challenge;
    std::string name = "velith on Linux";
    std::string platform = "Linux";
    std::string publicKey;
    std::string signature;
};
// The member names are the keys of the JSON that is sent, so renaming a member changes what the
// server gets.
BOOST_DESCRIBE_STRUCT(Proof, (), (challenge, name, platform, publicKey, signature))

// A refusal by the server is an answer like any other.
struct DeviceAttestResult {
    std::uint16_t status = 0;
    json::Value body;
};
BOOST_DESCRIBE_STRUCT(DeviceAttestResult, (), (status, body))

bool is_server_of(const shell::App& app, const std::string& user_id, const std::string& base,
                  const std::string& origin) {
    // A cloud target passes for whichever account is signed in. A self-hosted one must have the
    // origin of the server trusted for this account; only origins are compared, so a different
    // path in the setting does no harm.
    if (keychain::is_allowed_cloud_target(base, app.paths().identifier))
        return true;
    const auto trusted = http_proxy::trusted_selfhosted_url(app, user_id);
    return trusted && keychain::session_origin(*trusted) == origin;
}

Result<DeviceAttestResult, std::string> prove_device(const shell::App& app, KeyManagerState& keys,
                                                     std::string base, const std::string& expected_user_id,
                                                     const std::stop_token& stop) {
    const auto user_id = signed_in_now(keys);
    if (!user_id)
        return Fail(std::string("No account is signed in"));
    // The account may have changed since the page made the call. Without this check the device
    // would be proved for an account the page didn't mean.
    if (user_id != expected_user_id)
        return Fail(std::string("Another account is signed in"));
    // The paths below begin with a slash, so a base such as "server/" would give "server//api".
    // All slashes at the end go, however many there are.
    while (base.ends_with('/'))
        base.pop_back();
    // This origin serves three times: to judge the server, to find the token and as part of what
    // is signed.
    const auto origin = TRY(keychain::session_origin(base));
    if (!is_server_of(app, *user_id, base, origin))
        return Fail(std::string("Not a server of the signed-in account"));
    const auto token = load_session_token_for(user_id, origin);
    if (!token)
        return Fail(std::string("No session on this server"));

    // A TRY in here leaves only this function; the failure then passes through the TRY around each
    // call.
    const auto post = [&](const char* path, const Headers& headers,
                          std::string_view body) -> Result<http::Response, std::string> {
        auto response = get_client().send({.method = "POST",
                                           .url = TRY(keychain::parse_url(base + path)),
                                           .headers = build_auth_headers(headers, token),
                                           .body = body},
                                          stop);
        if (!response)
            return Fail("Request failed: " + response.error());
        return response;
    };

    auto asked = TRY(post("/api/devices/challenge", {}, ""));
    // Division drops the last two digits: 204 gives 2 and goes on, 403 gives 4 and ends here. The
    // refusal's body isn't read, and no signature is made.
    if (asked.status / 100 != 2)
        return DeviceAttestResult{static_cast<std::uint16_t>(asked.status)};
    const auto challenge_text = asked.read_all(largest_answer, stop);
    if (!challenge_text)
        return Fail("Failed to read response: " + challenge_text.error());
    const auto given = json::read<Challenge>(text::to_utf8(as_text(*challenge_text)));
    if (!given)
        return Fail("Not a device challenge: " + given.error());

    // The seed is asked for only once there is a challenge to sign, because this call may create
    // one.
    const auto seed = TRY(keychain::load_or_generate_device_seed());
    const auto attestation = TRY(crypto::attest(seed.as_array(), origin, *user_id, given->challenge));
    const Proof proof{.challenge = given->challenge,
                      .publicKey = attestation.public_key,
                      .signature = attestation.signature};
    auto answer =
        TRY(post("/api/devices/attest", {{"Content-Type", "application/json"}}, json::to_text(proof)));
    // The status is the result that counts now. A body that can't be read becomes empty, and one
    // that isn't JSON becomes null, so neither hides the status.
    const auto body = answer.read_all(largest_answer, stop).value_or(Bytes());
    return DeviceAttestResult{static_cast<std::uint16_t>(answer.status),
                              json::parse(text::to_utf8(as_text(body))).value_or(nullptr)};
}

} // namespace

void register_device_commands(shell::Commands& commands, std::chrono::milliseconds timeout) {
    commands.add("device_attest",
                 [timeout](const shell::App& app, KeyManagerState& keys, std::string server,
                           std::string expected_user_id) -> Result<DeviceAttestResult, std::string> {
                     // The wait for a lock or the keyring can't be interrupted, but nothing is sent after the
                     // time is over.
                     const tasks::TimeLimit limit(tasks::program_end(), timeout);
                     // The work gets its own copies of the strings and the stop token, but only a
                     // reference to the key manager, which must therefore outlive it.
                     auto result = tasks::result_of(
                         [=, &keys, stop = limit.token()] {
                             return prove_device(app, keys, server, expected_user_id, stop);
                         },
                         limit.token());
                     // A send that the limit cuts off may come back as an ordinary failure. Asking
                     // the token as well gives the page the same message whichever side noticed
                     // first, and drops a result that came too late.
                     if (!result || limit.token().stop_requested())
                         return Fail(std::string("The server did not answer in time"));
                     return std::move(*result);
                 });
}

} // namespace velith::cloud_proxy
