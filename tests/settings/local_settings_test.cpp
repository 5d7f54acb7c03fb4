/*
 * Checks how settings.local.json is read and what stands in for a value that is missing, of the
 * wrong type or in a damaged file. The fixture puts the stores of a windowless app into a
 * temporary folder; tests fill the file directly or through the stores and then ask the readers.
 */
#include "settings/local_settings.h"
#include "shell/stores.h"
#include "ssh/host_key/policy.h"
#include "ssh/keepalive/keepalive.h"
#include "support/temporary_folder.h"
#include "utils/files.h"

#include <gtest/gtest.h>

namespace velith {
namespace {

class LocalSettings : public testing::Test {
  protected:
    LocalSettings() {
        // Nothing here listens for changes, so the callback is empty.
        app.manage<shell::Stores>(folder.path(), [](const auto&) {});
    }

    void write(std::string_view text) { ASSERT_TRUE(replace_file(folder / "settings.local.json", text)); }

    // Declared before the app and so destroyed after it: the stores do not lose their folder while
    // they still exist.
    support::TemporaryFolder folder;
    shell::App app = shell::App::without_windows();
};

TEST_F(LocalSettings, AreReadAfreshEachTime) {
    write(R"({"selfHostedUrl":"https://own","sshKeepalive":"15s"})");
    EXPECT_EQ(local_settings::read_configured_selfhosted_url(app), "https://own");
    EXPECT_EQ(ssh::Keepalive::from_settings(app).display(), "every 15s");
    EXPECT_FALSE(local_settings::read(app, "sshHostKeyPolicy"));

    auto& stores = app.stores();
    // An empty text is a value and stays one, while a number or null counts as no setting.
    for (const auto& [value, expected] :
         std::initializer_list<std::pair<json::Value, std::optional<std::string>>>{
             {"", ""}, {5, std::nullopt}, {nullptr, std::nullopt}}) {
        ASSERT_TRUE(stores.set("settings.local.json", "selfHostedUrl", value));
        EXPECT_EQ(local_settings::read_configured_selfhosted_url(app), expected);
    }
}

TEST_F(LocalSettings, AreAbsentWhenTheirFileIsDamaged) {
    write("{");
    EXPECT_FALSE(local_settings::read_configured_selfhosted_url(app));
    EXPECT_EQ(ssh::Keepalive::from_settings(app).display(), "every 30s");
    EXPECT_EQ(ssh::HostKeyPolicy::from_settings(app).display(),
              "always ask"); // it may have been a strict one
    // Reading leaves the damaged file as it was.
    EXPECT_EQ(read_file(folder / "settings.local.json"), "{");
}

TEST(Keepalive, IsEvery30SecondsUnlessSaidOtherwise) {
    // Only the exact texts count: another case, a leading space or a missing unit falls back to 30
    // seconds. nullptr is a JSON null, std::nullopt a missing key.
    const std::pair<std::optional<json::Value>, const char*> rows[] = {
        {"off", "off"},       {"15s", "every 15s"},   {"30s", "every 30s"},        {"60s", "every 60s"},
        {"OFF", "every 30s"}, {" 30s", "every 30s"},  {"15", "every 30s"},         {"45s", "every 30s"},
        {15, "every 30s"},    {nullptr, "every 30s"}, {std::nullopt, "every 30s"},
    };
    for (const auto& [setting, expected] : rows)
        EXPECT_EQ(ssh::Keepalive::parse(setting).display(), expected);
    EXPECT_EQ(ssh::Keepalive::parse("60s").interval, std::chrono::minutes(1));
    EXPECT_FALSE(ssh::Keepalive::parse("off").interval);
}

} // namespace
} // namespace velith
