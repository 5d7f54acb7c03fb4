#pragma once

#include "ssh/session_log/log_file.h"
#include "utils/clock.h"

#include <functional>
#include <memory>

namespace velith::ssh::session_log {

struct WriterEvent {
    enum class Kind : std::uint8_t { new_part, failed, stopped };

    Kind kind;
    std::string text; // the new part's path, or for the user why it failed
};

// Called by the thread that writes the file, or by the one that hands output to the log.
using WriterEvents = std::function<void(const WriterEvent&)>;

struct LogQueue;

// Lets the registry close a log that another thread writes.
class Control {
  public:
    explicit Control(std::shared_ptr<LogQueue> queue) : queue_(std::move(queue)) {}

    void close() const; // once everything until now is written
    void stop() const;  // at once
    // False when the log still isn't closed at the deadline.
    bool wait_closed(std::chrono::steady_clock::time_point deadline) const;

  private:
    std::shared_ptr<LogQueue> queue_;
};

// Takes a session's output for its file, which a thread of its own writes. Dropping it ends the log.
class SessionLog {
  public:
    explicit SessionLog(std::shared_ptr<LogQueue> queue) : queue_(std::move(queue)) {}

    SessionLog(SessionLog&&) = default;
    ~SessionLog();

    // Waits for a slow disk if it may, but not for ever. False when the log takes no more.
    bool write(ByteView bytes, bool may_wait);

    Control control() const { return Control(queue_); }

  private:
    std::shared_ptr<LogQueue> queue_;
};

struct OpenLog {
    SessionLog log;
    std::filesystem::path path; // of its first file
};

struct WriterSetting {
    LogLimits limits = {};
    std::chrono::steady_clock::duration timeout = std::chrono::seconds(30);
    const Clock& clock = system_time();
};

// A failure is a text for the user.
Result<OpenLog, std::string> open(const std::filesystem::path& folder, std::string_view host_name,
                                  WriterEvents events, Strictness strictness,
                                  const WriterSetting& setting = {});

} // namespace velith::ssh::session_log
