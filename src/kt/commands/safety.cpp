/*
 * Answers requests for safety numbers and keeps the marks that say which people's numbers were
 * compared. A number is worked out from the account's own signing key and what the lookup gives
 * for the other person; marks are read from and written to the device cache under the user's id.
 * Each command notes the owner epoch at its start and checks it before it reports success, because
 * the account may change while the lock is free.
 */
#include "kt/safety.h"

#include "key_manager/same_owner.h"
#include "kt/commands/commands.h"
#include "kt/marks.h"
#include "kt/state.h"

namespace velith::kt {

namespace {

using namespace safety;
using cache::in_store;
using key_manager::ensure_same_owner;
using key_manager::KeyManagerState;
using key_manager::owner_epoch_of;
using Text = std::string;

// The signing key and the owner epoch are read under one lock, so that a later check of the epoch
// speaks for this very key.
struct OwnParty {
    Party party;
    std::uint64_t epoch;
};

// The account's own key comes from its vault, never from the server.
Result<OwnParty, Refusal> own_signing_key(KeyManagerState& account, const Text& user_id) {
    const auto keys = account.lock();
    return OwnParty{{user_id, TRY(keys->session_signing_key(user_id)).public_key()}, keys->owner_epoch()};
}

// One failed lookup refuses the whole list. The owner is checked once, after the last answer, so
// numbers made with the key of a former owner aren't handed out.
Result<std::vector<SafetyNumberAnswer>, Refusal>
km_safety_numbers(KeyManagerState& account, Transparency& transparency, const Text& user_id,
                  const std::vector<SafetyNumberRequest>& people) {
    const auto own = TRY(own_signing_key(account, user_id));
    std::vector<SafetyNumberAnswer> answers;
    for (const auto& person : people)
        answers.push_back(TRY(answer_for(transparency, own.party, person)));
    TRY(ensure_same_owner(account, own.epoch));
    return answers;
}

// Works the number out afresh instead of relying on what the page shows, and marks the person when
// both agree.
Result<SafetyNumberAnswer, Refusal> km_safety_number_verify(KeyManagerState& account,
                                                            Transparency& transparency, const Text& user_id,
                                                            const SafetyNumberRequest& person,
                                                            const Text& compared_number) {
    const auto own = TRY(own_signing_key(account, user_id));
    auto answer = TRY(answer_for(transparency, own.party, person));
    auto* ready = std::get_if<SafetyNumberReady>(&answer);
    if (!ready)
        return Fail("velith could not confirm this person's keys, so nothing was marked.");
    // The person's keys may have changed between showing the number and confirming it. Without
    // this comparison the mark would vouch for a key that nobody compared.
    if (ready->safetyNumber != compared_number)
        return Fail(
            "The safety number changed while it was shown. Compare the new number before marking it.");
    // The mark names the signing key from this fresh answer, so it stands for that key and not for
    // the person in general.
    const SafetyMark mark{person.userId, ready->signingKey, true, TRY(transparency.now_ms())};
    // Checked before the write, so that no mark is stored after a change of owner, and again after
    // it, since the account isn't locked meanwhile.
    TRY(ensure_same_owner(account, own.epoch));
    TRY(in_store(transparency.device, store_own_mark_in, user_id, mark));
    TRY(ensure_same_owner(account, own.epoch));
    // The answer was made before the mark existed, so its status has to be brought up to date by
    // hand.
    ready->status = SafetyStatus::verified;
    return answer;
}

Result<void, Refusal> km_safety_number_clear(KeyManagerState& account, Transparency& transparency,
                                             const Text& user_id, const Text& person) {
    const auto epoch = TRY(owner_epoch_of(account, user_id));
    // Clearing stores a mark too, with the person and the time set and the other fields left at
    // their defaults. It goes through the same store function as a verification.
    const SafetyMark withdrawal{.person = person, .updatedAt = TRY(transparency.now_ms())};
    TRY(in_store(transparency.device, store_own_mark_in, user_id, withdrawal));
    return ensure_same_owner(account, epoch);
}

Result<std::vector<SafetyMark>, Refusal> km_safety_marks(KeyManagerState& account, Transparency& transparency,
                                                         const Text& user_id) {
    const auto epoch = TRY(owner_epoch_of(account, user_id));
    auto marks = TRY(in_store(transparency.device, read_marks_in, user_id));
    TRY(ensure_same_owner(account, epoch));
    return marks;
}

Result<std::uint32_t, Refusal> km_safety_adopt_marks(KeyManagerState& account, Transparency& transparency,
                                                     const Text& user_id,
                                                     const std::vector<SafetyMark>& marks) {
    const auto epoch = TRY(owner_epoch_of(account, user_id));
    const auto now = TRY(transparency.now_ms());
    const auto adopted = TRY(in_store(transparency.device, adopt_marks_in, user_id, marks, now));
    // A refusal here withholds the count, but marks already adopted under this user's id stay
    // stored.
    TRY(ensure_same_owner(account, epoch));
    return adopted;
}

} // namespace

void register_safety_commands(shell::Commands& commands) {
    commands.add("km_safety_numbers", km_safety_numbers);
    commands.add("km_safety_number_verify", km_safety_number_verify);
    commands.add("km_safety_number_clear", km_safety_number_clear);
    commands.add("km_safety_marks", km_safety_marks);
    commands.add("km_safety_adopt_marks", km_safety_adopt_marks);
}

} // namespace velith::kt
