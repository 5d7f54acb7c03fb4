/*
 * Prices attempts at parsing team keys and books the failed ones. Each failure is remembered as a
 * salted hash of key and passphrase, which cost() looks up before it works out a price.
 */
#include "ssh_keys/preparse_ledger.h"

#include "crypto/primitives.h"
#include "ssh_keys/derivation_cost.h"
#include "ssh_keys/wire.h"

#include <limits>

namespace velith::ssh::keys {

namespace {

constexpr std::size_t most_failures = 4096;
constexpr std::uint64_t beyond_any_budget = std::numeric_limits<std::uint64_t>::max();

} // namespace

Guarded<TeamPreparseLedger>& TeamPreparseLedger::global() {
    static Guarded<TeamPreparseLedger> ledger(Rank::team_preparse);
    return ledger;
}

TeamPreparseLedger::TeamPreparseLedger(const Clock& clock)
    : window_start(clock.monotonic()), salt_(crypto::random_key()) {}

std::uint64_t TeamPreparseLedger::cost(std::string_view key,
                                       std::optional<std::string_view> passphrase) const {
    return failed_.contains(key_id(key, passphrase)) ? beyond_any_budget
                                                     : kdf_cost(key, passphrase.has_value());
}

void TeamPreparseLedger::record_failure(std::string_view key, std::optional<std::string_view> passphrase) {
    // Starting afresh bounds the memory; forgotten keys have their normal price again.
    if (failed_.size() >= most_failures)
        failed_.clear();
    // A sum too large for 64 bits would wrap around to a small one, so it is pinned to the
    // maximum. PuTTY keys add nothing here.
    if (!is_ppk(key) && __builtin_add_overflow(spent, kdf_cost(key, passphrase.has_value()), &spent))
        spent = beyond_any_budget;
    failed_.insert(key_id(key, passphrase));
}

crypto::Digest TeamPreparseLedger::key_id(std::string_view key,
                                          std::optional<std::string_view> passphrase) const {
    crypto::SecureBytes message(salt_);
    // The length marks where the key ends, and the byte after the key tells an empty passphrase
    // from none.
    wire::put_number<std::uint64_t>(message, key.size());
    wire::put(message, as_bytes(key));
    message.push_back(passphrase.has_value());
    wire::put(message, as_bytes(passphrase.value_or("")));
    return crypto::sha256(message);
}

} // namespace velith::ssh::keys
