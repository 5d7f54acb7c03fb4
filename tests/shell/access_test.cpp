/*
 * Checks which commands a window may call, which addresses its page may request and which links
 * may be opened on the desktop. Most tests ask one shared authority, built from the built-in
 * command table and the scopes in the app's own configuration, so they pin what is really granted.
 * Two tests build an authority of their own, because they need a denial or a scope that the shared
 * one lacks.
 */
#include "config/app.json.h"
#include "shell/access.h"

#include <gtest/gtest.h>

namespace velith::shell {
namespace {

// Built on the first call and kept for the whole run, so the configuration is parsed once and the
// tests must not depend on changing it.
const AccessAuthority& access() {
    static const AccessAuthority access(CommandAccessTable::built_in(),
                                        AppConfig::parse(config::app_json).value().scopes);
    return access;
}

// Gives the caller by its label alone and leaves its second field at the default; the test of
// whole keys sets that field to false.
bool may_call(std::string_view label, std::string_view key) {
    return access().check(key, {label}).has_value();
}

TEST(Access, GivesEachKindOfWindowItsCommands) {
    const auto& table = access().table();
    std::size_t grants = 0;
    for (const auto& [key, list] : table.allowed_grants)
        grants += list.size();
    // These totals are pinned on purpose: whoever adds or removes a command or a grant has to
    // change them too. With 685 grants for 481 keys, some keys hold more than one.
    EXPECT_EQ(table.allowed_grants.size(), 481u);
    EXPECT_EQ(grants, 685u);
    EXPECT_TRUE(table.denied_grants.empty());

    // The main window gets as many commands as the table has keys. "detached-" passes with nothing
    // behind the dash while "detached" doesn't, and "main2", "Main" and "*" show that a label is
    // neither cut, folded in case nor read as a pattern.
    const struct {
        const char* label;
        int commands;
    } windows[] = {
        {"main", 481}, {"detached-x", 335}, {"detached-", 335}, {"detached", 0},
        {"Main", 0},   {"main2", 0},        {"other", 0},       {"", 0},
        {"*", 0},
    };

    for (const auto& [label, commands] : windows) {
        int allowed = 0;
        for (const auto& [key, list] : table.allowed_grants)
            allowed += may_call(label, key);
        EXPECT_EQ(allowed, commands) << label;
    }
}

// The key has to match to the letter: another case, dashes for underscores, an "allow-" in front
// or a further "|x" behind finds no grant.
TEST(Access, GoesByTheWholeKey) {
    const struct {
        const char* key;
        bool in_main, in_detached;
    } rows[] = {
        {"ssh_send_data", true, true},
        {"show_main_window", true, true},
        {"fido2_answer_pin_prompt", true, true},
        {"plugin:event|listen", true, true},
        {"plugin:http|fetch", true, true},
        {"km_logout", true, false},
        {"vault_backup_export", true, false},
        {"fido2_verify_pin", true, false},
        {"local_write_text_file", true, false},
        {"plugin:process|restart", true, false},
        {"plugin:window-state|filename", true, false},
        {"plugin:window|set_size", false, false},
        {"plugin:window|destroy", false, false},
        {"plugin:store|load", false, false},
        {"plugin:opener|open_path", false, false},
        {"plugin:notification|notify", false, false},
        {"plugin:os|platform", false, false},
        {"plugin:updater|check", false, false},
        {"no_such", false, false},
        {"KM_LOGOUT", false, false},
        {"km-logout", false, false},
        {"allow-km-logout", false, false},
        {"plugin:store|get|x", false, false},
        {"plugin:core:window|show", false, false},
        {"", false, false},
    };

    for (const auto& [key, in_main, in_detached] : rows) {
        EXPECT_EQ(may_call("main", key), in_main) << key;
        EXPECT_EQ(may_call("detached-1", key), in_detached) << key;
        // The label and key are those of the first check, so for a row allowed in main the false
        // alone causes the refusal.
        EXPECT_FALSE(access().check(key, {"main", false})) << key; // a page from elsewhere
    }
    EXPECT_EQ(access().check("plugin:store|load", {"main"}).error(),
              "Command plugin:store|load not allowed by ACL");
}

TEST(Access, ADenialHoldsInEveryWindow) {
    auto table = CommandAccessTable::built_in();
    // The denial names detached windows, yet main is refused as well: a denied key is denied
    // whatever window the entry names. Other keys, such as ssh_resize_terminal, keep their grants.
    table.denied_grants["ssh_send_data"] = {{{"detached-*"}}};
    const AccessAuthority strict(std::move(table), {});
    EXPECT_FALSE(strict.check("ssh_send_data", {"detached-1"}));
    EXPECT_FALSE(strict.check("ssh_send_data", {"main"}));
    EXPECT_TRUE(strict.check("ssh_resize_terminal", {"main"}));
}

// Scheme, host and port must fit together. A host in capitals and the default port 443 are still
// the same place, whereas port 8443, a longer host name, or the real name put before an "@" or
// into the path lead elsewhere.
TEST(Access, PagesReachTheCloudAlone) {
    const struct {
        const char* url;
        bool allowed;
    } rows[] = {
        {"https://api.velith.invalid/api/health", true},
        {"https://API.velith.invalid:443", true},
        {"https://api.velith.invalid/a/b?c=https://x#d", true},
        {"http://api.velith.invalid/api/health", false},
        {"https://api.velith.invalid:8443/", false},
        {"https://api.velith.invalid.example.com/", false},
        {"https://api.velith.invalid@example.com/", false},
        {"https://example.com/https://api.velith.invalid/", false},
        {"https://api.staging.velith.invalid/", false},
        {"https://localhost/", false},
    };

    for (const auto& [text, allowed] : rows) {
        const auto url = Url::parse(text).value();
        const auto result = access().check_request(url);
        EXPECT_EQ(result.has_value(), allowed) << text;
        if (!result)
            EXPECT_EQ(result.error(), "url not allowed on the configured scope: " + url.text());
    }
}

TEST(Access, DeniedAddressesComeBeforeAllowedOnes) {
    const AccessAuthority access(
        {}, {{"http", {{"https://a.example/", "https://b.example/api/*"}, {"https://a.example/private/*"}}}});
    const auto allowed = [&](const char* url) {
        return access.check_request(Url::parse(url).value()).has_value();
    };
    EXPECT_TRUE(allowed("https://a.example/any/path?and=query")); // no path stands for all
    EXPECT_FALSE(allowed("https://a.example/private/x"));
    EXPECT_TRUE(allowed("https://b.example/api/x/y"));
    EXPECT_FALSE(allowed("https://b.example/"));
}

TEST(Access, LinksOpenInTheDesktopsOwnPrograms) {
    for (const char* url : {"mailto:a@b.c", "tel:1", "http://x", "https://x/y?z"})
        EXPECT_TRUE(access().check_opening(url, {})) << url;
    // The text is compared as it stands, so capitals in the scheme or a leading space are enough
    // for a refusal.
    for (const char* url : {"file:///etc/passwd", "HTTPS://x", " https://x", "javascript:1", "ssh://x", ""})
        EXPECT_EQ(access().check_opening(url, {}).error(), "Not allowed to open url " + std::string(url));
    // Naming a program refuses even an address that passes without one.
    EXPECT_EQ(access().check_opening("https://x", "sh").error(), "Not allowed to open url https://x with sh");
}

} // namespace
} // namespace velith::shell
