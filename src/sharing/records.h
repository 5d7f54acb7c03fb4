/*
 * Defines the records that cross between pages and the share commands, and describes their members
 * to Boost.Describe so that generic code can walk them. OwnedShare and ReceivedShare hold what
 * several inputs have in common, for one's own entries and for those of others. A content key
 * received through OpenReceivedInput comes back in OpenReceivedResult, and the page hands it in
 * again with LoadSharedInput. The flags at the end choose the inputs that refuse unknown members.
 */
#pragma once

#include "crypto/sharing.h"
#include "kt/served_key.h"
#include "sharing/share_list.h"

// What pages give to the commands for shares, and what they get. Keys, seals and nonces are Base64.
namespace velith::sharing {

struct SignShareListInput {
    std::string expectedUserId;
    std::string list;
    std::optional<SignedList> previous; // none for an entry's first list
};
// Generic code sees just the members named here. Whoever adds, renames or removes a field must
// change this list too, as for the other records below.
BOOST_DESCRIBE_STRUCT(SignShareListInput, (), (expectedUserId, list, previous))

struct NoteShareListInput {
    std::string expectedUserId;
    // The list travels as text beside its signature. A signature covers exact bytes, so parsing
    // the list and writing it again could make the signature fail.
    SignedList list;
};
BOOST_DESCRIBE_STRUCT(NoteShareListInput, (), (expectedUserId, list))

// An entry of one's own with its list, and the keys that it takes to seal it for others.
struct OwnedShare {
    std::string expectedUserId;
    std::string entryId;
    std::string entryType;
    // The key and its nonce belong together: decode_wrap takes such a pair and refuses it when
    // either half can't be decoded.
    std::string encryptedCek;
    std::string cekNonce;
    std::string ownerEncryptedPrivateKey;
    std::string ownerPrivateKeyNonce;
    // Text and signature must come from the same signing; a newer text with an older signature
    // doesn't verify.
    SignedList currentList;
    // As the argument of keep_live this decides who stays on the list. With "a" and "b" on the
    // list and only "b" here, "a" is dropped; an empty vector drops everybody.
    std::vector<std::string> liveInvitationIds; // those that the server still has
};
BOOST_DESCRIBE_STRUCT(OwnedShare, (),
                      (expectedUserId, entryId, entryType, encryptedCek, cekNonce, ownerEncryptedPrivateKey,
                       ownerPrivateKeyNonce, currentList, liveInvitationIds))

struct SealForRecipientInput : OwnedShare {
    std::string recipientUserId;
    std::string invitationId;
    std::string recipientEmail;
    std::string recipientPublicKey;
    // Optional, so that a missing key list can be told from an empty one. The same goes for the
    // lookup below.
    std::optional<crypto::SignedKeyList> recipientSignedKeyList;
    std::optional<kt::KeyTransparencyLookup> recipientKeyTransparency;
};
// The base has to be named in the second argument, or generic code would miss the members that
// come from OwnedShare, such as expectedUserId.
BOOST_DESCRIBE_STRUCT(SealForRecipientInput, (OwnedShare),
                      (recipientUserId, invitationId, recipientEmail, recipientPublicKey,
                       recipientSignedKeyList, recipientKeyTransparency))

struct SealForRecipientResult {
    // Zero means that nothing has been filled in, since list_generation accepts no number below 1.
    std::uint32_t generation = 0;
    std::string wrappedCek;
    std::string wrappedCekNonce;
    std::string recipientKeyHash;
    // The list together with its new signature. Both have to be passed on unchanged.
    SignedList shareList;
};
BOOST_DESCRIBE_STRUCT(SealForRecipientResult, (),
                      (generation, wrappedCek, wrappedCekNonce, recipientKeyHash, shareList))

struct RewrapRecipient {
    // RewrapWrap has a field of the same name, which ties a wrap to its recipient without relying
    // on the order of the two vectors.
    std::string shareId;
    std::string userId;
    std::string publicKey;
    std::optional<crypto::SignedKeyList> signedKeyList;
    std::optional<kt::KeyTransparencyLookup> keyTransparency;
};
BOOST_DESCRIBE_STRUCT(RewrapRecipient, (), (shareId, userId, publicKey, signedKeyList, keyTransparency))

// Here encryptedCek is the entry's new content key.
struct RewrapInput : OwnedShare {
    std::vector<RewrapRecipient> recipients;
};
BOOST_DESCRIBE_STRUCT(RewrapInput, (OwnedShare), (recipients))

struct RewrapWrap {
    std::string shareId;
    std::string wrappedCek;
    std::string wrappedCekNonce;
    std::string recipientKeyHash;
};
BOOST_DESCRIBE_STRUCT(RewrapWrap, (), (shareId, wrappedCek, wrappedCekNonce, recipientKeyHash))

struct RewrapResult {
    // Lets the receiver of the result notice that another change of key came first: if the entry
    // is no longer at this number, the wraps were made from an outdated state.
    std::uint32_t expectedGeneration = 0; // the number of the content key that is replaced
    std::vector<RewrapWrap> wraps;
    SignedList shareList;
};
BOOST_DESCRIBE_STRUCT(RewrapResult, (), (expectedGeneration, wraps, shareList))

// Somebody else's entry.
struct ReceivedShare {
    std::string expectedUserId;
    std::string ownerId;
    std::string entryId;
    std::string entryType;
    // Zero is the default and no valid generation, so a record in which it was never set can be
    // told from a real one.
    std::uint32_t generation = 0;
};
BOOST_DESCRIBE_STRUCT(ReceivedShare, (), (expectedUserId, ownerId, entryId, entryType, generation))

struct OpenReceivedInput : ReceivedShare {
    std::string wrappedCek;
    std::string wrappedCekNonce;
    std::string recipientEncryptedPrivateKey;
    std::string recipientPrivateKeyNonce;
    std::string ownerPublicKey;
    std::string ownerSigningPublicKey;
    std::optional<crypto::SignedKeyList> ownerSignedKeyList;
    std::optional<kt::KeyTransparencyLookup> ownerKeyTransparency;
    SignedList shareList;
    crypto::SignedEntryState entry;
};
BOOST_DESCRIBE_STRUCT(OpenReceivedInput, (ReceivedShare),
                      (wrappedCek, wrappedCekNonce, recipientEncryptedPrivateKey, recipientPrivateKeyNonce,
                       ownerPublicKey, ownerSigningPublicKey, ownerSignedKeyList, ownerKeyTransparency,
                       shareList, entry))

// The entry's content key, encrypted with the recipient's data key.
struct OpenReceivedResult {
    // The page gets the content key in encrypted form only, and needs the nonce with it to hand
    // the key in again.
    std::string encryptedCek;
    std::string cekNonce;
};
BOOST_DESCRIBE_STRUCT(OpenReceivedResult, (), (encryptedCek, cekNonce))

struct LoadSharedInput : ReceivedShare {
    std::string encryptedCek; // from OpenReceivedResult, as is the nonce
    std::string cekNonce;
    std::string encryptedPayload;
    std::string payloadNonce;
    std::string payloadAad;
    std::optional<std::string> personalWorkspaceId; // the owner's
};
BOOST_DESCRIBE_STRUCT(LoadSharedInput, (ReceivedShare),
                      (encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad,
                       personalWorkspaceId))

} // namespace velith::sharing

namespace velith::json {

// A specialization holds for exactly the type it names and isn't inherited. Setting it for
// OwnedShare or ReceivedShare would therefore do nothing for the inputs derived from them, and a
// new input needs its own line.
template <>
inline constexpr bool refuses_unknown<sharing::SignShareListInput> = true;
template <>
inline constexpr bool refuses_unknown<sharing::NoteShareListInput> = true;
template <>
inline constexpr bool refuses_unknown<sharing::SealForRecipientInput> = true;
// A recipient is a record inside RewrapInput, and the flag of the outer record doesn't extend to
// its type.
template <>
inline constexpr bool refuses_unknown<sharing::RewrapRecipient> = true;
template <>
inline constexpr bool refuses_unknown<sharing::RewrapInput> = true;
template <>
inline constexpr bool refuses_unknown<sharing::OpenReceivedInput> = true;
template <>
inline constexpr bool refuses_unknown<sharing::LoadSharedInput> = true;

} // namespace velith::json
