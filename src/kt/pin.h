#pragma once

#include "cache/account_registry/registry.h"
#include "crypto/ed25519.h"
#include "kt/transparency.h"

// Which log is the genuine one for an account. The clouds' logs are built in; a self-hosted server names its
// own, and the first that it names stays.
namespace velith::kt::pin {

struct LogPin {
    std::optional<std::string> domain; // if set, each epoch needs a certificate for names under it
    crypto::PublicKey vrf_public_key;

    bool operator==(const LogPin&) const = default;
};

// Nothing when the account's server keeps no log. A failure is a text for the page.
Result<std::optional<LogPin>, std::string> pin_for_user(const Transparency& transparency,
                                                        const std::string& user_id);

bool is_kt_domain(std::string_view text);

// What a self-hosted server says of its log.
struct AnnouncedLog {
    std::string domain;
    std::string vrfPublicKey; // hexadecimal

    std::optional<LogPin> parse() const;
};
BOOST_DESCRIBE_STRUCT(AnnouncedLog, (), (domain, vrfPublicKey))

enum class PinOutcome : std::uint8_t {
    not_self_hosted,
    off, // nothing is pinned, and nothing usable announced
    pinned,
    same,
    kept, // the server announces another log, or none
};

Result<PinOutcome, std::string> record_self_hosted_pin(cache::DeviceCache& device, const std::string& user_id,
                                                       const std::optional<LogPin>& announced);

} // namespace velith::kt::pin

template <>
inline constexpr auto velith::json::words<velith::kt::pin::PinOutcome> =
    std::to_array<velith::json::Word<velith::kt::pin::PinOutcome>>({
        {velith::kt::pin::PinOutcome::not_self_hosted, "notSelfHosted"},
        {velith::kt::pin::PinOutcome::off, "off"},
        {velith::kt::pin::PinOutcome::pinned, "pinned"},
        {velith::kt::pin::PinOutcome::same, "same"},
        {velith::kt::pin::PinOutcome::kept, "kept"},
    });
