// The recipient's side of a share.
#include "crypto/agreement.h"
#include "crypto/envelope.h"
#include "hosts/manager.h"
#include "hosts/payload.h"
#include "sharing/commands/commands.h"
#include "sharing/floors.h"
#include "sharing/keys.h"
#include "sharing/records.h"
#include "utils/base64.h"
#include "utils/json_untagged.h"
#include "utils/map_error.h"
#include "vault/entries/manager.h"

namespace velith::sharing {

namespace {

using key_manager::KeyManagerState;
using KeyKind = kt::ServedKey::Kind;

// The account's data key, and the owner epoch read under the same lock. The pair belongs together:
// share_load_entry passes the epoch on with what it has opened with the key.
struct DataKey {
    crypto::SecureBytes dek;
    std::uint64_t epoch;
};

// The user is checked before the session is read, under one lock, so the key is that of the
// expected account. The lock ends on return, and the callers decrypt without holding it.
Result<DataKey, Refusal> data_key_of(KeyManagerState& account, const std::string& user_id) {
    const auto keys = account.lock();
    TRY(keys->require_user(user_id));
    return DataKey{keys->session()->dek, keys->owner_epoch()};
}

// Checks that the owner has signed a list that names this account and this content key, and has signed this
// state of the entry.
Result<void, Refusal> verify_owners_word(const OpenReceivedInput& input) {
    const auto& signing_key = input.ownerSigningPublicKey;
    // This proves no more than that the holder of signing_key signed the list. share_open_received
    // must therefore have confirmed that the key is the owner's before it calls this.
    if (!crypto::verify_share_list(signing_key, input.shareList.list, input.shareList.signature))
        return Fail("The share list is not the owner's");
    const auto list = TRY(parse_list(input.shareList.list));
    // A missing field counts as a mismatch. The generation must be equal, not just high enough: a
    // wrap of generation 2 is refused with a list of generation 3.
    if (field(list, "ownerId") != input.ownerId || field(list, "entryId") != input.entryId ||
        whole_field(list, "generation") != input.generation || !names_recipient(list, input.expectedUserId))
        return Fail("The owner's share list does not name this account");
    const auto& entry = input.entry;
    // The list names the content key's wrap by its hash, which ties the list to this entry's key.
    // The entry's own signature is checked after it.
    if (field(list, "ownerWrapHash") != crypto::owner_wrap_hash(entry.encryptedCek, entry.cekNonce))
        return Fail("The shared entry is not the one the owner's list names");
    if (entry.entryId != input.entryId || !crypto::verify_entry_signature(signing_key, input.ownerId, entry))
        return Fail("The shared entry is not signed by its owner");
    return {};
}

// Opens the content key that the owner has sealed for this account and wraps it again under the
// account's own data key. From then on open_payload needs neither the agreement key nor the
// owner's keys.
Result<crypto::CekWrapResult, CryptoError> take_over_key(const OpenReceivedInput& input,
                                                         crypto::KeyView dek) {
    const crypto::OwnAgreementKey own{input.recipientEncryptedPrivateKey, input.recipientPrivateKeyNonce,
                                      dek};
    // The public key is computed from the private key that was just opened, not taken from the
    // input. Its hash is one of the values the owner sealed with, so a wrap made for another key
    // doesn't open.
    const auto public_key = crypto::x25519_public_key(TRY(own.open()).as_array());
    const auto key_hash = TRY(crypto::recipient_key_hash(base64::encode(public_key)));
    const auto cek = TRY(crypto::open_from_owner(
        input.wrappedCek, input.wrappedCekNonce, own, input.ownerPublicKey,
        {input.ownerId, input.expectedUserId, input.entryId, input.entryType, key_hash, input.generation}));
    const auto& entry = input.entry;
    // The new wrap is bound to the entry's payload, nonce and additional data, and to the
    // generation. open_payload hashes the same three fields, so once the owner changes the entry,
    // share_open_received has to run again.
    const auto state =
        crypto::shared_state_hash(entry.encryptedPayload, entry.payloadNonce, entry.payloadAad);
    return crypto::wrap_received_cek(cek.as_array(), dek,
                                     {input.ownerId, input.entryId, input.generation, state});
}

Result<OpenReceivedResult, Refusal> share_open_received(KeyManagerState& account,
                                                        kt::Transparency& transparency,
                                                        const OpenReceivedInput& input) {
    // The floor is the highest generation this account has opened for this owner and entry. If
    // that is 3, then 3 opens again and 2 is refused.
    const auto floor = TRY(generation_key(input.expectedUserId, input.ownerId, input.entryId));
    if (input.generation < TRY(kt::state::read_number(transparency.device, floor)))
        return Fail("An older key of a shared entry than this account saw");
    // Both of the owner's keys are needed: the signing key vouches for the list and the entry, and
    // the agreement key opens the wrap. Both are confirmed before either is used.
    for (const kt::ServedKey key : {kt::ServedKey{KeyKind::agreement, input.ownerPublicKey},
                                    kt::ServedKey{KeyKind::signing, input.ownerSigningPublicKey}})
        TRY(confirm_key(transparency, input.expectedUserId,
                        {input.ownerId, key, input.ownerSignedKeyList, input.ownerKeyTransparency}));
    TRY(verify_owners_word(input));
    const auto key = TRY(data_key_of(account, input.expectedUserId));
    const auto wrap = TRY(take_over_key(input, key.dek.as_array()));
    // The floor rises only after the key has been opened. If a failed try raised it, a wrong, high
    // generation would shut out the real ones.
    TRY(kt::state::raise_number(transparency.device, floor, input.generation));
    return OpenReceivedResult{base64::encode(wrap.sealed), base64::encode(wrap.nonce)};
}

// Holds the metadata of a host or of a vault entry. The JSON has no tag that says which, but the
// caller has named the entry's type itself.
struct SharedMetadata : json::Untagged<hosts::SshHostMetadata, vault::EntryMetadata> {
    using Untagged::Untagged;
};

// Turns a VaultError into its display text, so that the refusal says why a payload couldn't be
// read.
template <class T>
Result<T, std::string> with_detail(Result<T, VaultError> result) {
    return map_error(std::move(result), &VaultError::display);
}

Result<crypto::SecureBytes, Refusal> open_payload(const LoadSharedInput& input, crypto::KeyView dek) {
    const auto wrap = TRY(decode_wrap(input.encryptedCek, input.cekNonce));
    // These must be the same fields that take_over_key hashed, or the wrap doesn't open.
    const auto state =
        crypto::shared_state_hash(input.encryptedPayload, input.payloadNonce, input.payloadAad);
    const auto cek =
        TRY(crypto::unwrap_received_cek(wrap, dek, {input.ownerId, input.entryId, input.generation, state}));
    const vault::EncryptedRecord record{.id = input.entryId,
                                        .encryptedPayload = input.encryptedPayload,
                                        .payloadNonce = input.payloadNonce,
                                        .payloadAad = input.payloadAad,
                                        .personalWorkspaceId = input.personalWorkspaceId};
    return with_detail(vault::decrypt_shared_payload(record, input.ownerId, cek));
}

// Loads a shared record as if it were a team's, so that it never passes for one's own. Its owner chooses its
// id, and must not replace another loaded record by it: so the check and the loading happen under one lock.
Result<SharedMetadata, Refusal> share_load_entry(KeyManagerState& account, hosts::HostManagerState& hosts,
                                                 vault::VaultManagerState& vault,
                                                 const LoadSharedInput& input) {
    constexpr char id_is_taken[] = "An entry with this id is already loaded from another vault";
    const auto key = TRY(data_key_of(account, input.expectedUserId));
    const auto payload = TRY(open_payload(input, key.dek.as_array()));
    // Marks where the record comes from: for the owner id "u7" it is "shared:u7". A loaded record
    // with the same mark may be replaced by a newer state; one with any other mark keeps its id.
    const auto source = "shared:" + input.ownerId;
    if (input.entryType == "host") {
        const auto manager = hosts.lock();
        if (const auto* loaded = manager->find(input.entryId); loaded && loaded->teamId != source)
            return Fail(id_is_taken);
        auto host = TRY(with_detail(hosts::parse_ssh_host_payload(as_text(payload))));
        // Set after parsing, so it overwrites any teamId that the owner's payload may carry. The
        // metadata is built after this, to show the mark, and before the host is moved away.
        host.teamId = source;
        auto metadata = host.to_metadata(input.entryId);
        TRY(manager->load_host_for_owner(key.epoch, input.entryId, std::move(host)));
        return SharedMetadata(std::move(metadata));
    }
    const auto manager = vault.lock();
    if (const auto* loaded = manager->find(input.entryId); loaded && loaded->scope != source)
        return Fail(id_is_taken);
    // Whatever isn't a host comes this way, so an unknown kind is refused here, before its payload
    // is parsed.
    if (input.entryType != "ssh-key" && input.entryType != "identity")
        return Fail("Not an entry kind that is shared");
    auto entry = TRY(with_detail(vault::parse_vault_payload(as_text(payload))));
    // Built before the entry is moved into the manager, since it can't be read from here
    // afterwards.
    auto metadata = vault::build_entry_metadata(input.entryId, entry);
    TRY(manager->load_entry_for_owner(key.epoch, source, input.entryId, std::move(entry)));
    return SharedMetadata(std::move(metadata));
}

} // namespace

// share_open_received comes first for an entry: its result is the wrapped key and nonce that
// share_load_entry takes as encryptedCek and cekNonce.
void register_recipient_commands(shell::Commands& commands) {
    commands.add("share_open_received", share_open_received);
    commands.add("share_load_entry", share_load_entry);
}

} // namespace velith::sharing
