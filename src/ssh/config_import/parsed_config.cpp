#include "ssh/config_import/parsed_config.h"

#include "ssh/config_import/config_line.h"
#include "ssh/config_import/wildcard.h"
#include "utils/text.h"

#include <fmt/format.h>
#include <map>
#include <set>

namespace velith::ssh::config_import {

namespace {

namespace fs = std::filesystem;

constexpr int deepest_include = 16;
constexpr std::size_t most_inclusions = 10'000;
constexpr std::size_t most_text = 16 << 20;
constexpr std::size_t most_warnings = 1000;

constexpr char too_many_files[] = "This configuration includes too many files; it cannot be imported at once";

// What its tokens stand for differs from host to host. Here it is "1", which can be a name, a user and a
// port.
Result<std::string, std::string> try_proxy_jump(std::string_view text) {
    auto expanded = TRY(expand_proxy_jump(text, {"1", "1", "1", "1"}, text.size()));
    for (const auto jump : text::split(expanded, ','))
        TRY(read_jump(jump));
    return expanded;
}

class Parser {
  public:
    Parser(ConfigFs& files, const ScanContext& context) : fs_(files), context_(context) {}

    // Reads a file. What comes before its first Host or Match line belongs to the block `around`, which
    // includes the file.
    Result<void, std::string> read(const fs::path& path, std::string_view text, std::size_t around,
                                   int depth) {
        if ((text_size_ += text.size()) > most_text)
            return Fail(too_many_files);
        // Taken for a part of the first keyword, a byte order mark would hide a Host line.
        if (constexpr std::string_view mark = "\uFEFF"; text.starts_with(mark))
            text.remove_prefix(mark.size());
        Place place{number_of(path), 0};
        auto block = around;
        for (const auto raw : text::split(text, '\n')) {
            ++place.line;
            auto line = split_line(raw);
            if (!line)
                continue;
            if (line->fault.empty())
                line->fault = fault_of_tokens(*line);
            if (!line->fault.empty())
                warn(place, fmt::format("{} is left out: {}",
                                        line->keyword.empty() ? "The line" : line->keyword, line->fault));
            if (line->key == "host" || line->key == "match")
                block = add_block(std::move(*line), around, place);
            else if (line->key != "include")
                add_setting(std::move(*line), block, place);
            else if (line->fault.empty())
                for (const auto& pattern : line->arguments)
                    TRY(include(pattern, block, place, depth + 1));
        }
        return {};
    }

    ParsedConfig finish() && { return std::move(config_); }

  private:
    std::string fault_of_tokens(const ConfigLine& line) const {
        const auto tried = line.key == "hostname" ? expand_hostname(line.arguments[0], "", 0)
                           : line.key == "identityfile"
                               ? expand_identity_file(line.arguments[0], {}, context_, 0)
                           : line.key == "proxyjump" ? try_proxy_jump(line.arguments[0])
                                                     : "";
        return tried ? "" : tried.error();
    }

    std::size_t add_block(ConfigLine line, std::size_t parent, Place place) {
        Block block{Block::Kind::host, {}, std::move(line.keyword), std::string(line.rest), parent, place};
        if (!line.fault.empty())
            block.kind = Block::Kind::unreadable;
        else if (line.key == "host")
            block.names = std::move(line.arguments);
        else if (line.arguments.size() == 1 && text::equal_ignoring_ascii_case(line.arguments[0], "all"))
            block.names = {"*"};
        else {
            block.kind = Block::Kind::match;
            block.tests = std::move(line.arguments);
        }
        config_.blocks.push_back(std::move(block));
        return config_.blocks.size() - 1;
    }

    void add_setting(ConfigLine line, std::size_t block, Place place) {
        const bool is_left_out = !line.fault.empty();
        if (is_left_out && !tells_the_way(line.key))
            return;
        config_.blocks[block].settings.push_back(config_.settings.size());
        config_.settings.push_back({std::move(line.key), std::move(line.keyword),
                                    is_left_out ? "" : fmt::to_string(fmt::join(line.arguments, " ")), block,
                                    place, is_left_out});
    }

    Result<void, std::string> include(const std::string& written, std::size_t block, Place place, int depth) {
        const auto about = [](std::string_view what, std::string_view why) {
            return fmt::format("Include {}: {}", what, why);
        };
        const auto pattern =
            depth > deepest_include
                ? Fail(fmt::format("files include each other more than {} levels deep", deepest_include))
                : expand_include(written, context_);
        if (!pattern) {
            warn(place, about(written, pattern.error()));
            return {};
        }
        auto paths = fs_.glob(*pattern);
        if (!paths)
            return Fail(about(written, paths.error()));
        if ((inclusions_ += std::max<std::size_t>(paths->size(), 1)) > most_inclusions)
            return Fail(too_many_files);
        if (paths->empty() && written.contains('['))
            warn(place, about(written, "velith knows only the wildcards * and ?"));
        else if (paths->empty() && !has_wildcard(written))
            paths->push_back(*pattern); // reading it reports a folder or a device of that name
        for (const auto& path : *paths)
            if (const auto text = fs_.read(path))
                TRY(read(path, text->view(), block, depth));
            else if (text.error() != no_such_file)
                warn(place, about(display(path), text.error()));
        return {};
    }

    std::size_t number_of(const fs::path& path) {
        const auto [known, is_new] = numbers_.emplace(display(path), config_.files.size());
        if (is_new)
            config_.files.push_back(known->first);
        return known->second;
    }

    // A file that is included several times is warned of once.
    void warn(Place place, std::string message) {
        if (warned_.size() > most_warnings)
            return;
        ConfigWarning warning{config_.files[place.file], place.line, std::move(message)};
        if (!warned_.insert(warning).second)
            return;
        if (warned_.size() > most_warnings)
            warning.message = "From here on, lines are left out without a warning: there are too many";
        config_.warnings.push_back(std::move(warning));
    }

    ConfigFs& fs_;
    const ScanContext& context_;
    ParsedConfig config_;
    std::map<std::string, std::size_t> numbers_;
    std::set<ConfigWarning> warned_;
    std::size_t inclusions_ = 0;
    std::size_t text_size_ = 0;
};

} // namespace

bool tells_the_way(std::string_view key) {
    return key == "hostname" || key == "port" || key == "proxyjump" || key == "proxycommand";
}

std::vector<std::string> ParsedConfig::block_keywords(const Block& block) const {
    std::vector<std::string> keywords;
    std::set<std::string_view> seen;
    for (const auto index : block.settings)
        if (const auto& setting = settings[index]; !setting.is_left_out && seen.insert(setting.key).second)
            keywords.push_back(setting.keyword);
    return keywords;
}

Result<ParsedConfig, std::string> parse_config(const fs::path& path, std::string_view text, ConfigFs& files,
                                               const ScanContext& context) {
    Parser parser(files, context);
    TRY(parser.read(path, text, 0, 0));
    return std::move(parser).finish();
}

} // namespace velith::ssh::config_import
