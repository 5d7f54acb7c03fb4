/*
 * Keeps the questions that wait for the user in one locked table and joins each asking thread to
 * its answer. `open` adds a question and returns a ticket, and the asking thread then blocks in
 * `wait` on that ticket. An answer, a withdrawal or the end of its time removes the question and
 * sends the ending under the same lock. So a question gets one ending, from whichever came first.
 */
#include "agents/runtime/approvals.h"

#include "utils/tasks.h"

namespace velith::agents {

std::optional<Approvals::Ticket> Approvals::open(std::uint64_t epoch, ApprovalRequest request) {
    // The same span counts on two clocks: steady time for the ticket's deadline, and time since
    // boot for `expire_overdue`. Created at 1,000 and expiring at 601,000, a question has 600,000
    // ms on both.
    const std::chrono::milliseconds time(request.expiresAt - request.createdAt);
    Ticket ticket{request.id, {}, std::chrono::steady_clock::now() + time};
    const auto table = table_.lock();
    if (table->owner != epoch)
        return std::nullopt;
    table->pending.push_back({std::move(request), clock_.since_boot() + time, ticket.ending.sender()});
    return ticket;
}

Approvals::Ending Approvals::wait(const Ticket& ticket) {
    if (!ticket.ending.wait(tasks::program_end(), ticket.deadline))
        end_if([&](const Pending& one) { return one.request.id == ticket.id; },
               tasks::program_end().stop_requested() ? Unanswered::withdrawn : Unanswered::expired);
    // If the user answered just as the time ran out, `end_if` found no open question, and the answer counts.
    return ticket.ending.peek().value_or(Fail(Unanswered::withdrawn));
}

Result<void, std::string> Approvals::answer(const std::string& id, Reply reply) {
    expire_overdue();
    const auto table = table_.lock();
    const auto found =
        std::ranges::find(table->pending, id, [](const Pending& one) -> auto& { return one.request.id; });
    if (found == table->pending.end())
        return Fail("This request is no longer open.");
    const bool wants_password = found->request.kind == ApprovalKind::sudo_password;
    const auto* answer = std::get_if<ApprovalAnswer>(&reply);
    if (wants_password && answer && *answer != ApprovalAnswer::deny)
        return Fail("This request asks for the password.");
    if (!wants_password && !answer)
        return Fail("This request does not ask for a password.");
    found->sender.send(std::move(reply));
    table->pending.erase(found);
    return {};
}

std::vector<ApprovalRequest> Approvals::open_requests() {
    expire_overdue();
    std::vector<ApprovalRequest> requests;
    // Wall-clock times needn't rise in the order of asking. With times 5, 3, 5 the list becomes 3,
    // 5, 5, and `upper_bound` keeps the two equal ones as they were asked.
    for (const auto table = table_.lock(); const auto& one : table->pending)
        requests.insert(
            std::ranges::upper_bound(requests, one.request.createdAt, {}, &ApprovalRequest::createdAt),
            one.request);
    return requests;
}

void Approvals::expire_overdue() {
    end_if([now = clock_.since_boot()](const Pending& one) { return now > one.ends_at; },
           Unanswered::expired);
}

Approvals::Ids Approvals::withdraw(const std::function<bool(const ApprovalRequest&)>& is_chosen) {
    return end_if([&](const Pending& one) { return is_chosen(one.request); }, Unanswered::withdrawn);
}

Approvals::Ids Approvals::reset_for_owner(std::uint64_t epoch) {
    // The epoch changes first, so that a late `open` with the old one is refused and can't add a
    // question after the withdrawal.
    table_.lock()->owner = epoch;
    return withdraw([](auto&) { return true; });
}

Approvals::Ids Approvals::end_if(const std::function<bool(const Pending&)>& is_chosen, Unanswered why) {
    Ids ids;
    table_.lock()->pending.remove_if([&](Pending& one) {
        if (!is_chosen(one))
            return false;
        ids.push_back(one.request.id);
        one.sender.send(Fail(why));
        return true;
    });
    return ids;
}

} // namespace velith::agents
