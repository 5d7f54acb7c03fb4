#pragma once

#include "utils/tasks.h"

#include <atomic>
#include <boost/describe/class.hpp>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

namespace velith::update {

// Each start leaves this file, and a healthy run removes it: so the next start knows how the last ones ended.
struct RunMarker {
    std::string version;
    std::uint32_t crashes = 0; // starts of this version, right before this one, that were never confirmed
    std::uint32_t rollbackAttempts = 0;
};

BOOST_DESCRIBE_STRUCT(RunMarker, (), (version, crashes, rollbackAttempts))

// `path` is the marker's file. Failures are logged: none may keep the program from starting or ending.
namespace run_marker {

std::filesystem::path path_in(const std::filesystem::path& data);

std::optional<RunMarker> read(const std::filesystem::path& path);
void write(const std::filesystem::path& path, const RunMarker& marker);
RunMarker begin_run(const std::filesystem::path& path, const std::string& version);
void end_run(const std::filesystem::path& path);
std::optional<std::string> confirmed_good_version(const std::filesystem::path& path);

} // namespace run_marker

// Confirms the run once its page was ready and the program has then lived for a while, or ended normally.
class RunGuard {
  public:
    explicit RunGuard(std::filesystem::path marker_path,
                      std::chrono::milliseconds healthy_after = std::chrono::seconds(60))
        : marker_path_(std::move(marker_path)), healthy_after_(healthy_after) {}

    void frontend_ready();

    // Nothing confirms the run from now on.
    void page_keeps_crashing() { has_failed_ = true; }

    void confirm();

  private:
    std::filesystem::path marker_path_;
    std::chrono::milliseconds healthy_after_;
    std::atomic<bool> ready_reported_ = false;
    std::atomic<bool> has_failed_ = false;
    tasks::Task timer_;
};

} // namespace velith::update
