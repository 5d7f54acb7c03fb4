/*
 * Computes the number that two people compare, and answers a page's request for one. A request
 * passes through the signed key list, then the log, and only then is the user's own mark read to
 * set the status. What is wrong with the person's key becomes a refusal inside the answer, while a
 * failure to read the store fails the whole call.
 */
#include "kt/safety.h"

#include "crypto/primitives.h"
#include "kt/lookup.h"
#include "kt/marks.h"
#include "kt/state.h"
#include "utils/base64.h"

#include <limits>

namespace velith::kt::safety {

namespace {

constexpr char needs_two_accounts[] = "A safety number is between two accounts";

// The length in front shows where the id ends and the key begins. The id "ann" becomes 00 00 00
// 03, its three bytes, then the 32 bytes of the key.
Result<Bytes, std::string> encode_party(const Party& party) {
    if (party.user_id.empty())
        return Fail("A safety number needs both accounts' ids");
    if (party.user_id.size() > std::numeric_limits<std::uint32_t>::max())
        return Fail("The account id is too long");
    Bytes encoding;
    append_big_endian(encoding, static_cast<std::uint32_t>(party.user_id.size()));
    encoding.insert(encoding.end(), party.user_id.begin(), party.user_id.end());
    encoding.insert(encoding.end(), party.signing_key.begin(), party.signing_key.end());
    return encoding;
}

// `number` has its highest byte first.
std::string last_decimal_digits(crypto::Digest number, std::size_t count) {
    // Long division by ten, once for each digit from the right, with `number` becoming the
    // quotient. Bytes 01 02 (258) leave remainder 8 and quotient 00 19 (25), and the next round
    // gives 5. A quotient always fits its byte, since `value` is at most 9 * 256 + 255 = 2559.
    // Leading zeros stay.
    std::string digits(count, '0');
    for (auto digit = digits.rbegin(); digit != digits.rend(); ++digit) {
        unsigned remainder = 0;
        for (auto& byte : number) {
            const unsigned value = remainder << 8 | byte;
            byte = value / 10;
            remainder = value % 10;
        }
        *digit += remainder;
    }
    return digits;
}

SafetyStatus status_of(const std::optional<SafetyMark>& mark, const crypto::PublicKey& key) {
    // A withdrawn mark is the same as none, even if it names this key.
    if (!mark || !mark->verified)
        return SafetyStatus::unverified;
    return mark->names(key) ? SafetyStatus::verified : SafetyStatus::changed;
}

} // namespace

Result<std::string, std::string> safety_number(const Party& a, const Party& b) {
    if (a.user_id == b.user_id)
        return Fail(needs_two_accounts);
    std::array parties{TRY(encode_party(a)), TRY(encode_party(b))};
    // Sorting the encodings makes the result the same on both sides, whoever calls it with which
    // account first.
    std::ranges::sort(parties);
    std::string message = "velith-safety-number-v1";
    for (const auto& party : parties)
        message += as_text(party);
    return last_decimal_digits(crypto::sha256(as_bytes(message)), 60);
}

Result<SafetyNumberAnswer, std::string> answer_for(const Transparency& transparency, const Party& own,
                                                   const SafetyNumberRequest& request) {
    const auto& person = request.userId;
    if (person == own.user_id)
        return SafetyNumberRefused{person, needs_two_accounts};
    // Having no list is an outcome of its own, not a refusal.
    if (!request.signedKeyList)
        return SafetyNumberNoList{person};
    const auto listed = crypto::verify_signed_key_list(*request.signedKeyList, person);
    if (!listed)
        return SafetyNumberRefused{person, listed.error()};
    const auto& key = listed->signing_public_key;
    const auto key_text = base64::encode(key);
    // The key handed over is the one just taken from the list, so this tests whether the log backs
    // that list.
    const auto verdict = lookup::check_against_log(
        transparency, std::string(own.user_id),
        {person, {ServedKey::Kind::signing, key_text}, request.signedKeyList, request.keyTransparency});
    if (!verdict)
        return SafetyNumberRefused{person, verdict.error()};
    // Read after the key has passed, so a status is given only for a key that the list and the log
    // support.
    const auto mark = TRY(cache::in_store(transparency.device, read_mark_in, own.user_id, person));
    return SafetyNumberReady{person, TRY(safety_number(own, {person, key})), key_text, status_of(mark, key)};
}

} // namespace velith::kt::safety
