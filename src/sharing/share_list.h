#pragma once

#include "crypto/ed25519.h"
#include "utils/json_value.h"

// The owner's signed word on who has an entry, and under which content key:
//   {"v":1, "ownerId", "entryId", "seq", "generation", "ownerWrapHash",
//    "recipients":[{"invitationId", "userId", "addressHash"}]}
// A recipient is named by the hash of an address until their account is known. Lists are free JSON, so that
// what other programs put into them is carried along. Failures are texts for the page.
namespace velith::sharing {

struct SignedList {
    std::string list; // exactly as it was signed
    std::string signature;
};
BOOST_DESCRIBE_STRUCT(SignedList, (), (list, signature))

// Parses a list, which is always a JSON object.
Result<json::Value, std::string> parse_list(std::string_view text);
// Nothing when the member is missing or no text.
std::optional<std::string> field(const json::Value& object, std::string_view name);
std::optional<std::uint64_t> whole_field(const json::Value& object, std::string_view name);
// The number of the entry's content key, which rises with each new one.
Result<std::uint32_t, std::string> list_generation(const json::Value& list);
// The number of the list, which rises with each new one.
Result<std::uint64_t, std::string> list_seq(const json::Value& list);

// Null when the list's recipients are no array.
json::Array* recipients_of(json::Value& list);
bool names_recipient(const json::Value& list, std::string_view user_id);
void keep_live(json::Array& recipients, const std::vector<std::string>& live_invitation_ids);

// Writes the list as compact JSON, with the members of every object in the order of their keys, and signs it.
SignedList sign_edited_list(const crypto::SigningKey& key, json::Value list);

} // namespace velith::sharing
