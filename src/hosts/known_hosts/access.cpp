#include "hosts/known_hosts/access.h"

#include "utils/log.h"

namespace velith::ssh::known_hosts {

namespace {

// Whoever changes a file of known hosts holds this lock from reading it until it is written.
Guarded<std::monostate>& store_write() {
    static Guarded<std::monostate> lock(Rank::known_hosts_write);
    return lock;
}

// A file that can't be used counts as empty: the user is asked about every host key again.
KnownHosts or_none(Result<KnownHosts, crypto::SealedFileError> loaded) {
    if (loaded)
        return std::move(*loaded);
    log::warn("[KnownHosts] Ignoring unreadable store: {}", loaded.error().text);
    return {};
}

} // namespace

Result<KnownHostsAccess, std::string> KnownHostsAccess::for_connection(
    key_manager::KeyManagerState& keys, cache::encryption::DeviceKeySlot& device_keys,
    const std::filesystem::path& data_folder, std::uint64_t owner_epoch, const Clock& clock) {
    KnownHostsAccess access(keys, owner_epoch, clock);
    std::string user_id;
    {
        const auto manager = keys.lock();
        if (manager->owner_epoch() != owner_epoch)
            return Fail("The signed-in account changed; connect again");
        if (!manager->session())
            return access;
        user_id = manager->session()->user_id;
    }
    // Outside the lock: the keyring may ask the user.
    if (const auto device = cache::encryption::get_device_keys(device_keys))
        access.file_.emplace((*device)->known_hosts_root, data_folder, user_id);
    else
        log::warn("[KnownHosts] No device key; using the synced pins only");
    return access;
}

Result<void, std::string> KnownHostsAccess::ensure_owner() const {
    if (keys_->lock()->owner_epoch() != owner_epoch_)
        return Fail("The signed-in account changed; connection abandoned");
    return {};
}

Result<KnownHosts, std::string> KnownHostsAccess::current() const {
    TRY(ensure_owner());
    if (!file_)
        return KnownHosts{};
    const auto writing = store_write().lock();
    auto hosts = or_none(file_->load());
    TRY(ensure_owner());
    return hosts;
}

Result<void, UpdateError> KnownHostsAccess::update(const std::function<void(KnownHosts&)>& change) const {
    const auto owner = [&]() -> Result<void, UpdateError> {
        if (auto same = ensure_owner(); !same)
            return Fail(UpdateError{true, std::move(same).error()});
        return {};
    };
    const auto saved = [](Result<void, std::string> result) -> Result<void, UpdateError> {
        if (result)
            return {};
        log::error("[KnownHosts] Failed to save: {}", result.error());
        return Fail(UpdateError{false, std::move(result).error()});
    };

    TRY(owner());
    if (!file_)
        return {};
    const auto writing = store_write().lock();
    auto loaded = file_->load();
    // A file that can't be read now may be undamaged: saving over it would forget every trusted key.
    if (!loaded && loaded.error().kind == crypto::SealedFileError::Kind::not_read)
        return saved(Fail(std::move(loaded).error().text));
    const bool opened = loaded.has_value();
    auto hosts = or_none(std::move(loaded));
    const auto before = hosts;
    change(hosts);
    if (hosts == before)
        return {};
    TRY(owner());
    if (!opened)
        TRY(saved(file_->set_aside(*clock_)));
    return saved(file_->save(hosts));
}

} // namespace velith::ssh::known_hosts
