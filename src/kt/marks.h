#pragma once

#include "cache/connection/database.h"
#include "kt/served_key.h"

// The user's word that they have compared a person's safety number. Marks travel between the user's devices,
// and the newer one wins; so a withdrawal is a mark too.
namespace velith::kt::safety {

struct SafetyMark {
    std::string person;
    std::optional<std::string> signingKey; // the one that was compared, in Base64
    bool verified = false;
    std::uint64_t updatedAt = 0; // in milliseconds since 1970

    // Whether this is the key that was compared.
    bool names(const crypto::PublicKey& signing_key) const;
};
BOOST_DESCRIBE_STRUCT(SafetyMark, (), (person, signingKey, verified, updatedAt))

// A row that doesn't decode counts as no mark.
Result<std::optional<SafetyMark>, CacheError> read_mark_in(cache::Database& database,
                                                           std::string_view account, std::string_view person);
// Sorted by person.
Result<std::vector<SafetyMark>, CacheError> read_marks_in(cache::Database& database,
                                                          std::string_view account);

// For what the user has just decided on this device. It is dated after the stored mark, even when that came
// from a device whose clock runs ahead.
Result<void, CacheError> store_own_mark_in(cache::Database& database, std::string_view account,
                                           SafetyMark mark);
// For marks from other devices. Gives how many were taken.
Result<std::uint32_t, CacheError> adopt_marks_in(cache::Database& database, std::string_view account,
                                                 const std::vector<SafetyMark>& marks, std::uint64_t now_ms);

// Once a person is verified, only a key from a key list that is signed with the compared signing key passes.
// A refusal is a text for the page.
Result<void, std::string> judge_marked_key(const std::optional<SafetyMark>& mark, const ServedPerson& person);

} // namespace velith::kt::safety
