#pragma once

#include "kt/pin.h"
#include "kt/served_key.h"

// Every key that a server hands out for another person is checked here before velith encrypts anything with
// it or accepts anything from its owner. Failures are texts for the page. Callers hold no lock, as the cache
// may have to be opened.
namespace velith::kt::lookup {

// The page gets this text whatever the reason was, which is only written to velith's own log.
inline constexpr char not_confirmed[] =
    "velith could not confirm this person's keys in the server's key transparency log, so nothing was done "
    "with them. Try again later; if it keeps happening, ask them to open velith once.";
// The one reason that only this computer's user can end: the log's newest epoch lies in the future.
inline constexpr char clock_behind[] =
    "This computer's clock is behind the server's key transparency log, so nothing was done with this "
    "person's keys. Set the clock, and try again.";

struct LookupVerdict {
    enum class Kind : std::uint8_t {
        no_log,    // the server keeps none: nothing is verified
        unlisted,  // the log proves that the person has published no keys yet
        confirmed, // the log's newest revision is the served list
        pending,   // the log promises to publish the served list
    };

    Kind kind;
    std::uint32_t revision = 0; // of a confirmed list
    std::uint64_t epoch = 0;
};

// `owner` is the signed-in account. If the user has verified the person's safety number, the key is first
// checked against that, and then against the log.
Result<LookupVerdict, std::string> check_for_account(const Transparency& transparency,
                                                     const std::string& owner, const ServedPerson& person);
// Checks the key against the log alone, and records what the log has shown and promised.
Result<LookupVerdict, std::string> check_against_log(const Transparency& transparency,
                                                     const std::string& owner, const ServedPerson& person);

// What the answers of an account's log are checked against. Times are in seconds since 1970.
struct CheckContext {
    const Trust& trust;
    pin::LogPin log;
    std::optional<std::uint64_t> epoch_floor;
    std::uint64_t now;
};

// Reads the clock and the newest epoch that the account has accepted.
Result<CheckContext, std::string> context_for(const Transparency& transparency, const std::string& owner,
                                              const pin::LogPin& log);

// Fails with a short reason when the epoch isn't recent, is older than one accepted before, or lacks the
// certificate that commits its log to it.
Result<void, std::string> refuse_epoch(const LookupEpoch& epoch, const CheckContext& context);
// Issued more than a day ago. False when its time can't be read.
bool is_outdated(const LookupEpoch& epoch, std::uint64_t now);

} // namespace velith::kt::lookup
