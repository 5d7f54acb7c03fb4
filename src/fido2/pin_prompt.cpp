/*
 * Hands a PIN from the page to the login that waits for it. arm puts a prompt in the table and
 * shares it with an ArmedPrompt; PinPrompts::answer fills it in and wakes the waiting
 * ArmedPrompt::answer. The table's lock covers the prompts' changing fields too.
 */
#include "fido2/pin_prompt.h"

namespace velith::fido2 {

// Never destroyed: a login may still wait when the program ends.
PinPrompts& PROMPTS = *new PinPrompts;

ArmedPrompt PinPrompts::arm(const std::string& session_id) {
    const auto table = table_.lock();
    auto prompt = std::make_shared<OpenPrompt>(OpenPrompt{table->next_id++});
    // The login that waited on the replaced prompt wakes without a PIN and ends as UserCancelled.
    if (const auto replaced = std::exchange(table->open[session_id], prompt)) {
        replaced->is_closed = true;
        table_.notify();
    }
    return ArmedPrompt(*this, session_id, std::move(prompt));
}

Result<void, std::string> PinPrompts::answer(const std::string& session_id, std::uint64_t prompt_id,
                                             PinAnswer pin) {
    const auto table = table_.lock();
    const auto found = table->open.find(session_id);
    if (found == table->open.end())
        return Fail("No PIN question is open for this session");
    const auto prompt = found->second;
    if (prompt->id != prompt_id)
        return Fail("This PIN question is no longer open");
    // Erased before the next check, so a question takes one answer at most.
    table->open.erase(found);
    if (!prompt->is_awaited)
        return Fail("The login no longer waits for this PIN");
    prompt->pin = std::move(pin);
    prompt->is_closed = true;
    table_.notify();
    return {};
}

ArmedPrompt::~ArmedPrompt() {
    const auto table = prompts_.table_.lock();
    // The session may have a newer prompt by now, which must stay; hence the comparison of
    // pointers.
    if (const auto found = table->open.find(session_id_);
        found != table->open.end() && found->second == prompt_)
        table->open.erase(found);
}

Result<SecureString, Fido2Error> ArmedPrompt::answer(const std::stop_token& stop,
                                                     std::chrono::steady_clock::time_point deadline) {
    auto table = prompts_.table_.lock();
    const bool has_ended = prompts_.table_.wait(
        table, stop, deadline, [&](const auto&) { return prompt_->is_closed || !prompt_->is_awaited; });
    // From here on a late answer is refused, so no PIN is left in a prompt that nobody reads.
    prompt_->is_awaited = false;
    auto pin = std::exchange(prompt_->pin, std::nullopt);
    if (!has_ended && !stop.stop_requested())
        return Fail(Fido2Error::PinPromptTimedOut());
    // A stop wins even over a PIN that has arrived.
    if (!pin || stop.stop_requested())
        return Fail(Fido2Error::UserCancelled());
    return std::move(*pin);
}

} // namespace velith::fido2
