#pragma once

#include "utils/guarded.h"
#include "utils/result.h"

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace velith::shell {

// Addresses of the program's own schemes, which the desktop hands over on the command line.
class DeepLinks {
  public:
    using Links = std::vector<std::string>;

    DeepLinks(std::vector<std::string> schemes, std::function<void(const Links&)> arrived)
        : schemes_(std::move(schemes)), arrived_(std::move(arrived)) {}

    // Finds the links in the command line of a start of the program, and passes them on. Other arguments are
    // ignored. False when there are no links.
    bool take(const std::vector<std::string>& command_line);

    // The command line without its links, which a restart would follow a second time.
    std::vector<std::string> others(std::vector<std::string> command_line) const;

    // The links that came last. Nothing when none has come.
    std::optional<Links> current() const { return *current_.lock(); }

    // Makes the desktop open addresses of these schemes with the program at that path.
    Result<void, std::string> register_with_desktop(const std::string& identifier,
                                                    const std::filesystem::path& program) const;

  private:
    bool is_own(const std::string& argument) const;

    std::vector<std::string> schemes_;
    std::function<void(const Links&)> arrived_;
    mutable Guarded<std::optional<Links>> current_{Rank::deep_links};
};

} // namespace velith::shell
