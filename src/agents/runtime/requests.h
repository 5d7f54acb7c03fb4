#pragma once

#include "agents/records/identity.h"
#include "utils/clock.h"
#include "utils/one_shot.h"

#include <atomic>
#include <map>

namespace velith::agents {

// Actions that may take longer than an agent waits for one answer. It collects their outcome by an id.
class Requests {
    struct Entry;

  public:
    enum class Progress : std::uint8_t { waiting, running };

    struct Unknown {
        bool operator==(const Unknown&) const = default;
    };

    using Waited = std::variant<Outcome, Progress, Unknown>;
    // The request itself, for who has started it: it may be cleared before they begin to wait.
    using Ticket = std::shared_ptr<Entry>;

    // Held by the action's task. Dropping it without an outcome ends the request too.
    class Reporter {
      public:
        Reporter(Reporter&&) noexcept = default;
        ~Reporter();

        Ticket ticket() const { return entry_; }

        void running();

        void done(Outcome outcome) {
            entry_->outcome_size = outcome.text.size();
            sender_.send(std::move(outcome));
        }

      private:
        friend Requests;
        Reporter(std::shared_ptr<Entry> entry, const Clock& clock);

        std::shared_ptr<Entry> entry_;
        OneShot<Outcome>::Sender sender_;
        const Clock& clock_;
    };

    explicit Requests(const Clock& clock) : clock_(clock) {}

    // Of one agent. Each holds a thread, for ten minutes and more, also when the agent has hung up.
    static constexpr std::size_t most_under_way = 200;
    // All of it is shown to the user, and a window that has to read much more doesn't react.
    static constexpr std::size_t most_text = 1'048'576;

    // Of the outcomes that an agent hasn't collected.
    static constexpr std::size_t most_uncollected = 16 * 1024 * 1024;

    // Gives the request's id, or nothing when the agent has too many under way, or too much text in them. It
    // forgets those that ended 35 minutes ago and weren't collected, and the agent's oldest when their
    // outcomes are too long.
    std::optional<std::pair<std::string, Reporter>> start(Progress progress, std::string owner,
                                                          std::size_t text_size = 0);
    // All who wait when it ends get the outcome, and nobody after them. Another agent's request is unknown.
    Waited wait(const std::string& id, const std::string& owner, std::chrono::milliseconds timeout);
    Waited wait(const std::string& id, const Ticket& ticket, std::chrono::milliseconds timeout);
    void clear();

    // Those that only wait for the user don't count.
    std::size_t count_running();

  private:
    struct Entry {
        std::string owner;
        std::size_t text_size;
        std::atomic<Progress> progress;
        std::atomic<std::chrono::milliseconds> ended_at =
            std::chrono::milliseconds::max(); // by Clock::since_boot
        std::atomic<std::size_t> outcome_size = 0;
        OneShot<Outcome> outcome = {};

        bool has_ended() const { return ended_at.load() != std::chrono::milliseconds::max(); }
    };

    using Entries = std::map<std::string, std::shared_ptr<Entry>>;

    static void forget_oldest(Entries& entries, const std::string& owner);

    const Clock& clock_;
    Guarded<Entries> entries_{Rank::agent_requests};
};

} // namespace velith::agents
