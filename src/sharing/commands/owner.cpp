// The owner's side of a share. Only the owner's own signed list decides who gets a key.
#include "sharing/commands/commands.h"
#include "sharing/floors.h"
#include "sharing/keys.h"
#include "sharing/records.h"
#include "utils/base64.h"
#include "utils/log.h"

namespace velith::sharing {

namespace {

using cache::DeviceCache;
using key_manager::KeyManagerState;
using KeyKind = kt::ServedKey::Kind;
using Text = std::string;

// The signature is checked over the list's exact text before that is parsed, and against the
// account's own key, not one from the input. So the callers read fields only from a list that this
// account has signed.
Result<json::Value, Refusal> read_own_list(const OwnKeys& own, const SignedList& list,
                                           const char* refusal = "The share list is not this account's") {
    if (!crypto::verify_share_list(base64::encode(own.signing.public_key()), list.list, list.signature))
        return Fail(refusal);
    return parse_list(list.list);
}

// A list without an ownerId is refused too, as a missing field equals no id.
Result<void, Refusal> require_owner(const json::Value& list, const Text& user_id) {
    if (field(list, "ownerId") != user_id)
        return Fail("A share list of another account");
    return {};
}

Result<Text, Refusal> entry_of(const json::Value& list) {
    if (auto entry_id = field(list, "entryId"))
        return std::move(*entry_id);
    return Fail("A share list names its entry");
}

// A list that names no wrap is not a failure; there is just nothing to remember. share_sign_list
// relies on this when it has no previous list and passes an empty value.
Result<void, Refusal> remember_wrap_of(DeviceCache& device, const Text& owner_id, const Text& entry_id,
                                       const json::Value& list) {
    if (const auto hash = field(list, "ownerWrapHash"))
        return remember_listed_wrap(device, {owner_id, entry_id, *hash});
    return {};
}

// Signs the list exactly as the page has written it.
Result<SignedList, Refusal> share_sign_list(KeyManagerState& account, DeviceCache& device,
                                            const SignShareListInput& input) {
    const auto& owner_id = input.expectedUserId;
    const auto own = TRY(own_keys(account, owner_id));
    const auto list = TRY(parse_list(input.list));
    TRY(require_owner(list, owner_id));
    const auto seq = TRY(list_seq(list));
    json::Value previous;
    if (input.previous) {
        previous = TRY(read_own_list(own, *input.previous, "The previous share list is not this account's"));
        // Both lists must be of the same entry, with numbers one apart: after a previous list with
        // seq 4, only one with seq 5 is signed.
        if (field(previous, "entryId") != field(list, "entryId") || TRY(list_seq(previous)) + 1 != seq)
            return Fail("The share list does not follow the previous one");
    }
    const auto entry_id = TRY(entry_of(list));
    // The floor is checked against the number before the new one. With a new list of seq 5 that is
    // 4, the same value that share_seal_for_recipient and share_rewrap check when they turn a list
    // of seq 4 into one of seq 5.
    TRY(check_list_floor(device, owner_id, entry_id, seq - 1));
    // The wraps of both lists are recorded before the signature is made, so share_rewrap can later
    // tell that these keys were shared. If recording fails, no signed list is given out.
    TRY(remember_wrap_of(device, owner_id, entry_id, list));
    TRY(remember_wrap_of(device, owner_id, entry_id, previous));
    return SignedList{input.list, crypto::sign_share_list(own.signing, input.list)};
}

// Records the number of a list that the server has accepted. The number of a refused list is never recorded,
// since that would bar the next try.
Result<void, Refusal> share_note_list(KeyManagerState& account, DeviceCache& device,
                                      const NoteShareListInput& input) {
    const auto own = TRY(own_keys(account, input.expectedUserId));
    // Only a list with this account's signature may move the recorded number; otherwise a made-up
    // list with a high seq could bar the real ones that follow.
    const auto list = TRY(read_own_list(own, input.list));
    TRY(require_owner(list, input.expectedUserId));
    const auto entry_id = TRY(entry_of(list));
    const auto seq = whole_field(list, "seq");
    if (!seq)
        return Fail("A share list has a number");
    return kt::state::raise_number(device, TRY(list_seq_key(input.expectedUserId, entry_id)), *seq);
}

// The signature alone isn't enough here: the account also signs lists of its other entries, and
// one of those would bring the wrong recipients and numbers. So the owner and the entry are
// compared with the request as well.
Result<json::Value, Refusal> current_list(const OwnKeys& own, const OwnedShare& share) {
    auto list = TRY(read_own_list(own, share.currentList));
    if (field(list, "ownerId") != share.expectedUserId || field(list, "entryId") != share.entryId)
        return Fail("The share list names another entry");
    return list;
}

Result<crypto::SecureBytes, Refusal> content_key(const OwnKeys& own, const OwnedShare& share) {
    const auto wrap = TRY(decode_wrap(share.encryptedCek, share.cekNonce));
    return crypto::unwrap_personal_cek(wrap.sealed, wrap.nonce, own.dek.as_array(), share.entryId);
}

// The two user ids, the entry's id and type, the hash of the recipient's key and the generation
// are sealed along with the key. take_over_key in recipient.cpp puts together the same six values
// to open it, so a change here needs the same change there.
Result<crypto::SealedShare, Refusal> seal(const OwnKeys& own, const OwnedShare& share,
                                          const crypto::SecureBytes& cek, const kt::ServedPerson& recipient,
                                          std::uint32_t generation) {
    const auto key_hash = TRY(crypto::recipient_key_hash(recipient.key.key));
    return crypto::seal_for_recipient(
        cek.as_array(), {share.ownerEncryptedPrivateKey, share.ownerPrivateKeyNonce, own.dek.as_array()},
        recipient.key.key,
        {share.expectedUserId, recipient.user_id, share.entryId, share.entryType, key_hash, generation});
}

// From now on the invitation names the person's account, and no longer their address.
Result<void, Refusal> name_recipient(json::Value& list, const SealForRecipientInput& input) {
    auto* recipients = recipients_of(list);
    if (!recipients)
        return Fail("Malformed share list");
    // This comes before the search, so a person is found only among the recipients that keep_live
    // has left in the list.
    keep_live(*recipients, input.liveInvitationIds);
    const auto address = crypto::address_hash(input.recipientEmail);
    // The invitation id must match in either case. A recipient without a userId is found by the
    // address hash. Once the lines below have set the userId and cleared the hash, the same
    // invitation is found by the userId, so sealing once more for the same person works, while
    // another account can't take the invitation over.
    const auto found = std::ranges::find_if(*recipients, [&](const json::Value& recipient) {
        const auto* user = recipient.find("userId");
        return field(recipient, "invitationId") == input.invitationId &&
               (user && !user->is_null() ? field(recipient, "userId") == input.recipientUserId
                                         : field(recipient, "addressHash") == address);
    });
    if (found == recipients->end())
        return Fail("The owner's share list does not name this person");
    (*found->object())["userId"] = input.recipientUserId;
    (*found->object())["addressHash"] = nullptr;
    return {};
}

// Gives one more person the content key that is in use already. So the generation stays and only
// seq goes up: a list with generation 2 and seq 4 comes back with generation 2 and seq 5. The
// edits are made in a local copy, which is signed last; a failure at any step before that gives
// out neither a wrap nor a list.
Result<SealForRecipientResult, Refusal> share_seal_for_recipient(KeyManagerState& account,
                                                                 kt::Transparency& transparency,
                                                                 const SealForRecipientInput& input) {
    const auto& owner_id = input.expectedUserId;
    const auto own = TRY(own_keys(account, owner_id));
    auto list = TRY(current_list(own, input));
    // The wrapped key from the input must be the one that the signed list names. A new content key
    // has to go through share_rewrap, which raises the generation.
    if (field(list, "ownerWrapHash") != crypto::owner_wrap_hash(input.encryptedCek, input.cekNonce))
        return Fail("The share list names another key of the entry");
    const auto generation = TRY(list_generation(list));
    const auto seq = TRY(list_seq(list));
    TRY(check_list_floor(transparency.device, owner_id, input.entryId, seq));
    TRY(remember_wrap_of(transparency.device, owner_id, input.entryId, list));
    TRY(name_recipient(list, input));
    (*list.object())["seq"] = seq + 1;

    const kt::ServedPerson recipient{input.recipientUserId,
                                     {KeyKind::agreement, input.recipientPublicKey},
                                     input.recipientSignedKeyList,
                                     input.recipientKeyTransparency};
    // An unconfirmed key ends the command here, as the wrap is for this one person.
    // seal_for_listed skips such a person instead.
    TRY(confirm_key(transparency, owner_id, recipient));
    // own was read at the start, and the account may have changed while the recipient's key was
    // being confirmed. The lock is held for this statement only, not while the key is sealed.
    TRY(account.lock()->require_user(owner_id));
    const auto cek = TRY(content_key(own, input));
    const auto sealed = TRY(seal(own, input, cek, recipient, generation));
    return SealForRecipientResult{generation, sealed.wrappedCek, sealed.wrappedCekNonce,
                                  sealed.recipientKeyHash, sign_edited_list(own.signing, std::move(list))};
}

// Seals the entry's new content key for the recipients in the list. A recipient whose own key can't be
// confirmed is left out: if that were a failure, the old content key would stay in use for all.
Result<std::vector<RewrapWrap>, Refusal> seal_for_listed(const kt::Transparency& transparency,
                                                         const OwnKeys& own, const RewrapInput& input,
                                                         const json::Value& list, std::uint32_t generation) {
    const auto cek = TRY(content_key(own, input));
    std::vector<RewrapWrap> wraps;
    for (const auto& served : input.recipients) {
        // The signed list decides, not the recipients in the input: someone the list doesn't name
        // gets no wrap, and that is no failure.
        if (!names_recipient(list, served.userId))
            continue;
        const kt::ServedPerson recipient{served.userId,
                                         {KeyKind::agreement, served.publicKey},
                                         served.signedKeyList,
                                         served.keyTransparency};
        // The person stays in the list and only the wrap is missing, so there can be fewer wraps
        // than listed recipients.
        if (!confirm_key(transparency, input.expectedUserId, recipient)) {
            log::warn("[Sharing] share_rewrap: a recipient's key is not confirmed now; it waits");
            continue;
        }
        // Unlike an unconfirmed key, a failure to seal ends the whole rewrap.
        const auto sealed = TRY(seal(own, input, cek, recipient, generation));
        wraps.push_back({served.shareId, sealed.wrappedCek, sealed.wrappedCekNonce, sealed.recipientKeyHash});
    }
    return wraps;
}

// Moves a share on to a new content key. The input brings the new key's wrap together with the
// current list, which still names the old one. For a list with generation 2 and seq 7, the wraps
// are sealed for generation 3, and the list is signed with generation 3, seq 8 and the hash of the
// new wrap.
Result<RewrapResult, Refusal> share_rewrap(KeyManagerState& account, kt::Transparency& transparency,
                                           const RewrapInput& input) {
    auto& device = transparency.device;
    const auto& owner_id = input.expectedUserId;
    const auto own = TRY(own_keys(account, owner_id));
    auto list = TRY(current_list(own, input));
    const auto seq = TRY(list_seq(list));
    TRY(check_list_floor(device, owner_id, input.entryId, seq));
    const auto generation = TRY(list_generation(list));
    const auto hash = crypto::owner_wrap_hash(input.encryptedCek, input.cekNonce);
    const ListedWrap new_wrap{owner_id, input.entryId, hash};
    // A key that was shared before may be known to people who have since been removed from the
    // list, so it can't serve as the new one. The current list covers the key in use, and the
    // device's record covers earlier ones.
    if (field(list, "ownerWrapHash") == hash || TRY(wrap_was_listed(device, new_wrap)))
        return Fail("This key of the entry was shared before; it is not wrapped again");
    // The key that is being replaced is recorded too, so that a later rewrap can't return to it.
    TRY(remember_wrap_of(device, owner_id, input.entryId, list));

    if (auto* recipients = recipients_of(list))
        keep_live(*recipients, input.liveInvitationIds);
    // The generation given here must equal the one written into the list below. The recipient's
    // side compares its generation with the list's and also needs it to open the wrap.
    auto wraps = TRY(seal_for_listed(transparency, own, input, list, generation + 1));
    // The account is checked again after the recipients' keys were confirmed, and before the new
    // wrap is recorded and the list signed.
    TRY(account.lock()->require_user(owner_id));
    auto& members = *list.object();
    members["generation"] = generation + 1;
    members["seq"] = seq + 1;
    members["ownerWrapHash"] = hash;
    // The content key counts as shared from now on: the server may pass it to the recipients, and yet answer
    // that it has refused the change.
    TRY(remember_listed_wrap(device, new_wrap));
    return RewrapResult{generation, std::move(wraps), sign_edited_list(own.signing, std::move(list))};
}

} // namespace

// The first two commands confirm nobody's key and need only the device's cache. The two that seal
// take kt::Transparency, which confirm_key works with and which holds the device's cache as well.
void register_owner_commands(shell::Commands& commands) {
    commands.add("share_sign_list", share_sign_list);
    commands.add("share_note_list", share_note_list);
    commands.add("share_seal_for_recipient", share_seal_for_recipient);
    commands.add("share_rewrap", share_rewrap);
}

} // namespace velith::sharing
