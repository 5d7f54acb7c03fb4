// velith for tests: with --automation a WebDriver takes over its first window, and pages can call everything
// by hand as window.velith. The shipped program has none of this.
#include "account_scope/key_manager.h"
#include "account_scope/local_vaults/local_vaults.h"
#include "lib/run.h"
#include "shell/signals.h"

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

int main(int count, char** arguments) {
    constexpr std::string_view label = "--label=";
    constexpr std::string_view account =
        "--account="; // signed in from the start, with 32 times 11 as its key
    lib::run(count, arguments, [&](shell::App app, shell::Setup& setup) {
        for (std::string_view argument : std::span(arguments, count)) {
            if (argument == "--automation") {
                setup.automation = shell::Automation{page_script, start_automation};
                // Passwords that open at once: what they cost otherwise is measured elsewhere.
                app.manage<account_scope::LocalVaultSetting>(crypto::Argon2Params{8, 1, 1});
            } else if (argument.starts_with(label))
                setup.windows.front().label = argument.substr(label.size());
            else if (argument.starts_with(account))
                app.state<account_scope::KeyManagerState>()->lock()->set_session(
                    crypto::SecureBytes(Bytes(32, 0x11)), std::string(argument.substr(account.size())), 1);
            else if (argument == "--development-page")
                setup.development_server = "http://localhost:1420/";
        }
    });
}
