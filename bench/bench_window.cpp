// velith's window, calling and listening by itself: bench_window calls|events|folders|folder prints
// milliseconds. Folders are opened all at once, or one by one.
#include "key_manager/key_manager.h"
#include "lib/run.h"
#include "support/records.h"
#include "utils/json.h"
#include "utils/tasks.h"

#include <cstdio>
#include <unistd.h>

using namespace velith;

// A function in parentheses, to which main() appends the call, such as ('calls',[]);. The flood
// ends when exactly 6144 * 32768 = 201,326,592 bytes have come, so both numbers must match the
// loop in main(), or done() is never called. Its listener is registered before the flood is asked
// for, or the first chunks would be missed.
static constexpr char page_script[] = R"js(((kind, folders) => addEventListener('load', async () => {
  const { call, register } = window.__VELITH_SHELL__, chunks = 6144
  // The start is measured by itself: its mark is drawn for over a second, at the cost of every frame.
  while (!document.querySelector('main') || document.getAnimations().length)
    await new Promise(later => setTimeout(later, 200))
  let seen = 0
  const start = performance.now()
  const done = () => call('bench', String(performance.now() - start))
  if (kind === 'calls') {
    for (let i = 0; i < 5000; ++i) await call('system_os_label')
    done()
  } else if (kind === 'folders') {
    await call('folder_decrypt_batch', { encryptedEntries: folders })
    done()
  } else if (kind === 'folder') {
    for (const encryptedEntry of folders) await call('folder_decrypt', { encryptedEntry })
    done()
  } else {
    const handler = register(({ payload }) => (seen += payload.length) === chunks * 32768 && done())
    await call('plugin:event|listen', { event: 'flood', target: { kind: 'Any' }, handler })
    call('bench', 'flood')
  }
})))js";

// A thousand of them, of an account that is signed in.
static std::string folders(const shell::App& app) {
    // The session gets the test data key, so that the app can open the records sealed below.
    app.state<key_manager::KeyManagerState>()->lock()->set_session(test::data_key(), "u1", 1);
    std::vector<vault::EncryptedRecord> records;
    for (int i = 0; i < 1000; ++i)
        records.push_back(test::seal_own(std::to_string(i), "unknown", R"({"name":"Lab","createdAt":1})"));
    return json::to_text(records);
}

int main(int count, char** arguments) {
    lib::run(count, arguments, [&](shell::App app, shell::Setup& setup) {
        const std::string kind = arguments[1];
        // Signing in and sealing happen just for the two kinds that start with "folder"; the
        // others get an empty list.
        setup.page_script += std::string(page_script) + "('" + kind + "'," +
                             (kind.starts_with("folder") ? folders(app) : "[]") + ");";
        // Puts itself before the usual handler, which is moved into the capture before setup.call
        // is replaced. Commands other than "bench" go on to it.
        setup.call = [app, call = std::move(setup.call)](shell::Invocation invocation) {
            if (invocation.command != "bench")
                return call(std::move(invocation));
            if (invocation.arguments != "flood") {
                // Whatever isn't "flood" is the time that the page has measured. _exit leaves out
                // stdio's buffers, hence the flush.
                std::printf("%s\n", invocation.arguments.c_str());
                std::fflush(stdout);
                _exit(0);
            }
            // Runs as a task, so that the page's call is answered while the chunks are still on
            // their way.
            tasks::spawn([app]() mutable {
                const std::vector<std::uint8_t> chunk(32768); // as a terminal sends them
                for (int i = 0; i < 6144; ++i)
                    app.emit_bytes("flood", chunk);
            });
        };
    });
}
