/*
 * Checks how the embedded app.json becomes the configuration: which service an identifier selects,
 * which texts are refused, and how versions are ordered.
 */
#include "config/app.json.h"
#include "lib/environment.h"
#include "shell/config.h"
#include "utils/version.h"

#include <gtest/gtest.h>

namespace velith::lib {
namespace {

using shell::AppConfig;

TEST(Config, ItsWholeIdentifierChoosesTheService) {
    const std::pair<const char*, std::string> rows[] = {
        {"com.morbask.velith.test",
         R"({"environment":"staging","apiUrl":"https://api.staging.velith.invalid",)"
         R"("releaseApiUrl":"https://api.staging.velith.invalid","buildChannel":"test",)"
         R"("deeplinkScheme":"velith-test"})"},
        {"com.morbask.velith.other", "null"},
    };
    // Only the identifier is replaced, so the two scripts differ by it alone. The second has the
    // same beginning as the first and still gets null.
    auto config = AppConfig::parse(config::app_json).value();
    for (const auto& [identifier, record] : rows) {
        config.identifier = identifier;
        EXPECT_EQ(environment::init_script(config.environment()),
                  R"(Object.defineProperty(window, "__VELITH_ENVIRONMENT__", { value: Object.freeze()" +
                      record + "), writable: false, configurable: false });");
    }
}

TEST(Config, IsRefusedForATextThatDoesNotParse) {
    const auto version = AppConfig::parse(config::app_json).value().versionText;
    for (const std::string_view good : {std::string_view(version), std::string_view("http://localhost:1420/"),
                                        std::string_view("#0d0c0b")}) {
        // Each round spoils one value in a fresh copy, since "1.2" is neither a full version nor a
        // URL. If a value is no longer in app.json, find gives npos and replace throws, so the
        // test can't pass by doing nothing.
        std::string text(config::app_json);
        text.replace(text.find(good), good.size(), "1.2");
        EXPECT_FALSE(AppConfig::parse(text)) << good;
    }
}

TEST(Config, VersionsHaveTheirPrecedence) {
    // Comparing neighbours is enough if the order is transitive. Numbers count as numbers, so
    // beta.9 comes before beta.15 and 0.6.0 before 0.10.0, and a release follows its own
    // prereleases.
    const char* rising[] = {"0.6.0-1",      "0.6.0-beta", "0.6.0-beta.9", "0.6.0-beta.15",
                            "0.6.0-beta.x", "0.6.0",      "0.10.0"};
    for (std::size_t i = 1; i < std::size(rising); ++i)
        EXPECT_TRUE(Version::parse(rising[i - 1]).value() < Version::parse(rising[i]).value()) << rising[i];
    for (const char* text : {"", "1.2", "01.2.3", "1.2.3-", "1.2.3-01", "1.2.3.4"})
        EXPECT_FALSE(Version::parse(text)) << text;
}

} // namespace
} // namespace velith::lib
