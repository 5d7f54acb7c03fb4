#pragma once

#include "utils/guarded.h"
#include "utils/result.h"
#include "utils/tasks.h"

#include <functional>
#include <map>
#include <string>

// ssh/connection_manager holds no connections. It lists the attempts to connect, so that a page can cancel
// one or answer its host-key question. ssh/connect makes the attempts.
namespace velith::ssh {

// What became of a question to the user.
enum class Answer { yes, no, closed, none_in_time };

// The attempts to connect that are under way, by the connection ids that pages chose for them.
class ConnectionManager {
  public:
    // The manager lists an attempt from this object's creation until complete() or its destruction.
    class Attempt {
      public:
        Attempt(ConnectionManager& manager, std::string id);
        Attempt(const Attempt&) = delete;

        ~Attempt() { complete(); }

        const std::string& id() const { return id_; }

        // Asked to stop when the attempt is cancelled or replaced, and when account or program end.
        std::stop_token stop_token() const { return stop_.get_token(); }

        void cancel() { stop_.request_stop(); }

        // Opens a host-key question, which the user can answer from now on, and returns its number. It closes
        // an earlier question.
        Result<std::uint64_t, std::string> arm_fingerprint_prompt(std::string host_id) const;
        Answer wait_for_answer(std::uint64_t question, std::chrono::steady_clock::duration timeout) const;

        // Takes the attempt off the list: it can't be cancelled any more. False when it was cancelled before.
        bool complete();

      private:
        ConnectionManager& manager_;
        std::string id_;
        std::uint64_t ticket_;
        std::stop_source stop_;
        std::stop_callback<std::function<void()>> follow_program_;
    };

    // Lists a new attempt. An earlier one with the same id is cancelled.
    Attempt register_connection(std::string id) { return Attempt(*this, std::move(id)); }

    Result<void, std::string> cancel_connection(const std::string& id);
    // Answers the attempt's host-key question. `host_id` names the host that the user was asked about.
    Result<void, std::string> confirm_fingerprint(const std::string& id,
                                                  const std::optional<std::string>& host_id, bool accept);
    void cancel_all();

  private:
    struct Question {
        std::uint64_t number;
        std::string host_id;
        bool is_waited_for = true;
        std::optional<bool> answer;
    };

    struct Pending {
        std::uint64_t ticket = 0;
        std::stop_source stop;
        std::optional<Question> question;
    };

    struct Table {
        std::map<std::string, Pending, std::less<>> attempts;
        std::uint64_t last_number = 0;

        // Finds this very attempt, not a newer one that has taken its id.
        Pending* find(const std::string& id, std::uint64_t ticket);
    };

    Watched<Table> table_{Rank::connection_attempts};
};

} // namespace velith::ssh
