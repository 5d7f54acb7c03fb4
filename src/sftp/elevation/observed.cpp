/*
 * Collects what a host printed while a program was being started, and works out from it why the
 * start failed. The log counts prompts as chunks arrive and keeps only the end of the output; its
 * summary becomes the detail of a refusal.
 */
#include "sftp/elevation/observed.h"

#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>

namespace velith::sftp::elevation {

namespace {

// Bytes of raw output that are kept, while the limit below is for the characters shown.
constexpr std::size_t most_logged = 8192;
constexpr std::size_t most_characters = 300;

bool has_words(std::string_view line) {
    while (!line.empty())
        if (text::is_alphanumeric(text::take(line)))
            return true;
    return false;
}

// Some builds of sudo put the marker into a prompt of their own: "[sudo: MARKER] Password:".
std::string_view after_prompt(std::string_view line, const std::string& marker) {
    // The last marker counts, so earlier prompts on the same line are dropped too.
    const auto at = line.rfind(marker);
    if (at == std::string_view::npos)
        return line;
    const auto rest = text::trim_start(line.substr(at + marker.size()));
    // "MARKER] Password:" gives nothing, while "MARKERSorry" gives "Sorry".
    return rest.starts_with(']') ? "" : rest;
}

} // namespace

void StderrLog::append(std::string_view chunk) {
    tail_ += chunk;
    // The search goes on behind the last marker found, so none is counted twice, and one that is
    // split between chunks is found when its end arrives.
    while (prompt_marker_) {
        const auto at = tail_.find(*prompt_marker_, searched_);
        if (at == std::string::npos)
            break;
        searched_ = at + prompt_marker_->size();
        ++prompts_;
    }
    // Of 9,000 bytes the first 808 go. The search position moves back by as much, but not below
    // zero.
    const auto waste = tail_.size() - std::min(tail_.size(), most_logged);
    tail_.erase(0, waste);
    searched_ -= std::min(searched_, waste);
}

std::string StderrLog::summary() const {
    auto all = text::to_utf8(tail_);
    std::ranges::replace(all, '\r', '\n');
    std::vector<std::string> lines;
    for (const auto line : text::split(all, '\n')) {
        const auto shown =
            text::without_controls(prompt_marker_ ? after_prompt(line, *prompt_marker_) : line);
        if (has_words(shown))
            lines.emplace_back(text::trim(shown));
    }
    if (lines.empty())
        return "";

    // Only the first and last lines are shown: three lines a, b, c give "a … c", two give "a b".
    auto whole = lines.front();
    if (lines.size() > 1)
        whole += (lines.size() == 2 ? " " : " … ") + lines.back();
    const auto start = text::without_controls(whole, most_characters);
    return start == whole ? whole : std::string(text::trim_end(start)) + "…";
}

ElevationError failure(const Observed& observed, const ElevationTool& tool) {
    using Kind = ElevationError::Kind;
    // The order decides. A second prompt means that the first answer was not accepted, and that
    // outweighs unexpected output or a connection lost afterwards.
    if (observed.stderr_log.prompts() > 1)
        return {Kind::WrongPassword};
    if (observed.unexpected_output)
        return {Kind::UnexpectedOutput, *observed.unexpected_output};
    // A lost connection is no refusal by sudo or doas, and must not lead to a question for the password.
    if (observed.is_lost)
        return connection_lost();
    log::info("[SFTP] elevation: {} ended before the program ran (exit status {})", tool.name(),
              observed.exit_status ? std::to_string(*observed.exit_status) : "none");
    return {Kind::Refused, observed.stderr_log.summary(), tool.name()};
}

} // namespace velith::sftp::elevation
