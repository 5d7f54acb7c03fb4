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

// Whether a keyword decides to which machine a host leads: without such a setting it may lead to another one.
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
        unreadable, // never applies, but keeps its lines out of the block before it
    };

    Kind kind = Kind::global;
    std::vector<std::string> names;
    std::string keyword;
    std::string criteria;   // what follows the keyword, as written
    std::size_t parent = 0; // the block around the Include that brought its file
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

    // Each once, spelled as it first appears.
    std::vector<std::string> block_keywords(const Block& block) const;
};

// `text` is that of the file at `path`. Lines at which ssh would stop become warnings. Fails only for too
// much text or too many files.
Result<ParsedConfig, std::string> parse_config(const std::filesystem::path& path, std::string_view text,
                                               ConfigFs& files, const ScanContext& context);

} // namespace velith::ssh::config_import
