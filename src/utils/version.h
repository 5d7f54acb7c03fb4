#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace velith {

// A version by Semantic Versioning 2.0.0. Ordered by its precedence: 0.6.0-beta.15 < 0.6.0.
class Version {
  public:
    static std::optional<Version> parse(std::string_view text);

    const std::string& text() const { return text_; }

    // Build metadata has no precedence: versions that differ in it alone are equivalent, not equal texts.
    friend std::weak_ordering operator<=>(const Version& a, const Version& b);

    friend bool operator==(const Version& a, const Version& b) { return (a <=> b) == 0; }

  private:
    std::string text_;
    std::uint64_t numbers_[3] = {};
    std::vector<std::string> pre_release_;
};

} // namespace velith
