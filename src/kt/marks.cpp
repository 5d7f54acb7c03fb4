/*
 * Keeps the marks that tell which signing key a user has compared with a person by safety number,
 * as short texts in the store's metadata. The user's own marks come in through store_own_mark_in
 * and batches of others through adopt_marks_in; both end in store_mark_in, which replaces a stored
 * mark only with a newer one. judge_marked_key refuses a served key that doesn't fit a verified
 * mark.
 */
#include "kt/marks.h"

#include "cache/store/metadata.h"
#include "crypto/decode_exact.h"
#include "kt/state.h"
#include "utils/log.h"
#include "utils/number.h"
#include "utils/text.h"

namespace velith::kt::safety {

namespace {

using cache::Database;

// Limits how far ahead an adopted mark may be dated. One from the far future would otherwise keep
// out every adopted mark with a real time.
constexpr std::uint64_t most_ms_ahead = 86'400'000;

template <class T>
Result<T, CacheError> explained(Result<T, cache::SqlError> result) {
    return cache::explain("safety number marks: {}", std::move(result));
}

// With an empty person this is the prefix that all marks of the account share, as read_marks_in
// uses it.
std::string mark_key(std::string_view account, std::string_view person) {
    return fmt::format("kt_verified:{}:{}", account, person);
}

// "1:KEY:TIME", or "0::TIME" for a withdrawal.
std::optional<SafetyMark> decode(std::string_view person, std::string_view value) {
    const auto parts = text::split(value, ':');
    if (person.empty() || parts.size() != 3 || (parts[0] != "0" && parts[0] != "1"))
        return std::nullopt;
    const auto time = text::read_number_after_plus<std::uint64_t>(parts[2]);
    if (!time)
        return std::nullopt;
    const auto key = parts[1].empty() ? std::nullopt : std::optional(std::string(parts[1]));
    return SafetyMark{std::string(person), key, parts[0] == "1", *time};
}

// False when the mark is malformed, or not newer than the stored one.
Result<bool, CacheError> store_mark_in(Database& database, std::string_view account, const SafetyMark& mark) {
    // A key must decode, and only a withdrawal may come without one.
    const bool key_fits = mark.signingKey
                              ? crypto::decode_exact<crypto::PublicKey>(*mark.signingKey).has_value()
                              : !mark.verified;
    if (!key_fits || mark.person.empty())
        return false;
    // An equal time loses too, so storing the same mark twice changes nothing.
    if (const auto stored = TRY(read_mark_in(database, account, mark.person));
        stored && stored->updatedAt >= mark.updatedAt)
        return false;
    // {:d} writes the flag as 1 or 0, the only forms that decode() takes.
    const auto value = fmt::format("{:d}:{}:{}", mark.verified, mark.signingKey.value_or(""), mark.updatedAt);
    TRY(explained(cache::write_metadata(database, mark_key(account, mark.person), value)));
    return true;
}

} // namespace

// A mark without a key equals no text, so it names no key.
bool SafetyMark::names(const crypto::PublicKey& signing_key) const {
    return signingKey == base64::encode(signing_key);
}

Result<std::optional<SafetyMark>, CacheError> read_mark_in(Database& database, std::string_view account,
                                                           std::string_view person) {
    const auto value = TRY(explained(cache::read_metadata(database, mark_key(account, person))));
    // A malformed value reads as if there were no mark, so the next valid mark overwrites it
    // whatever its time.
    return value ? decode(person, *value) : std::nullopt;
}

Result<std::vector<SafetyMark>, CacheError> read_marks_in(Database& database, std::string_view account) {
    const auto prefix = mark_key(account, "");
    std::vector<SafetyMark> marks;
    for (const auto& [key, value] : TRY(explained(cache::metadata_with_prefix(database, prefix))))
        if (auto mark = decode(std::string_view(key).substr(prefix.size()), value))
            marks.push_back(std::move(*mark));
    return marks;
}

Result<void, CacheError> store_own_mark_in(Database& database, std::string_view account, SafetyMark mark) {
    const auto stored = TRY(read_mark_in(database, account, mark.person));
    // The user's own choice must win even if the clock runs behind the stored mark: with 5,000
    // stored and 4,000 on the clock, it is stored with 5,001.
    if (stored)
        mark.updatedAt = std::max(mark.updatedAt, stored->updatedAt + 1);
    // If the stored time is the largest 64-bit number, adding 1 wraps to 0. store_mark_in then
    // declines the mark, and the user has to hear of it.
    if (!TRY(store_mark_in(database, account, mark)) && stored)
        return Fail(CacheError::Database("safety number marks: the stored mark can't be outdated"));
    return {};
}

// Counts only the marks that were stored. If a batch has two for one person, the newer one stays
// in whichever order they come. A mark about the account itself is passed over.
Result<std::uint32_t, CacheError> adopt_marks_in(Database& database, std::string_view account,
                                                 const std::vector<SafetyMark>& marks, std::uint64_t now_ms) {
    std::uint32_t adopted = 0;
    for (const auto& mark : marks)
        if (mark.person != account && mark.updatedAt <= now_ms + most_ms_ahead)
            adopted += TRY(store_mark_in(database, account, mark));
    return adopted;
}

Result<void, std::string> judge_marked_key(const std::optional<SafetyMark>& mark,
                                           const ServedPerson& person) {
    // Without a mark, or with a withdrawn one, the key passes here, and check_for_account leaves
    // it to the log.
    const char* reason =
        mark && mark->verified ? reason_to_refuse(person, mark->signingKey.value_or("")) : nullptr;
    if (!reason)
        return {};
    log::warn("[KT] refused the keys of {}, whose safety number was verified: {}", person.user_id, reason);
    return Fail(std::string(
        "You verified this person's safety number, and the key the server handed out is not the one you "
        "compared. Nothing was done with it. Compare their new safety number in the team's member list, then "
        "try again."));
}

} // namespace velith::kt::safety
