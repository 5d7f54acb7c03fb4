/*
 * Keeps a single row that says which account is active, and notices when it was edited, removed or
 * put back from an older copy. Two checks work together: the row's MAC reveals edits, and the
 * revision floor in the keyring reveals a row older than the last recorded write. A write reads
 * the floor, stores the row with the next revision and then raises the floor to it. A load
 * compares the row with the floor first and checks the MAC after that. Keyring failures are logged
 * and don't fail the caller.
 */
#include "cache/secure_state/device_state.h"

#include "cache/row_mac/row_kinds.h"
#include "keychain/keychain.h"
#include "utils/log.h"

#include <algorithm>
#include <limits>

namespace velith::cache {

namespace {

// The lowest revision that the cache may have. It is unknown when the keyring can't be read, and then an
// older cache doesn't count as tampered with.
std::optional<std::int64_t> revision_floor() {
    const auto vault = keychain::read_vault();
    if (!vault) {
        log::warn("[SecureState] device_state revision floor unreadable: {}", vault.error());
        return std::nullopt;
    }
    // Empty here means that no write has been recorded; callers treat that as they treat an
    // unreadable keyring.
    return vault->device_state_revision;
}

// The callback edits the stored value in place, so a new floor can be derived from what the vault
// holds at that moment and not from an earlier read.
void change_revision_floor(std::string_view how,
                           const std::function<void(std::optional<std::int64_t>&)>& change) {
    const auto changed = keychain::change_vault([&](keychain::Vault& vault) -> Result<void, std::string> {
        change(vault.device_state_revision);
        return {};
    });
    if (!changed)
        log::warn("[SecureState] device_state revision floor not {}: {}", how, changed.error());
}

// Somebody may have written the highest possible number into the file, which leaves no next one. Then only
// the number in the keyring counts.
std::int64_t next_revision(std::int64_t in_file, std::int64_t floor) {
    constexpr auto most = std::numeric_limits<std::int64_t>::max();
    // With 7 in the file and a floor of 9, the next is 10. With the highest number in the file and
    // a floor of 9, it is 10 as well. If the floor is at the highest number too, the result stays
    // there, since adding one would overflow.
    const auto last = in_file == most ? floor : std::max(in_file, floor);
    return last == most ? most : last + 1;
}

// The view points into the given optional, which must outlive it.
std::string_view name_of(const std::optional<std::string>& user_id) {
    return user_id ? std::string_view(*user_id) : "<none>";
}

Result<std::int64_t, CacheError>
write_device_state_row_after(std::optional<std::int64_t> floor, Database& database,
                             const CachedDeviceKeys& keys, const std::optional<std::string>& active_user_id,
                             const Clock& clock) {
    const auto in_file =
        TRY(explain("Failed to read device revision: {}",
                    database.row<std::int64_t>("SELECT revision FROM device_state WHERE singletonId = 1")));
    const DeviceStateRow row{active_user_id, clock.utc_ms(),
                             next_revision(in_file.value_or(0), floor.value_or(0))};
    log::debug("[SecureState] Upserting device_state: active_user_id={}, revision={}",
               name_of(active_user_id), row.revision);
    TRY(explain("Failed to upsert device_state: {}",
                write_authenticated_row(
                    database,
                    "INSERT INTO device_state (singletonId, activeUserId, updatedAt, revision, mac) "
                    "VALUES (1, ?1, ?2, ?3, ?4) ON CONFLICT(singletonId) DO UPDATE SET "
                    "activeUserId = excluded.activeUserId, updatedAt = excluded.updatedAt, "
                    "revision = excluded.revision, mac = excluded.mac",
                    row, keys)));
    return row.revision;
}

} // namespace

Result<DeviceState, CacheError> load_device_state(Database& database, const CachedDeviceKeys& keys) {
    const auto row = TRY(explain("Failed to load device_state: {}",
                                 read_authenticated_row<DeviceStateRow>(database, "WHERE singletonId = 1")));
    const auto floor = revision_floor();
    if (!row && !floor) {
        log::debug("[SecureState] No device_state row found — fresh device");
        return DeviceState();
    }
    // With a floor of 12, revision 11 is refused here even if its MAC is valid, while 12 or 13
    // goes on to the MAC check. No number is less than an empty optional, so without a floor the
    // MAC alone decides. A missing row gets this far only when there is a floor, so the
    // dereference below has a value.
    if (!row || row->record.revision < floor) {
        log::warn("[SecureState] device_state is older than revision {} this device wrote — tampered=true, "
                  "fail-closed",
                  *floor);
        return DeviceState{.tampered = true};
    }
    if (!verify(*row, keys)) {
        log::warn("[SecureState] Device state MAC verification FAILED — tampered=true, fail-closed");
        return DeviceState{.tampered = true};
    }
    log::debug("[SecureState] Device state MAC valid, active_user_id={}, revision={}",
               name_of(row->record.activeUserId), row->record.revision);
    return DeviceState{row->record.activeUserId};
}

Result<void, CacheError> upsert_device_state(Database& database, const CachedDeviceKeys& keys,
                                             const std::optional<std::string>& active_user_id,
                                             const Clock& clock) {
    // The row is written before the floor is raised. If raising fails, the row isn't below the
    // floor it was derived from and still loads. The other way round, a failed write would leave a
    // row below the floor, which counts as tampered with.
    const auto revision =
        TRY(write_device_state_row_after(revision_floor(), database, keys, active_user_id, clock));
    // Taking the larger value keeps the floor from sinking if it was raised after it was read
    // above.
    change_revision_floor("raised",
                          [&](auto& floor) { floor = std::max(revision, floor.value_or(revision)); });
    return {};
}

void forget_device_state() {
    // Without a floor, a missing row reads as a fresh device; a floor left behind would make it
    // count as tampered with.
    change_revision_floor("removed", [](auto& floor) { floor.reset(); });
}

} // namespace velith::cache
