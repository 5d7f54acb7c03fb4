#pragma once

#include "ssh/config_import/config_fs.h"
#include "ssh/config_import/records.h"
#include "ssh/config_import/tokens.h"

namespace velith::ssh::config_import {

struct Place {
    std::size_t file = 0; // among ParsedConfig::files
    std::uint32_t line = 0;

    auto operator<=>(const Place&) const = default;
};

// Whether the keyword decides to which machine ssh connects, or through which others.
bool tells_the_way(std::string_view key);

struct Setting {
    std::string key; // in lower case
    std::string keyword;
    std::string value;
    std::size_t block = 0;
    Place place;
    bool is_left_out = false; // its line has a fault: it sets nothing, but its hosts get a warning
};

struct Block {
    enum class Kind : std::uint8_t {
        global,
        host,       // "Match all" too
        match,      // never applied: to know whether it matches could take running a command
        unreadable, // its Host or Match line has a fault, so the settings below that line apply to no host
    };

    Kind kind = Kind::global;
    std::vector<std::string> names;
    std::string keyword;
    std::string criteria;   // what follows the keyword, as written
    std::size_t parent = 0; // the block with the Include line that led to this block's file
    Place place;
    std::vector<std::size_t> settings;
    std::vector<std::string> tests = {}; // of a Match block: the arguments of its line
};

// A configuration with all that it includes, in reading order. Block 0 holds what stands before any other.
struct ParsedConfig {
    std::vector<std::string> files;
    std::vector<Block> blocks{1};
    std::vector<Setting> settings;
    std::vector<ConfigWarning> warnings;

    // The keywords of the block's settings, each once, spelled as it first appears.
    std::vector<std::string> block_keywords(const Block& block) const;
};

// `text` is that of the file at `path`. Lines at which ssh would stop become warnings. Fails only for too
// much text or too many files.
Result<ParsedConfig, std::string> parse_config(const std::filesystem::path& path, std::string_view text,
                                               ConfigFs& files, const ScanContext& context);

} // namespace velith::ssh::config_import
