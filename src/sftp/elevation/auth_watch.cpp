/*
 * Counts the prompts in a stream of error output and gives a verdict for each chunk: the first
 * prompt calls for the password, a further one means that it was asked for again.
 */
#include "sftp/elevation/auth_watch.h"

namespace velith::sftp::elevation {

WatchVerdict AuthWatch::on_stderr(std::string_view chunk) {
    if (!prompt_)
        return WatchVerdict::Quiet;
    tail_ += chunk;
    const auto seen_before = seen_;
    for (auto at = tail_.find(*prompt_); at != std::string::npos; at = tail_.find(*prompt_)) {
        tail_.erase(0, at + prompt_->size());
        ++seen_;
    }
    // Keeps one byte less than a whole prompt. Of a 10-byte prompt up to 9 bytes can wait for the
    // next chunk, and none is counted twice.
    if (tail_.size() >= prompt_->size())
        tail_.erase(0, tail_.size() - (prompt_->size() - 1));

    if (seen_ == seen_before)
        return WatchVerdict::Quiet;
    if (seen_ > 1)
        return WatchVerdict::PromptedAgain;
    return has_password_ ? WatchVerdict::TypePassword : WatchVerdict::PasswordMissing;
}

} // namespace velith::sftp::elevation
