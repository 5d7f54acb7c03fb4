#pragma once

#include "agents/records/approval.h"
#include "utils/clock.h"
#include "utils/one_shot.h"

#include <list>

namespace velith::agents {

enum class Unanswered : std::uint8_t { expired, withdrawn };

// The open questions to the user, all of one account.
class Approvals {
  public:
    // An answer, or sudo's password.
    using Reply = std::variant<ApprovalAnswer, SecureString>;
    using Ending = Result<Reply, Unanswered>;
    using Ids = std::vector<std::string>;

    struct Ticket {
        std::string id;
        OneShot<Ending> ending;
        std::chrono::steady_clock::time_point deadline;
    };

    explicit Approvals(const Clock& clock) : clock_(clock) {}

    // Opens a question. Nothing when the account has changed since that epoch.
    std::optional<Ticket> open(std::uint64_t epoch, ApprovalRequest request);
    Ending wait(const Ticket& ticket);

    // Fails when the question is no longer open. A yes to a question for a password fails too, as does a
    // password for any other question; the question then stays open.
    Result<void, std::string> answer(const std::string& id, Reply reply);

    // The oldest first.
    std::vector<ApprovalRequest> open_requests();
    // Ends the questions whose time is over. `wait` alone would be late, since its clock stops while the
    // computer sleeps.
    void expire_overdue();

    // Both give the ids of the questions that they have withdrawn.
    Ids withdraw(const std::function<bool(const ApprovalRequest&)>& is_chosen);
    Ids reset_for_owner(std::uint64_t epoch);

  private:
    struct Pending {
        ApprovalRequest request;
        std::chrono::milliseconds ends_at; // by Clock::since_boot
        OneShot<Ending>::Sender sender;
    };

    struct Table {
        std::uint64_t owner = 0;
        std::list<Pending> pending; // in the order in which they were asked
    };

    Ids end_if(const std::function<bool(const Pending&)>& is_chosen, Unanswered why);

    const Clock& clock_;
    Guarded<Table> table_{Rank::agent_approvals};
};

} // namespace velith::agents
