/*
 * Converts local vault records to and from rows of base64 text with a sealed display name, and
 * runs the database operations on them. Reading goes through from_stored, which checks the row's
 * MAC before it decodes a field; writing goes through to_stored, after which
 * write_authenticated_row computes a new MAC. A change to an existing vault runs as load,
 * callback, update inside modify, with replace_wrap as a step a callback can use. No state is kept
 * between calls: the caller passes in the database and the device keys.
 */
#include "cache/local_vault/local_vault.h"

#include "cache/connection/checkpoint.h"
#include "cache/row_mac/row_kinds.h"
#include "utils/base64.h"
#include "utils/log.h"

namespace velith::cache::local_vault {

namespace {

// The additional data for sealing and opening the name. It holds the user id, so a ciphertext
// copied into another account's row doesn't open there.
std::string display_name_binding(const std::string& user_id) {
    return std::string(labels::vault_display_name) + user_id;
}

CacheError invalid(std::string_view field) {
    return CacheError::Corruption(fmt::format("Local vault record has an invalid {}", field));
}

Result<Bytes, CacheError> decode(const std::string& text, std::string_view field) {
    auto bytes = base64::decode(text);
    if (!bytes)
        return Fail(invalid(field));
    return std::move(*bytes);
}

// Text that decodes well but to a length that doesn't fit Array gives the same error as text that
// isn't base64.
template <class Array>
Result<Array, CacheError> decode_array(const std::string& text, std::string_view field) {
    const auto bytes = crypto::as_fixed<Array>(TRY(decode(text, field)));
    if (!bytes)
        return Fail(invalid(field));
    return *bytes;
}

template <class Narrow>
Result<Narrow, CacheError> narrow(std::int64_t number, std::string_view field) {
    // Without this check the cast would wrap: as a std::uint32_t, 4294967296 would become 0 and -1
    // would become 4294967295.
    if (!std::in_range<Narrow>(number))
        return Fail(invalid(field));
    return static_cast<Narrow>(number);
}

Result<std::optional<std::string>, CacheError> open_display_name(const LocalVaultRow& row,
                                                                 const CachedDeviceKeys& keys) {
    // Ciphertext and nonce are either both there or both absent. One alone is corruption, not a
    // vault without a name.
    if (row.displayNameCiphertext.has_value() != row.displayNameNonce.has_value())
        return Fail(invalid("display name"));
    if (!row.displayNameCiphertext)
        return std::nullopt;
    return open_text(keys.text_key.as_array(), display_name_binding(row.userId),
                     {*row.displayNameCiphertext, *row.displayNameNonce});
}

// The row of a vault without a password has neither a salt nor a cost.
Result<crypto::LocalVaultWrap, CacheError> read_wrap(const LocalVaultRow& row) {
    crypto::PasswordWrap wrap;
    wrap.sealed = TRY(decode(row.encryptedDek, "wrapped key"));
    wrap.nonce = TRY(decode_array<crypto::Nonce>(row.dekNonce, "key nonce"));
    // One nonzero number is enough to count as a cost.
    const bool has_cost = row.kdfMemoryKib != 0 || row.kdfIterations != 0 || row.kdfParallelism != 0;
    // True in the two mixed cases: an empty salt with a cost, or a salt with all three numbers 0.
    // So a password vault that lost its salt isn't taken for one without a password.
    if (row.kdfSalt.empty() == has_cost)
        return Fail(invalid("key derivation"));
    // Only the sealed key and its nonce are filled in by now, and a device wrap needs no more than
    // these.
    if (!has_cost)
        return crypto::DeviceWrap(std::move(wrap));
    wrap.salt = TRY(decode_array<crypto::Salt>(row.kdfSalt, "salt"));
    wrap.cost.memoryKb = TRY(narrow<std::uint32_t>(row.kdfMemoryKib, "memory cost"));
    wrap.cost.iterations = TRY(narrow<std::uint32_t>(row.kdfIterations, "iteration count"));
    wrap.cost.parallelism = TRY(narrow<std::uint32_t>(row.kdfParallelism, "parallelism"));
    return wrap;
}

Result<LocalVaultRecord, CacheError> from_stored(const AuthenticatedRow<LocalVaultRow>& stored,
                                                 const CachedDeviceKeys& keys) {
    // Has to stay first: the steps below decrypt and decode fields that count for nothing until
    // the MAC is verified.
    TRY(verify(stored, keys));
    const LocalVaultRow& row = stored.record;
    LocalVaultRecord record;
    record.userId = row.userId;
    record.displayName = TRY(open_display_name(row, keys));
    record.wrap = TRY(read_wrap(row));
    record.dekVersion = TRY(narrow<std::int32_t>(row.dekVersion, "key version"));
    record.recoveryBlob = TRY(decode(row.recoveryBlob, "recovery blob"));
    record.recoveryNonce = TRY(decode_array<crypto::Nonce>(row.recoveryNonce, "recovery nonce"));
    record.recoveryConfirmed = row.recoveryConfirmed;
    // The signing keys stay in their stored text form in both directions, so a malformed one isn't
    // noticed here.
    record.signing = {row.signingPublicKey, row.encryptedSigningKey, row.signingKeyNonce};
    record.createdAt = row.createdAt;
    record.updatedAt = row.updatedAt;
    return record;
}

// The reverse of from_stored. The MAC isn't part of the result, as write_authenticated_row
// computes it over the finished row.
Result<LocalVaultRow, CacheError> to_stored(const LocalVaultRecord& record, const CachedDeviceKeys& keys) {
    LocalVaultRow row;
    row.userId = record.userId;
    if (record.displayName) {
        auto sealed = TRY(
            seal_text(keys.text_key.as_array(), display_name_binding(record.userId), *record.displayName));
        row.displayNameCiphertext = std::move(sealed.ciphertext);
        row.displayNameNonce = std::move(sealed.nonce);
    }
    // Both kinds of wrap share this base. The lambda names its return type because the two
    // branches would otherwise deduce different types, which std::visit rejects. The reference
    // points into the record, so nothing is copied.
    const crypto::CekWrapResult& wrap =
        std::visit([](const auto& kind) -> const crypto::CekWrapResult& { return kind; }, record.wrap);
    row.encryptedDek = base64::encode(wrap.sealed);
    row.dekNonce = base64::encode(wrap.nonce);
    // For a device wrap the salt stays empty and the costs stay 0, which is how read_wrap
    // recognizes it later.
    if (const auto* password = std::get_if<crypto::PasswordWrap>(&record.wrap)) {
        row.kdfSalt = base64::encode(password->salt);
        row.kdfMemoryKib = password->cost.memoryKb;
        row.kdfIterations = password->cost.iterations;
        row.kdfParallelism = password->cost.parallelism;
    }
    row.dekVersion = record.dekVersion;
    row.recoveryBlob = base64::encode(record.recoveryBlob);
    row.recoveryNonce = base64::encode(record.recoveryNonce);
    row.recoveryConfirmed = record.recoveryConfirmed;
    row.signingPublicKey = record.signing.public_key;
    row.encryptedSigningKey = record.signing.encrypted_private_key;
    row.signingKeyNonce = record.signing.private_key_nonce;
    row.createdAt = record.createdAt;
    row.updatedAt = record.updatedAt;
    return row;
}

} // namespace

Result<std::optional<LocalVaultRecord>, CacheError> load(Database& database, const CachedDeviceKeys& keys,
                                                         const std::string& user_id) {
    const auto row =
        TRY(explain("Failed to read the local vault: {}",
                    read_authenticated_row<LocalVaultRow>(database, "WHERE userId = ?1", user_id)));
    // A missing row is a success without a value; a row that fails its MAC or decoding is an
    // error. Callers must keep the two apart.
    if (!row)
        return std::nullopt;
    return from_stored(*row, keys);
}

Result<void, CacheError> insert(Database& database, const CachedDeviceKeys& keys,
                                const LocalVaultRecord& record) {
    // Uses the plain insert and not the upsert, which would overwrite the wrapped keys of an
    // existing vault.
    TRY(explain("Failed to store the local vault: {}",
                write_authenticated_row(database, row_sql<LocalVaultRow>().insert,
                                        TRY(to_stored(record, keys)), keys)));
    checkpoint(database);
    return {};
}

static Result<void, CacheError> update(Database& database, const CachedDeviceKeys& keys,
                                       const LocalVaultRecord& record) {
    // The inner TRY leaves the function at once, so an error from to_stored is returned as it is,
    // without this message.
    const auto changed = TRY(explain("Failed to update the local vault: {}",
                                     write_authenticated_row(database, row_sql<LocalVaultRow>().update,
                                                             TRY(to_stored(record, keys)), keys)));
    // An UPDATE that matches no row is no SQL error; only the count of 0 shows that the vault is
    // gone.
    if (!changed)
        return Fail(CacheError::InvalidState("No local vault for " + record.userId));
    checkpoint(database);
    return {};
}

// Errors of the database and refusals of the callback both come out as a Refusal. The returned
// record is the one changed in memory; it isn't read again.
Result<std::optional<LocalVaultRecord>, Refusal> modify(Database& database, const CachedDeviceKeys& keys,
                                                        const std::string& user_id, const Change& change,
                                                        std::int64_t now) {
    auto record = TRY(load(database, keys, user_id));
    if (!record)
        return std::nullopt;
    // The callback must leave userId alone, since update finds the row by it. The time is set
    // afterwards, so a value the callback gives updatedAt is overwritten.
    TRY(change(*record));
    record->updatedAt = now;
    TRY(update(database, keys, *record));
    return record;
}

Result<void, std::string> replace_wrap(LocalVaultRecord& record, const crypto::LocalVaultWrap& expected,
                                       crypto::LocalVaultWrap replacement) {
    // Compares the kind of wrap as well as its contents. If the caller expected a device wrap and
    // the vault has a password wrap by now, the replacement is refused and the record stays as it
    // was.
    if (record.wrap != expected)
        return Fail(
            std::string("The password of this account changed meanwhile. Try again with the current one."));
    record.wrap = std::move(replacement);
    return {};
}

Result<std::vector<LocalVaultSummary>, CacheError> list_with_keys(Database& database,
                                                                  const CachedDeviceKeys& keys) {
    std::vector<LocalVaultSummary> vaults;
    // If the query itself fails, the whole list fails. The user id settles the order of vaults
    // created in the same millisecond.
    for (const auto& row :
         TRY(explain("Failed to list local vaults: {}",
                     read_authenticated_rows<LocalVaultRow>(database, "ORDER BY createdAt, userId")))) {
        auto record = from_stored(row, keys);
        if (!record) {
            // The id comes from the stored row, because record holds only an error here.
            log::warn("[LocalVault] Skipping the local vault of {}: {}", row.record.userId,
                      record.error().display());
            continue;
        }
        vaults.push_back({record->userId, std::move(record->displayName),
                          std::holds_alternative<crypto::PasswordWrap>(record->wrap),
                          record->recoveryConfirmed, record->createdAt, record->updatedAt});
    }
    return vaults;
}

} // namespace velith::cache::local_vault
