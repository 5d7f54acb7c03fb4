#pragma once

#include "shell/config.h"
#include "utils/result.h"
#include "utils/url.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace velith::shell {

// One reason why a command may be called: the calling window's label matches one of these patterns.
struct CommandGrant {
    std::vector<std::string_view> windows;
};

// By command key: "ssh_send_data", "plugin:store|get".
using CommandGrants = std::map<std::string, std::vector<CommandGrant>, std::less<>>;

struct CommandAccessTable {
    CommandGrants allowed_grants;
    CommandGrants denied_grants; // refuse a command in every window, whatever else allows it

    // From config/commands.tsv and config/shell_commands.tsv.
    static CommandAccessTable built_in();
};

struct Caller {
    std::string_view label; // of the window
    bool is_local = true;   // its page is one of the program's own
};

// Decides which window may call which command, and which addresses pages may request or open. These rules
// never change while the program runs.
class AccessAuthority {
  public:
    AccessAuthority(CommandAccessTable table, std::map<std::string, GrantScope> scopes)
        : table_(std::move(table)), scopes_(std::move(scopes)) {}

    const CommandAccessTable& table() const { return table_; }

    // These three fail with the text that answers the call.
    Result<void, std::string> check(std::string_view key, const Caller& caller) const;
    // For a request that a page makes through the shell, and again for every redirect before it is followed.
    Result<void, std::string> check_request(const Url& url) const;
    // Matches the address as plain text, just as the page gave it, with the allowed patterns. Only the
    // desktop's default program may open an address: a page that names a program is refused.
    Result<void, std::string> check_opening(std::string_view url,
                                            const std::optional<std::string>& program) const;

  private:
    CommandAccessTable table_;
    std::map<std::string, GrantScope> scopes_;
};

} // namespace velith::shell
