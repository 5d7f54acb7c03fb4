#pragma once

#include "sftp/elevation/observed.h"

#include <span>

namespace velith::sftp::elevation {

// Where a command's output goes.
class StdoutTarget {
  public:
    virtual ~StdoutTarget() = default;

    // False when the output is too long or not what was expected. The pump then stops reading.
    virtual bool accept(Observed& observed, std::string_view chunk) = 0;

    virtual void close() {}
};

// Keeps what follows the marker. What a host's start-up files print comes before it.
class Collect : public StdoutTarget {
  public:
    Collect(std::string marker, std::size_t limit) : marker_(std::move(marker)), limit_(limit) {}

    bool accept(Observed& observed, std::string_view chunk) override;

    bool is_ready() const { return is_ready_; }

  private:
    bool keep(Observed& observed, std::string_view bytes) const;

    std::string marker_;
    std::size_t limit_;
    std::string pending_; // may be the beginning of the marker
    bool is_ready_ = false;
};

// Keeps what a file-transfer client hasn't read yet, if the output begins as a file server's does.
class Pipe : public StdoutTarget {
  public:
    bool accept(Observed& observed, std::string_view chunk) override;

    void close() override { is_closed_ = true; }

    // Whether there may be more to read than there is now.
    bool is_waiting() const { return at_ == bytes_.size() && !is_closed_; }

    std::size_t read(std::span<std::uint8_t> buffer);

  private:
    std::string header_;
    std::string bytes_;
    std::size_t at_ = 0; // up to where they are read
    bool is_closed_ = false;
};

} // namespace velith::sftp::elevation
