#pragma once

#include "agents/records/identity.h"
#include "utils/clock.h"
#include "utils/one_shot.h"

#include <atomic>
#include <map>

namespace velith::agents {

// Actions that may take longer than an agent waits for one answer. The agent collects their outcomes by the
// requests' ids.
class Requests {
    struct Entry;

  public:
    enum class Progress : std::uint8_t { waiting, running };

    struct Unknown {
        bool operator==(const Unknown&) const = default;
    };

    using Waited = std::variant<Outcome, Progress, Unknown>;
    // The request itself. Whoever has started it waits with this, since the request may be forgotten before
    // the wait begins, and its id then finds nothing.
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

    // The most unfinished requests of one agent. Each holds a thread, for ten minutes and more, also when the
    // agent has hung up.
    static constexpr std::size_t most_under_way = 200;
    // The most text in one agent's unfinished requests, in bytes and as it is shown to the user. The window
    // would stop reacting with much more.
    static constexpr std::size_t most_text = 1'048'576;
    // The most bytes that one agent's unfinished requests hold to write them into files.
    static constexpr std::size_t most_content = 16 * 1024 * 1024;

    // The most bytes of outcomes that are kept for one agent until it collects them.
    static constexpr std::size_t most_uncollected = 16 * 1024 * 1024;

    // Gives the request's id, or nothing when the agent has too many under way, or too much in them.
    // Outcomes that nobody has collected are forgotten after 35 minutes. An agent's oldest ones are forgotten
    // earlier if all of them together exceed `most_uncollected`.
    std::optional<std::pair<std::string, Reporter>>
    start(Progress progress, std::string owner, std::size_t text_size = 0, std::size_t content_size = 0);
    // Gives the outcome to all who wait when the request ends, or else to the first who asks later. Then the
    // request is forgotten. Another agent's request is unknown.
    Waited wait(const std::string& id, const std::string& owner, std::chrono::milliseconds timeout);
    Waited wait(const std::string& id, const Ticket& ticket, std::chrono::milliseconds timeout);
    void clear();

    // Requests that only wait for the user don't count.
    std::size_t count_running();

  private:
    struct Entry {
        std::string owner;
        std::size_t text_size;
        std::size_t content_size;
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
