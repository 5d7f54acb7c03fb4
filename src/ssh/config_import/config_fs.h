#pragma once

#include "utils/result.h"
#include "utils/secret.h"

#include <filesystem>
#include <vector>

// How the reader of configurations gets at files.
namespace velith::ssh::config_import {

inline constexpr std::string_view no_such_file = "No such file";
inline constexpr std::string_view not_a_file = "Not a file";

class ConfigFs {
  public:
    virtual ~ConfigFs() = default;

    // Reads private keys too, so the text is wiped after use.
    virtual Result<WipedString, std::string> read(const std::filesystem::path& path) = 0;
    // The regular files that match, each folder's in byte order.
    virtual Result<std::vector<std::filesystem::path>, std::string>
    glob(const std::filesystem::path& pattern) = 0;
};

// For one scan: all its patterns together may look at 10000 files and folders.
class DiskFs : public ConfigFs {
  public:
    static constexpr std::size_t entry_budget = 10'000;

    Result<WipedString, std::string> read(const std::filesystem::path& path) override;
    Result<std::vector<std::filesystem::path>, std::string>
    glob(const std::filesystem::path& pattern) override;

  private:
    Result<std::vector<std::string>, std::string> matching_names(const std::filesystem::path& folder,
                                                                 std::string_view pattern);
    Result<void, std::string> take_entry();

    std::size_t entries_left_ = entry_budget;
};

// A regular file of at most 1 MiB of UTF-8. A pipe or a device is refused without waiting for it.
Result<WipedString, std::string> read_capped(const std::filesystem::path& path);

// The path as a text that a page can show.
std::string display(const std::filesystem::path& path);

} // namespace velith::ssh::config_import
