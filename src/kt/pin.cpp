/*
 * Works out which log key and domain an account's keys must be checked against, and records the
 * log that a self-hosted server announces. Lookup first reads what the device has stored about the
 * account's server, then takes either the built-in entry for a cloud's origin or the pin row in
 * the metadata table. Recording writes that same row, and once a pin is there it is never replaced
 * here. Announcements and stored rows go through the same validation, so a pin that came from
 * parse() also reads back.
 */
#include "kt/pin.h"

#include "cache/store/metadata.h"
#include "cache/store/store.h"
#include "crypto/decode_exact.h"
#include "keychain/keychain.h"
#include "utils/log.h"
#include "utils/text.h"

namespace velith::kt::pin {

namespace {

using cache::CachedDeviceKeys;
using cache::Database;
using Server = cache::RecordedServer::Kind;

bool is_lower_letter(char c) {
    return c >= 'a' && c <= 'z';
}

// One part of a domain name: 1 to 63 characters, with hyphens inside but not at either end.
// Capitals fail, so callers must lower the case first. The empty check also catches the gap in
// "a..b".
bool is_label(std::string_view label) {
    const auto fits = [](char c) { return is_lower_letter(c) || text::is_digit(c) || c == '-'; };
    return !label.empty() && label.size() <= 63 && std::ranges::all_of(label, fits) &&
           !label.starts_with('-') && !label.ends_with('-');
}

std::optional<LogPin> self_hosted_pin(std::string_view key_text, std::string_view domain) {
    const auto key = crypto::hex32(key_text);
    if (!key || !is_kt_domain(domain))
        return std::nullopt;
    return LogPin{std::string(domain), *key};
}

std::string row_key(std::string_view user_id) {
    return fmt::format("kt_pin:{}", user_id);
}

// The row's value is "KEY:DOMAIN".
Result<std::optional<LogPin>, CacheError> read_self_hosted_pin_in(Database& database,
                                                                  std::string_view user_id) {
    // Neither a hexadecimal key nor a valid domain contains a colon, so a good row splits into
    // exactly two parts.
    const auto key = row_key(user_id);
    const auto value = TRY(cache::explain("kt pin: {}", cache::read_metadata(database, key)));
    if (!value)
        return std::nullopt;
    const auto parts = text::split(*value, ':');
    if (auto pin = parts.size() == 2 ? self_hosted_pin(parts[0], parts[1]) : std::nullopt)
        return pin;
    // A damaged row is an error and not an empty result. Empty would mean that nothing is pinned,
    // and the next announcement would then take the old pin's place.
    log::warn("[KT] {} does not read back", key);
    return Fail(CacheError::Database(
        fmt::format("key transparency pin {} does not read back; clear the app's cache to start over", key)));
}

Result<PinOutcome, CacheError> record_self_hosted_pin_in(Database& database, std::string_view user_id,
                                                         const std::optional<LogPin>& announced) {
    const auto stored = TRY(read_self_hosted_pin_in(database, user_id));
    // Equal covers two cases: the same log again, or nothing on both sides. Past this point at
    // least one side is set, so once a stored pin is ruled out below, `announced` can be
    // dereferenced. Its domain must be set too, as parse() does.
    if (stored == announced)
        return stored ? PinOutcome::same : PinOutcome::off;
    // The stored pin wins over a different log and also over no announcement at all, so a server
    // can't drop or swap its log by changing what it says.
    if (stored) {
        log::warn("[KT] the self-hosted server no longer names the log pinned under {}; it stays pinned",
                  *stored->domain);
        return PinOutcome::kept;
    }
    const auto value = fmt::format("{}:{}", to_hex(announced->vrf_public_key), *announced->domain);
    TRY(cache::explain("kt pin: {}", cache::write_metadata(database, row_key(user_id), value)));
    log::info("[KT] pinned the self-hosted log under {}", *announced->domain);
    return PinOutcome::pinned;
}

Result<std::optional<LogPin>, std::string> cloud_log_pin(const Trust& trust, std::string_view origin) {
    // The origin must equal the configured URL exactly. An origin that isn't listed gives an empty
    // result, which callers read as a server without a log.
    const auto log = std::ranges::find(trust.cloud_logs, origin, &CloudLog::apiUrl);
    if (log == trust.cloud_logs.end())
        return std::nullopt;
    // Taking a missing key for "no log" would let every key from that cloud pass unchecked.
    const auto key = crypto::hex32(log->vrfPublicKey);
    if (!key)
        return Fail(std::string("This build of velith does not know its cloud's key transparency log"));
    return LogPin{log->domain, *key};
}

// What the device has on record of an account.
struct Recorded {
    Server server;
    // Filled in for cloud accounts only.
    std::optional<std::string> cloud_origin;
    // Looked up for self-hosted and unrecorded accounts; stays empty for clouds and local vaults.
    std::optional<LogPin> pin;
};

Result<Recorded, CacheError> read_recorded(Database& database, const CachedDeviceKeys& keys,
                                           const std::string& user_id) {
    Recorded recorded{TRY(cache::recorded_server(database, keys, user_id)).kind};
    if (recorded.server == Server::cloud)
        recorded.cloud_origin = TRY(cache::recorded_auth_origin(database, keys, user_id));
    else if (recorded.server != Server::local_vault)
        recorded.pin = TRY(read_self_hosted_pin_in(database, user_id));
    return recorded;
}

Result<std::string, std::string> only_session_issuer(const std::string& user_id) {
    const auto issuers = TRY(keychain::read_vault()).session_issuers(user_id);
    // With no issuer, or with two or more, there is no telling which log applies. Failing is
    // stricter than an empty result, which would mean that there is no log to check.
    if (issuers.size() == 1)
        return issuers.front();
    log::warn("[KT] an account that is not recorded has {} session issuers; no log to check against",
              issuers.size());
    return Fail(std::string("velith does not know this account's server yet; sign in to it again"));
}

} // namespace

Result<std::optional<LogPin>, std::string> pin_for_user(const Transparency& transparency,
                                                        const std::string& user_id) {
    // The store is needed just for this read. The keychain and the trust settings are consulted
    // after the callback has returned.
    const auto recorded =
        TRY(cache::with_store(transparency.device, [&](Database& database, const CachedDeviceKeys& keys) {
            return read_recorded(database, keys, user_id);
        }));
    if (recorded.cloud_origin)
        return cloud_log_pin(transparency.trust(), *recorded.cloud_origin);
    // A pin found for an unrecorded account takes precedence; the session issuer is the last
    // resort and stands in for the cloud's origin.
    if (recorded.server == Server::unrecorded && !recorded.pin)
        return cloud_log_pin(transparency.trust(), TRY(only_session_issuer(user_id)));
    // Empty for a local vault, and for a self-hosted server whose log was never pinned.
    return recorded.pin;
}

// Needs two or more labels, the last made of two or more letters. So "log.example" passes, while
// "localhost" (one label), "log.e" (last label too short) and a dotted numeric address fail.
bool is_kt_domain(std::string_view domain) {
    const auto labels = text::split(domain, '.');
    return domain.size() <= 120 && labels.size() >= 2 && std::ranges::all_of(labels, is_label) &&
           labels.back().size() >= 2 && std::ranges::all_of(labels.back(), is_lower_letter);
}

// Spaces and capitals are evened out before the check, because the labels must be lower case and
// pins are later compared exactly. "Log.Example" and "log.example" thus give the same pin.
std::optional<LogPin> AnnouncedLog::parse() const {
    return self_hosted_pin(text::trim(vrfPublicKey), text::ascii_lower(text::trim(domain)));
}

Result<PinOutcome, std::string> record_self_hosted_pin(cache::DeviceCache& device, const std::string& user_id,
                                                       const std::optional<LogPin>& announced) {
    return cache::with_store(
        device, [&](Database& database, const CachedDeviceKeys& keys) -> Result<PinOutcome, CacheError> {
            // The kind of server is checked in the same store callback as the write, so an account
            // on record as anything else, or not on record, gets no pin row.
            if (TRY(cache::recorded_server(database, keys, user_id)).kind != Server::self_hosted)
                return PinOutcome::not_self_hosted;
            return record_self_hosted_pin_in(database, user_id, announced);
        });
}

} // namespace velith::kt::pin
