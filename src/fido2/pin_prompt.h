#pragma once

#include "fido2/error.h"
#include "utils/guarded.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <map>

// The PIN questions that logins have open, at most one for a session.
namespace velith::fido2 {

// Nothing when the person cancelled.
using PinAnswer = std::optional<SecureString>;

class ArmedPrompt;

class PinPrompts {
  public:
    // Opens a question, and closes the one that the session had open.
    ArmedPrompt arm(const std::string& session_id);
    // Fails with a text for the page.
    Result<void, std::string> answer(const std::string& session_id, std::uint64_t prompt_id, PinAnswer pin);

  private:
    friend ArmedPrompt;

    // Read and written under the table's lock.
    struct OpenPrompt {
        std::uint64_t id = 0;
        bool is_awaited = true;
        bool is_closed = false;
        PinAnswer pin = {};
    };

    struct Table {
        std::map<std::string, std::shared_ptr<OpenPrompt>> open;
        std::uint64_t next_id = 1;
    };

    Watched<Table> table_{Rank::pin_prompts};
};

// The waiting side of a question. Dropping it withdraws the question.
class ArmedPrompt {
  public:
    ArmedPrompt(const ArmedPrompt&) = delete;
    ~ArmedPrompt();

    std::uint64_t id() const { return prompt_->id; }

    // Waits for the PIN. Without one it fails, with PinPromptTimedOut after the deadline and else with
    // UserCancelled. Only one call is allowed.
    Result<SecureString, Fido2Error> answer(const std::stop_token& stop,
                                            std::chrono::steady_clock::time_point deadline);

  private:
    friend PinPrompts;

    ArmedPrompt(PinPrompts& prompts, std::string session_id, std::shared_ptr<PinPrompts::OpenPrompt> prompt)
        : prompts_(prompts), session_id_(std::move(session_id)), prompt_(std::move(prompt)) {}

    PinPrompts& prompts_;
    std::string session_id_;
    std::shared_ptr<PinPrompts::OpenPrompt> prompt_;
};

extern PinPrompts& PROMPTS;

} // namespace velith::fido2
