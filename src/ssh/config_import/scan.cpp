#include "ssh/config_import/scan.h"

#include "ssh/config_import/resolve.h"
#include "ssh/config_import/wildcard.h"
#include "ssh_keys/key_file.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>
#include <unordered_map>

namespace velith::ssh::config_import {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t most_key_path_text = 16 << 20;
// Reading key files must not take for ever: paths can name the same large file in endless ways, and looking
// for a missing file takes time too.
constexpr std::size_t most_key_text = 64 << 20;
constexpr std::size_t least_for_each_key = 1024;

// The key files of all hosts. Each is read once, however many hosts name it.
class KeyFiles {
  public:
    KeyFiles(ConfigFs& files, const ScanContext& context) : fs_(files), context_(context) {}

    Result<void, std::string> choose_for(ResolvedHost& resolved) {
        auto& host = resolved.host;
        for (const auto& path : TRY(paths_of(resolved)))
            if (auto& file = *TRY(look_at(path)); !file.key)
                host.warnings.push_back(fmt::format("IdentityFile {}: {}", display(path), file.key.error()));
            else if (host.keyPath)
                host.unusedIdentityFiles.push_back(file.key->path);
            else
                use(file, host);
        if (!resolved.identity_files.empty())
            return {};
        for (const char* name : {"id_ed25519", "id_ecdsa", "id_rsa"})
            if (auto& file = *TRY(look_at(context_.home / ".ssh" / name)); file.key) {
                use(file, host);
                host.keyIsDefault = true;
                break;
            }
        return {};
    }

    std::vector<ScannedKey> used() && { return std::move(used_); }

  private:
    struct File {
        Result<ScannedKey, std::string> key;
        bool is_used = false;
    };

    Result<std::vector<std::string>, std::string> paths_of(const ResolvedHost& resolved) {
        const auto tokens = tokens_of(resolved);
        std::vector<std::string> paths;
        std::set<std::string> seen;
        for (const auto written : resolved.identity_files) {
            if (text::equal_ignoring_ascii_case(written, "none"))
                continue;
            auto path = TRY(expand_identity_file(written, tokens, context_, most_key_path_text));
            if ((path_text_ += path.size()) > most_key_path_text)
                return Fail(fmt::format("This configuration names more than {} MiB of key file paths for its "
                                        "hosts; it cannot be imported at once",
                                        most_key_path_text >> 20));
            if (seen.insert(path).second)
                paths.push_back(std::move(path));
        }
        return paths;
    }

    Result<File*, std::string> look_at(const std::string& path) {
        if (const auto known = files_.find(path); known != files_.end())
            return &known->second;
        auto& file = files_.emplace(path, File{read(path)}).first->second;
        if (key_text_ > most_key_text)
            return Fail(
                "This configuration names too many or too large key files for its hosts; it cannot be "
                "imported at once");
        return &file;
    }

    Result<ScannedKey, std::string> read(const fs::path& path) {
        key_text_ += least_for_each_key;
        const auto text = TRY(fs_.read(path));
        key_text_ += text.view().size();
        const auto [format, is_encrypted, public_key] = TRY(keys::read_key_file_header(text.view()));
        ScannedKey key{display(path), display(path.filename()), is_encrypted, format};
        if (public_key) {
            key.keyType = public_key->kind();
            key.fingerprint = public_key->fingerprint();
            if (!public_key->comment().empty())
                key.comment = public_key->comment();
        }
        return key;
    }

    void use(File& file, ScannedHost& host) {
        host.keyPath = file.key->path;
        if (!std::exchange(file.is_used, true))
            used_.push_back(*file.key);
    }

    ConfigFs& fs_;
    const ScanContext& context_;
    std::unordered_map<std::string, File> files_;
    std::vector<ScannedKey> used_;
    std::size_t path_text_ = 0;
    std::size_t key_text_ = 0;
};

// Reports the blocks with patterns and tests, those of a file that is included several times only once.
void report_blocks(const ParsedConfig& config, SshConfigScan& found) {
    std::set<Place> reported;
    for (const auto& block : config.blocks) {
        const bool is_match = block.kind == Block::Kind::match;
        if (!(is_match || std::ranges::any_of(block.names, has_wildcard)) ||
            !reported.insert(block.place).second)
            continue;
        const auto& file = config.files[block.place.file];
        if (is_match) {
            found.matchBlocks.push_back(
                {block.criteria, config.block_keywords(block), file, block.place.line});
            continue;
        }
        auto patterns = block.names;
        std::erase_if(patterns, is_alias);
        found.patternBlocks.push_back(
            {std::move(patterns), config.block_keywords(block), file, block.place.line});
    }
}

} // namespace

fs::path default_config_path(const fs::path& home) {
    return home / ".ssh" / "config";
}

Result<SshConfigScan, std::string> scan(const fs::path& path, ConfigFs& files, const ScanContext& context) {
    SshConfigScan found{.configPath = display(path),
                        .defaultPath = display(default_config_path(context.home)),
                        .localUser = context.local_user};
    auto text = files.read(path);
    if (!text && (text.error() == no_such_file || text.error() == not_a_file))
        return found;
    found.exists = true;
    auto config = TRY(parse_config(path, TRY(std::move(text)).view(), files, context));
    auto [hosts, skipped] = TRY(resolve_all(config, context.local_user));

    KeyFiles key_files(files, context);
    for (auto& resolved : hosts) {
        TRY(key_files.choose_for(resolved));
        (resolved.depth == 0 ? found.hosts : found.jumpHosts).push_back(std::move(resolved.host));
    }
    found.keys = std::move(key_files).used();
    report_blocks(config, found);
    found.skippedHosts = std::move(skipped);
    found.files = std::move(config.files);
    found.warnings = std::move(config.warnings);
    return found;
}

} // namespace velith::ssh::config_import
