#include "ssh/config_import/resolve.h"

#include "ssh/config_import/config_line.h"
#include "ssh/config_import/jump_hosts.h"
#include "ssh/config_import/wildcard.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <set>
#include <unordered_map>

namespace velith::ssh::config_import {

namespace {

constexpr std::size_t most_hosts = 5000;
constexpr std::size_t most_comparisons = 30'000'000;
constexpr std::size_t most_pattern_work = 1'000'000'000;
constexpr std::size_t longest_hostname = 255;
constexpr std::size_t most_options = 1'000'000;
constexpr std::size_t most_option_text = 32 << 20;

// The keywords whose values add up. Of every other keyword the first value wins.
constexpr std::string_view adding_up[] = {"identityfile",  "certificatefile", "localforward",
                                          "remoteforward", "dynamicforward",  "sendenv",
                                          "setenv"};

constexpr std::string_view complex_patterns =
    "has too many or too complex host patterns to match against its hosts";

bool matches(const auto& names, std::string_view alias) {
    bool is_named = false;
    for (const std::string_view name : names)
        if (!name.starts_with('!'))
            is_named = is_named || wildcard_match_within(name, alias);
        else if (wildcard_match_within(name.substr(1), alias))
            return false;
    return is_named;
}

// False only when the block's tests name hosts, and this one isn't among them. Its other tests can be decided
// only while ssh connects, or by running a command.
bool may_apply(const Block& match, std::string_view alias, std::string_view hostname) {
    for (std::size_t i = 0; i < match.tests.size(); ++i) {
        const auto test = text::ascii_lower(match.tests[i]);
        const auto name = std::string_view(test).substr(0, test.find('='));
        if (name == "canonical" || name == "final" || name == "all")
            continue;
        std::string names = test.substr(std::min(name.size() + 1, test.size()));
        if (name.size() == test.size() && ++i < match.tests.size())
            names = text::ascii_lower(match.tests[i]);
        const auto list = text::split(names, ',');
        if ((name == "host" || name == "originalhost") && hostname.size() <= longest_hostname &&
            !matches(list, text::ascii_lower(alias)) && !matches(list, text::ascii_lower(hostname)))
            return false;
    }
    return true;
}

// Of several settings with the same slot only the first one counts.
using Slot = std::pair<std::string_view, std::string_view>;

Slot slot_of(const Setting& setting) {
    if (std::ranges::find(adding_up, setting.key) != std::end(adding_up))
        return {setting.key, setting.value};
    return {setting.key, ""};
}

// Of ProxyJump and ProxyCommand only the first one counts. "ProxyJump none" only rules out later jumps.
std::optional<Slot> other_slot_of(const Setting& setting) {
    if (setting.key == "proxycommand")
        return Slot("proxyjump", "");
    if (setting.key == "proxyjump" && !text::equal_ignoring_ascii_case(setting.value, "none"))
        return Slot("proxycommand", "");
    return {};
}

bool signs_in_with_keys(const ScannedHost& host) {
    return std::ranges::none_of(host.options, [](const ScannedOption& option) {
        const auto value = text::ascii_lower(option.value);
        return option.key == "pubkeyauthentication" && (value == "no" || value == "false");
    });
}

class Resolver {
  public:
    Resolver(const ParsedConfig& config, const std::optional<std::string>& local_user)
        : config_(config), local_user_(local_user) {
        for (std::size_t index = 0; index < config.blocks.size(); ++index) {
            if (config.blocks[index].kind == Block::Kind::match)
                add_match(index);
            for (const std::string_view name : config.blocks[index].names) {
                ++name_count_;
                if (has_wildcard(name)) {
                    pattern_bytes_ += name.size();
                    add_once(with_wildcards_, index);
                } else if (!name.starts_with('!')) {
                    auto& blocks = naming_[name];
                    if (blocks.empty() && is_alias(name))
                        aliases_.push_back(name);
                    add_once(blocks, index);
                }
            }
        }
    }

    Result<Resolution, std::string> resolve_all() {
        if (aliases_.size() > most_hosts)
            return Fail(fmt::format("This configuration names {} hosts; at most {} can be imported at once",
                                    aliases_.size(), most_hosts));
        Resolution all;
        for (const auto alias : aliases_) {
            const auto applying = TRY(blocks_for(alias));
            const auto& naming = naming_.at(alias);
            const auto first = std::ranges::find_if(naming, [&](std::size_t block) {
                return std::ranges::binary_search(applying, config_.blocks[block].parent);
            });
            if (first == naming.end())
                all.skipped.push_back(skip(alias, config_.blocks[naming.front()]));
            else
                all.hosts.push_back(TRY(resolve(alias, config_.blocks[*first].place, applying)));
        }
        TRY(add_jump_hosts(all.hosts, [this](std::string_view name) -> Result<ResolvedHost, std::string> {
            return TRY(resolve(name, {}, TRY(blocks_for(name))));
        }));
        return all;
    }

  private:
    void add_match(std::size_t index) {
        match_blocks_.push_back(index);
        for (const auto& test : config_.blocks[index].tests) {
            name_count_ += 1 + static_cast<std::size_t>(std::ranges::count(test, ','));
            match_bytes_ += test.size();
        }
    }

    static void add_once(std::vector<std::size_t>& blocks, std::size_t block) {
        if (blocks.empty() || blocks.back() != block)
            blocks.push_back(block);
    }

    // Comparing names with blocks must not take for ever.
    Result<void, std::string> count_comparisons(std::string_view name) {
        if ((pattern_work_ += name.size() * (pattern_bytes_ + match_bytes_)) > most_pattern_work)
            return too_much(complex_patterns);
        if ((comparisons_ += name_count_) > most_comparisons)
            return too_much("has too many hosts and blocks to match against each other");
        return {};
    }

    // The blocks with that very name.
    const std::vector<std::size_t>& blocks_with(std::string_view name) const {
        static const std::vector<std::size_t> none;
        const auto found = naming_.find(name);
        return found == naming_.end() ? none : found->second;
    }

    // Whether the setting stands in a block with that very name.
    bool is_own(const Setting& setting, std::string_view name) const {
        return std::ranges::binary_search(blocks_with(name), setting.block);
    }

    // The blocks that apply to a host, in ascending order. Only those with its name or a wildcard need a
    // look.
    Result<std::vector<std::size_t>, std::string> blocks_for(std::string_view alias) {
        TRY(count_comparisons(alias));
        std::vector<std::size_t> candidates;
        std::ranges::set_union(blocks_with(alias), with_wildcards_, std::back_inserter(candidates));
        std::vector<std::size_t> applying{0};
        for (const auto index : candidates)
            if (const auto& block = config_.blocks[index];
                std::ranges::binary_search(applying, block.parent) && matches(block.names, alias))
                applying.push_back(index);
        return applying;
    }

    SkippedHost skip(std::string_view alias, const Block& block) const {
        const auto* under = &config_.blocks[block.parent];
        while (matches(under->names, alias))
            under = &config_.blocks[under->parent];
        // Only the start of the line is kept: it may be huge, and is repeated for each of thousands of names.
        return {std::string(alias),
                text::without_controls(under->keyword + ' ' + under->criteria.substr(0, 4096), 1000),
                config_.files[block.place.file], block.place.line};
    }

    Result<ResolvedHost, std::string> resolve(std::string_view alias, Place place,
                                              const std::vector<std::size_t>& blocks) {
        std::vector<std::size_t> settings;
        for (const auto block : blocks)
            std::ranges::copy(config_.blocks[block].settings, std::back_inserter(settings));
        if ((options_ += settings.size()) > most_options)
            return too_much(fmt::format("applies more than {} options to its hosts", most_options));
        // Into reading order: a block may go on after an Include. Only the host's own keys come first, since
        // ssh tries all keys, but velith uses one.
        std::ranges::sort(settings, {}, [&](std::size_t index) {
            const auto& setting = config_.settings[index];
            return std::pair(setting.key != "identityfile" || !is_own(setting, alias), index);
        });

        ResolvedHost resolved{std::string(alias),
                              {.alias = std::string(alias),
                               .hostname = std::string(alias),
                               .user = local_user_,
                               .userSource = local_user_ ? UserSource::local : UserSource::none,
                               .file = config_.files[place.file],
                               .line = place.line}};
        std::map<Slot, std::size_t> taken;
        for (const auto index : settings) {
            const auto& setting = config_.settings[index];
            TRY(count_text(setting.keyword.size() + setting.value.size()));
            if (taken.contains(slot_of(setting)))
                continue;
            if (setting.is_left_out) {
                auto warning = fmt::format("Its {} is left out: see line {} of {}", setting.keyword,
                                           setting.place.line, config_.files[setting.place.file]);
                TRY(count_text(warning.size()));
                resolved.host.warnings.push_back(std::move(warning));
                continue;
            }
            taken.emplace(slot_of(setting), index);
            if (const auto other = other_slot_of(setting))
                taken.emplace(*other, index);
            TRY(apply(setting, resolved));
        }
        if (!signs_in_with_keys(resolved.host))
            resolved.identity_files = {"none"};
        if (!match_blocks_.empty())
            TRY(warn_of_matches(resolved.host, blocks, taken));
        return resolved;
    }

    // velith applies no Match block, so it warns the user of those that may lead the host somewhere else.
    Result<void, std::string> warn_of_matches(ScannedHost& host, const std::vector<std::size_t>& applying,
                                              std::map<Slot, std::size_t>& taken) {
        // count_comparisons() has limited the work for the name. Match blocks are compared with the address
        // too, which may be far longer.
        if ((match_work_ += std::min(host.hostname.size(), longest_hostname) * match_bytes_) >
            most_pattern_work)
            return too_much(complex_patterns);
        std::vector<std::size_t> named;
        std::ranges::set_union(blocks_with(host.alias), with_wildcards_, std::back_inserter(named));
        std::vector<std::size_t> candidates;
        std::ranges::set_union(named, match_blocks_, std::back_inserter(candidates));
        std::vector<std::size_t> uncertain;
        for (const auto index : candidates) {
            const auto& block = config_.blocks[index];
            const bool is_inside = std::ranges::binary_search(uncertain, block.parent);
            const bool may_count = block.kind == Block::Kind::match
                                       ? (is_inside || std::ranges::binary_search(applying, block.parent)) &&
                                             may_apply(block, host.alias, host.hostname)
                                       : is_inside && matches(block.names, host.alias);
            if (!may_count)
                continue;
            uncertain.push_back(index);
            for (const auto way : ways_of(index)) {
                const auto& setting = config_.settings[way];
                const auto [first, is_free] = taken.emplace(slot_of(setting), way);
                if (!is_free && first->second < way)
                    continue;
                first->second = 0; // lower than every index to come, so that the user is warned once
                if (const auto other = other_slot_of(setting))
                    taken.insert_or_assign(*other, 0);
                auto warning =
                    fmt::format("Its {} may come from a Match block: see line {} of {}", setting.keyword,
                                setting.place.line, config_.files[setting.place.file]);
                TRY(count_text(warning.size()));
                host.warnings.push_back(std::move(warning));
            }
        }
        return {};
    }

    // The settings of a block that decide where a host leads (see tells_the_way), only the first of each
    // slot.
    const std::vector<std::size_t>& ways_of(std::size_t block) {
        const auto [known, is_new] = ways_.try_emplace(block);
        if (is_new)
            for (const auto index : config_.blocks[block].settings)
                if (const auto slot = slot_of(config_.settings[index]);
                    tells_the_way(config_.settings[index].key) &&
                    std::ranges::none_of(known->second, [&](std::size_t other) {
                        return slot_of(config_.settings[other]) == slot;
                    }))
                    known->second.push_back(index);
        return known->second;
    }

    Result<void, std::string> apply(const Setting& setting, ResolvedHost& resolved) {
        auto& host = resolved.host;
        if (setting.key == "hostname") {
            host.hostname = TRY(expand_hostname(setting.value, host.alias, most_option_text));
            host.hostnameExplicit = true;
            return count_text(host.hostname.size());
        }
        if (setting.key == "user") {
            host.user = setting.value;
            host.userSource = UserSource::config;
        } else if (setting.key == "port") {
            host.port = *read_port(setting.value);
        } else if (setting.key == "identityfile") {
            resolved.identity_files.push_back(setting.value);
        } else {
            const auto origin = setting.block == 0            ? OptionOrigin::global
                                : is_own(setting, host.alias) ? OptionOrigin::host
                                                              : OptionOrigin::pattern;
            host.options.push_back({setting.key, setting.keyword, setting.value, origin});
        }
        return {};
    }

    Result<void, std::string> count_text(std::size_t size) {
        if ((option_text_ += size) > most_option_text)
            return too_much(
                fmt::format("applies more than {} MiB of options to its hosts", most_option_text >> 20));
        return {};
    }

    const ParsedConfig& config_;
    const std::optional<std::string>& local_user_;
    std::vector<std::string_view> aliases_;                                 // in order of appearance
    std::unordered_map<std::string_view, std::vector<std::size_t>> naming_; // the blocks with that very name
    std::vector<std::size_t> with_wildcards_;
    std::vector<std::size_t> match_blocks_;
    std::unordered_map<std::size_t, std::vector<std::size_t>> ways_;
    std::size_t name_count_ = 0;
    std::size_t comparisons_ = 0;
    std::size_t pattern_work_ = 0;
    std::size_t pattern_bytes_ = 0;
    std::size_t match_bytes_ = 0;
    std::size_t match_work_ = 0;
    std::size_t options_ = 0;
    std::size_t option_text_ = 0;
};

} // namespace

Result<Resolution, std::string> resolve_all(const ParsedConfig& config,
                                            const std::optional<std::string>& local_user) {
    return Resolver(config, local_user).resolve_all();
}

HostTokens tokens_of(const ResolvedHost& resolved) {
    const auto& host = resolved.host;
    // By the time it expands tokens, ssh has put the address into lower case.
    return {resolved.name, text::ascii_lower(host.hostname), std::to_string(host.port),
            host.user ? *host.user : std::string_view()};
}

bool is_alias(std::string_view name) {
    return !has_wildcard(name) && !name.contains('!');
}

} // namespace velith::ssh::config_import
