#pragma once

#include <functional>

namespace velith::sftp {

// While one lives, the requests that its thread waits for have no time-out as long as nothing at all comes
// from the server, or it is still closing a file. After such a gap the answers arrive all the same. If the
// network is gone, the keepalives end the connection.
class Patience {
  public:
    // `lasts` is asked again and again during a gap. Once it says no, the time-out holds again.
    explicit Patience(std::function<bool()> lasts);
    Patience(const Patience&) = delete;
    ~Patience();

    static bool lasts_on_this_thread();

  private:
    const std::function<bool()> lasts_;
};

} // namespace velith::sftp
