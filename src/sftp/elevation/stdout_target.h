#pragma once

#include "sftp/elevation/observed.h"
#include "utils/stream.h"

#include <memory>

namespace velith::sftp::elevation {

// Where a command's output goes.
class StdoutTarget {
  public:
    virtual ~StdoutTarget() = default;

    // False when the output is too long or not what was expected. The pump then stops reading.
    virtual bool accept(Observed& observed, std::string_view chunk, const std::stop_token& stop) = 0;

    virtual void close() {}
};

// Keeps what follows the marker. What a host's start-up files print comes before it.
class Collect : public StdoutTarget {
  public:
    Collect(std::string marker, std::size_t limit) : marker_(std::move(marker)), limit_(limit) {}

    bool accept(Observed& observed, std::string_view chunk, const std::stop_token& stop) override;

    bool is_ready() const { return is_ready_; }

  private:
    bool keep(Observed& observed, std::string_view bytes) const;

    std::string marker_;
    std::size_t limit_;
    std::string pending_; // may be the beginning of the marker
    bool is_ready_ = false;
};

// Feeds a file-transfer client, if the output begins as a file server's does. A slow reader holds the host
// back.
class Pipe : public StdoutTarget {
  public:
    explicit Pipe(std::shared_ptr<Stream> writer) : writer_(std::move(writer)) {}

    bool accept(Observed& observed, std::string_view chunk, const std::stop_token& stop) override;
    void close() override;

  private:
    std::shared_ptr<Stream> writer_; // null once it was ended or has failed
    std::string header_;
};

} // namespace velith::sftp::elevation
