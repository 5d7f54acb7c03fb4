// velith for tests: with --automation a WebDriver takes over its first window, and pages can call everything
// by hand as window.velith. The shipped program has none of this.
#include "accounts/local_vaults/local_vaults.h"
#include "fido2/worker.h"
#include "key_manager/key_manager.h"
#include "kt/trust.h"
#include "lib/run.h"
#include "shell/signals.h"
#include "update/installation.h"
#include "utils/fatal.h"
#include "utils/files.h"

#include <fstream>
#include <string_view>
#include <webkit2/webkit2.h>

using namespace velith;

static constexpr char page_script[] = R"js((() => {
  const shell = window.__VELITH_SHELL__
  if (!shell) return
  const plain = event => (event.payload instanceof Uint8Array ? { ...event, payload: [...event.payload] } : event)
  const velith = {
    call: (name, args = {}) => shell.call(name, args),
    listen: async (event, handler) => {
      const number = shell.register(message => handler(plain(message)))
      const eventId = await shell.call('plugin:event|listen', { event, target: { kind: 'Any' }, handler: number })
      return async () => {
        shell.unregister(number)
        await shell.call('plugin:event|unlisten', { event, eventId })
      }
    },
  }
  Object.defineProperty(window, 'velith', { value: Object.freeze(velith) })
})();)js";

static void start_automation(WebKitWebContext* context, const std::function<WebKitWebView*()>& first_view) {
    webkit_web_context_set_automation_allowed(context, TRUE);
    shell::on(context, "automation-started", [first_view](WebKitAutomationSession* session) {
        shell::on(session, "create-web-view", [first_view]() -> WebKitWebView* { return first_view(); });
    });
}

// What a test makes key transparency trust in place of the built-in certificates and logs: no test can get a
// public certificate.
static kt::Trust trust_in_file(std::string_view path) {
    const auto text = read_file(path);
    if (!text)
        fatal("--log-trust: " + text.error().text);
    auto trust = kt::read_trust(*text);
    if (!trust)
        fatal("--log-trust: " + trust.error());
    return std::move(*trust);
}

// With this argument, updates replace the given file and not this program's own, which with sanitizers is too
// large to be fetched and hashed in every test.
constexpr std::string_view program_file = "--program-file=";

// A program whose file ends with the line "velith-version=1.4.2" runs as that version: so tests can update
// from one version to another.
static std::optional<std::string> appended_version(const std::string& path) {
    constexpr std::string_view name = "\nvelith-version=";
    std::string tail(128, '\0');
    std::ifstream file(path, std::ios::binary);
    file.seekg(-std::ssize(tail), std::ios::end).read(tail.data(), std::ssize(tail));
    const auto at = tail.rfind(name);
    if (at == tail.npos)
        return std::nullopt;
    return tail.substr(at + name.size(), tail.find('\n', at + 1) - at - name.size());
}

static void configure(std::span<char*> arguments, shell::AppConfig& config) {
    std::string file = "/proc/self/exe";
    for (std::string_view argument : arguments) {
        const std::string value(argument.substr(argument.find('=') + 1));
        if (argument.starts_with("--release-service="))
            config.environments.at(config.identifier).releaseApiUrl = value;
        else if (argument.starts_with("--release-ca="))
            setenv("SSL_CERT_FILE", value.c_str(), 1); // the system's folder of certificates still counts
        else if (argument.starts_with("--updater-key="))
            config.updater.pubkey = value;
        else if (argument.starts_with("--manifest-keys="))
            config.updater.manifestKeys = value;
        else if (argument.starts_with(program_file))
            file = value;
        else if (argument.starts_with("--cloud=")) {
            // Only a test or development build accepts a cloud on the same computer.
            config.identifier = "com.morbask.velith.test";
            config.environments.at(config.identifier).apiUrl = value;
        }
    }
    config.versionText = appended_version(file).value_or(config.versionText);
}

int main(int count, char** arguments) {
    constexpr std::string_view label = "--label=";
    constexpr std::string_view log_trust = "--log-trust=";
    constexpr std::string_view account =
        "--account="; // signed in from the start; its key is 32 bytes of 0x11
    constexpr std::string_view security_keys = "--security-keys="; // a folder of sockets, in place of USB
    std::string development_server;
    const auto adjust = [&](shell::App app, shell::Setup& setup) {
        for (std::string_view argument : std::span(arguments, count)) {
            if (argument == "--automation") {
                setup.automation = shell::Automation{page_script, start_automation};
                // Passwords are hashed with the least work, so that tests open vaults at once.
                app.manage<accounts::LocalVaultSetting>(crypto::Argon2Params{8, 1, 1});
            } else if (argument.starts_with(label))
                setup.windows.front().label = argument.substr(label.size());
            else if (argument.starts_with(account))
                app.state<key_manager::KeyManagerState>()->lock()->set_session(
                    crypto::SecureBytes(Bytes(32, 0x11)), std::string(argument.substr(account.size())), 1);
            else if (argument.starts_with(security_keys))
                app.state<fido2::HidWorker>()->use_bus(
                    fido2::socket_bus(argument.substr(security_keys.size())));
            else if (argument.starts_with(log_trust))
                app.manage<kt::Trust>(trust_in_file(argument.substr(log_trust.size())));
            else if (argument.starts_with(program_file))
                app.state<update::Installation>()->program = argument.substr(program_file.size());
            else if (argument == "--development-page")
                setup.development_server = development_server;
        }
    };
    lib::run(count, arguments, adjust, [&](shell::AppConfig& config) {
        configure(std::span(arguments, count), config);
        development_server = config.developmentServer;
    });
}
