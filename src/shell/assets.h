#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace velith::shell {

struct EmbeddedAsset {
    std::string_view path;    // "/index.html"
    std::string_view content; // one brotli stream
};

// The built front end inside the executable.
class AssetTable {
  public:
    // Rows in the order of their paths. A digest is a source of the security policy: "'sha256-…'", one for
    // each script file, in order as well.
    constexpr AssetTable(std::span<const EmbeddedAsset> rows,
                         std::span<const std::string_view> script_digests)
        : rows_(rows), script_digests_(script_digests) {}

    // The plain bytes; nothing when there is no such path or its stream is damaged.
    std::optional<std::string> find(std::string_view path) const;

    std::span<const std::string_view> script_digests() const { return script_digests_; }

  private:
    std::span<const EmbeddedAsset> rows_;
    std::span<const std::string_view> script_digests_;
};

// Made by the build from the front end's files.
extern const AssetTable embedded_assets;

} // namespace velith::shell
