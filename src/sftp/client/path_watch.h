#pragma once

#include <atomic>
#include <string>

// Code that keeps a server's answer about a path for later must learn when velith itself changes something
// there. Changes through all sessions count, since two sessions may lead to one server.
namespace velith::sftp {

class PathWatch {
  public:
    explicit PathWatch(const std::string& path);
    PathWatch(const PathWatch&) = delete;
    ~PathWatch();

    // Whether the path, or a folder above it, has been changed since this watch was made.
    bool has_changed() const { return changed_; }

  private:
    friend class PathChange;

    const std::string path_;
    std::atomic<bool> changed_ = false;
};

// Lives as long as velith changes what is at a path or below it: from the request to its answer.
class PathChange {
  public:
    explicit PathChange(const std::string& path);
    PathChange(PathChange&&) noexcept;
    ~PathChange();

    // For scripts, which may change anything.
    static PathChange anywhere() { return PathChange("/"); }

  private:
    void tell_watches() const;

    std::string path_; // empty after this object was moved from
};

} // namespace velith::sftp
