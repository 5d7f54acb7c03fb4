// The program's back end without a window, for tests that run the page's logic on several devices at once.
// back_end FOLDER [TRUST] reads lines "NUMBER COMMAND ARGUMENTS" and answers each with "NUMBER 1 JSON" or
// "NUMBER 0 TEXT".
#include "accounts/local_vaults/local_vaults.h"
#include "cache/files/device_cache.h"
#include "keychain/keychain.h"
#include "kt/transparency.h"
#include "kt/trust.h"
#include "lib/commands.h"
#include "lib/start_up.h"
#include "shell/stores.h"
#include "shell/window_link.h"
#include "utils/files.h"
#include "utils/log.h"
#include "utils/tasks.h"

#include <cstdio>
#include <fmt/format.h>
#include <iostream>
#include <unistd.h>

using namespace velith;

// A file for each item, so that every device has a keyring of its own which outlasts a kill.
static void use_keyring_in(const std::filesystem::path& folder) {
    // The first argument, unused in all three, doesn't tell items apart: the account alone names
    // the file.
    keychain::use_secret_store({
        [=](const auto&, const auto& account) -> Result<std::optional<crypto::SecureBytes>, std::string> {
            // A file that can't be read counts as an item that was never stored, not as an error.
            const auto secret = read_file(folder / account);
            return secret ? std::optional(crypto::SecureBytes(as_bytes(*secret))) : std::nullopt;
        },
        [=](const auto&, const auto& account, ByteView secret) -> Result<void, std::string> {
            replace_file(folder / account, as_text(secret)).value();
            return {};
        },
        [=](const auto&, const auto& account) -> Result<void, std::string> {
            // Removing an absent file doesn't fail either.
            std::filesystem::remove(folder / account);
            return {};
        },
    });
}

int main(int count, char** arguments) {
    const std::filesystem::path folder = arguments[1];
    log::set_level(log::Level::error);
    // Has to come before the device cache, which is given the function that loads the device's
    // seed from the keychain.
    use_keyring_in(folder);

    auto app = shell::App::without_windows({.data = folder});
    shell::AppConfig config;
    config.environments[config.identifier] = {};
    lib::StartUp start_up{app, config};
    app.manage<shell::Stores>(folder, [](auto&) {}).open("settings.local.json").value();
    lib::make_shared_state(start_up);
    auto& cache = app.manage<cache::DeviceCache>(keychain::load_or_generate_device_seed, folder);
    // The key manager's state has to exist by now. Costs this low make Argon2 quick, which suits
    // tests but no real vault.
    app.manage<accounts::LocalVaults>(*app.state<key_manager::KeyManagerState>(), cache,
                                      accounts::LocalVaultSetting(crypto::Argon2Params{8, 1, 1}));
    app.manage<kt::Transparency>(
        cache, count > 2 ? &app.manage<kt::Trust>(kt::read_trust(arguments[2]).value()) : nullptr);
    shell::Commands commands;
    lib::register_commands(commands);

    // All commands share this link, so they seem to come from one page.
    const auto page = std::make_shared<shell::WindowLink>();
    page->label = "main";
    std::string number, name, text;
    // "7 list {}" gives the number "7", the name "list" and the rest of the line as arguments,
    // which therefore can't contain a line break. Each line gets its own task with copies of the
    // strings, as the next line overwrites them. Answers may come in another order; the number
    // tells whose they are.
    while (std::cin >> number >> name && std::getline(std::cin, text))
        tasks::spawn([=, &app, &commands] {
            shell::Window window{page};
            const auto* command = commands.find(name);
            // An unknown name is answered too, or its caller would wait for ever.
            const auto answer = command ? commands.run(*command, name, app, window, text)
                                        : shell::Answer::failure("Command " + name + " not found");
            fmt::print("{} {:d} {}\n", number, answer.ok, answer.text.view());
            // Output to a pipe is buffered, and the reader needs each answer now.
            std::fflush(stdout);
        });
    // Tasks may still be using app and commands, so the process ends without destroying them.
    _exit(0);
}
