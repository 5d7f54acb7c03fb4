/*
 * Reads, edits and signs share lists that are kept as free JSON. Text enters through parse_list,
 * which checks the format; the other functions then read single members or change the recipients
 * in place. sign_edited_list comes last, because a later edit would no longer match the signature.
 */
#include "sharing/share_list.h"

#include "crypto/sharing.h"
#include "utils/json_members.h"

#include <limits>

namespace velith::sharing {

namespace {

// Reads a number that leaves room for the next one: servers keep it in 32 signed bits.
Result<std::uint32_t, std::string> counter(const json::Value& list, std::string_view name,
                                           const char* refusal) {
    // A missing member and one that is no whole number both become 0, and so get the same refusal
    // as a real 0.
    const auto number = whole_field(list, name).value_or(0);
    // The highest number accepted is 2147483646, whose successor 2147483647 still fits into 32
    // signed bits.
    if (number == 0 || number >= std::numeric_limits<std::int32_t>::max())
        return Fail(refusal);
    return static_cast<std::uint32_t>(number);
}

} // namespace

Result<json::Value, std::string> parse_list(std::string_view text) {
    auto list = json::parse(text);
    if (!list)
        return Fail("Malformed share list");
    // A missing version is an empty optional, which differs from 1 and is refused too.
    if (whole_field(*list, "v") != 1u)
        return Fail("Unknown share list format");
    return list;
}

std::optional<std::string> field(const json::Value& object, std::string_view name) {
    return json::text_member(object, name);
}

std::optional<std::uint64_t> whole_field(const json::Value& object, std::string_view name) {
    const auto* member = object.find(name);
    return member ? member->whole() : std::nullopt;
}

Result<std::uint32_t, std::string> list_generation(const json::Value& list) {
    return counter(list, "generation", "A share list's generation is out of range");
}

Result<std::uint64_t, std::string> list_seq(const json::Value& list) {
    return counter(list, "seq", "A share list's number is out of range");
}

json::Array* recipients_of(json::Value& list) {
    // The object pointer is used unchecked, so the list must be one that parse_list accepted. The
    // result points into that list and must not outlive it.
    auto* recipients = list.object()->find("recipients");
    return recipients ? recipients->array() : nullptr;
}

bool names_recipient(const json::Value& list, std::string_view user_id) {
    const auto* recipients = list.find("recipients");
    // A recipient without a userId yields an empty optional, which equals no id.
    const auto is_named = [&](const json::Value& recipient) { return field(recipient, "userId") == user_id; };
    return recipients && recipients->array() && std::ranges::any_of(*recipients->array(), is_named);
}

void keep_live(json::Array& recipients, const std::vector<std::string>& live_invitation_ids) {
    std::erase_if(recipients, [&](const json::Value& recipient) {
        const auto id = field(recipient, "invitationId");
        // A recipient whose invitationId is missing or no text can't be matched with a live
        // invitation and is dropped.
        return !id || std::ranges::count(live_invitation_ids, *id) == 0;
    });
}

SignedList sign_edited_list(const crypto::SigningKey& key, json::Value list) {
    list.sort();
    // The text is written once and used for both the signature and the result, so the two can't
    // differ.
    const auto text = json::write(list);
    return {text, crypto::sign_share_list(key, text)};
}

} // namespace velith::sharing
