// velith's window, calling and listening by itself: bench_window calls|events prints milliseconds.
#include "lib/run.h"
#include "utils/tasks.h"

#include <cstdio>
#include <unistd.h>

using namespace velith;

static constexpr char page_script[] = R"js((kind => addEventListener('load', async () => {
  const { call, register } = window.__VELITH_SHELL__, chunks = 1024
  let seen = 0
  const start = performance.now()
  const done = () => call('bench', String(performance.now() - start))
  if (kind === 'calls') {
    for (let i = 0; i < 5000; ++i) await call('system_os_label')
    done()
  } else {
    const handler = register(({ payload }) => (seen += payload.length) === chunks * 196608 && done())
    await call('plugin:event|listen', { event: 'flood', target: { kind: 'Any' }, handler })
    call('bench', 'flood')
  }
})))js";

int main(int count, char** arguments) {
    lib::run(count, arguments, [&](shell::App app, shell::Setup& setup) {
        setup.page_script += std::string(page_script) + "('" + arguments[1] + "');";
        setup.call = [app, call = std::move(setup.call)](shell::Invocation invocation) {
            if (invocation.command != "bench")
                return call(std::move(invocation));
            if (invocation.arguments != "flood") {
                std::printf("%s\n", invocation.arguments.c_str());
                std::fflush(stdout);
                _exit(0);
            }
            tasks::spawn([app]() mutable {
                const std::vector<std::uint8_t> chunk(196608);
                for (int i = 0; i < 1024; ++i)
                    app.emit_bytes("flood", chunk);
            });
        };
    });
}
