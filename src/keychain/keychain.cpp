/*
 * Holds one vault in memory behind a lock and writes each change through to the secret store.
 * Reads and changes both start at load_vault_inner, which fills the cache when it is empty.
 * Changes work on a copy, and store_vault_inner caches that copy only after the store has accepted
 * it, so a failed change leaves the cached vault as it was.
 */
#include "keychain/keychain.h"

#include "crypto/primitives.h"
#include "utils/base64.h"
#include "utils/guarded.h"
#include "utils/log.h"

#include <fmt/format.h>

namespace velith::keychain {

namespace {

constexpr char account[] = "vault";

struct Keychain {
    SecretStore store = secret_service();
    std::optional<std::string> service;
    std::optional<Vault> vault; // what the store holds; nothing before it was read

    std::string service_name() const { return service.value_or("com.velith.vault"); }
};

Guarded<Keychain>& shared() {
    static auto* keychain = new Guarded<Keychain>(Rank::keychain_document); // outlives the last thread
    return *keychain;
}

Result<Vault, std::string> load_vault_inner(Keychain& keychain) {
    if (!keychain.vault) {
        log::debug("[Keychain] Vault cache miss — reading from the secret store");
        const auto document = TRY(keychain.store.load(keychain.service_name(), account));
        // A store without a document gives an empty vault, which is cached too. A failed load or
        // parse caches nothing, so the next call reads the store again.
        keychain.vault = document ? TRY(Vault::parse(*document)) : Vault();
    }
    return *keychain.vault;
}

Result<void, std::string> store_vault_inner(Keychain& keychain, Vault vault) {
    // An empty vault is removed from the store instead of being written. The cache is cleared with
    // it, so the next read asks the store.
    if (vault.is_empty()) {
        TRY(keychain.store.remove(keychain.service_name(), account));
        keychain.vault.reset();
        return {};
    }
    TRY(keychain.store.store(keychain.service_name(), account, as_bytes(vault.text().view())));
    keychain.vault = std::move(vault);
    return {};
}

Result<crypto::SecureBytes, std::string> decode_seed(const SecureString& text) {
    auto seed = base64::decode<crypto::SecureBytes>(text.view());
    if (!seed)
        return Fail("Invalid device_seed base64: " + seed.error().display());
    if (seed->size() != 32)
        return Fail(fmt::format("Invalid device seed length: expected 32, got {}", seed->size()));
    return std::move(*seed);
}

} // namespace

void init_vault_service(std::string_view application_identifier) {
    constexpr std::string_view own = "com.morbask.velith";
    const auto keychain = shared().lock();
    if (keychain->service)
        return;
    // "com.morbask.velith.dev" becomes "com.velith.vault.dev", while "org.example" becomes
    // "org.example.vault".
    keychain->service = application_identifier.starts_with(own)
                            ? fmt::format("com.velith.vault{}", application_identifier.substr(own.size()))
                            : fmt::format("{}.vault", application_identifier);
}

Result<Vault, std::string> read_vault() {
    return load_vault_inner(*shared().lock());
}

Result<void, std::string> change_vault(const VaultChange& change) {
    const auto keychain = shared().lock();
    auto vault = TRY(load_vault_inner(*keychain));
    // Runs with the lock held and on the copy. If it fails, TRY returns before anything is stored.
    TRY(change(vault));
    vault.cleanup_empty_users();
    return store_vault_inner(*keychain, std::move(vault));
}

Result<crypto::SecureBytes, std::string> load_or_generate_device_seed() {
    const auto keychain = shared().lock();
    auto vault = TRY(load_vault_inner(*keychain));
    if (vault.device_seed)
        return decode_seed(*vault.device_seed);
    const auto seed = base64::encode<SecureString>(crypto::random_key());
    vault.device_seed = seed;
    vault.cleanup_empty_users();
    // The seed is handed out only once it is stored. Otherwise keys could be made from a seed that
    // is gone at the next start.
    TRY(store_vault_inner(*keychain, std::move(vault)));
    log::info("[Keychain] Generated new device seed");
    return decode_seed(seed);
}

void use_secret_store(SecretStore store) {
    *shared().lock() = {std::move(store)};
}

} // namespace velith::keychain
