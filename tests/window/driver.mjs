// Starts the program for tests under a WebDriver and gives its first window's page.
import { spawn } from "node:child_process";

const pause = (time) => new Promise((resolve) => setTimeout(resolve, time));

export async function openWindow(program, { args = [], port = 4444 } = {}) {
  const driver = spawn("WebKitWebDriver", [`--port=${port}`], {
    stdio: ["ignore", "inherit", "inherit"],
  });
  const ask = async (method, path, body) => {
    const answer = await fetch(`http://127.0.0.1:${port}${path}`, {
      method,
      body: body && JSON.stringify(body),
    });
    const { value } = await answer.json();
    if (value?.error) throw Error(value.message);
    return value;
  };
  for (;;) {
    try {
      await ask("GET", "/status");
      break;
    } catch {
      await pause(20);
    }
  }
  const options = { binary: program, args: ["--automation", ...args] };
  const capabilities = { alwaysMatch: { "webkitgtk:browserOptions": options } };
  const session = `/session/${(await ask("POST", "/session", { capabilities })).sessionId}`;

  const window = {
    ask: (method, path, body) => ask(method, session + path, body),
    /** Runs the function in the page and gives what it resolves to. */
    run: async (script, ...args) => {
      const { ok, no } = await ask("POST", `${session}/execute/async`, {
        script: `const done = arguments[arguments.length - 1]
          Promise.resolve((${script})(...[...arguments].slice(0, -1)))
            .then(ok => done({ ok: ok === undefined ? null : ok }), no => done({ no: String(no?.message ?? no) }))`,
        args,
      });
      if (no !== undefined) throw Error(no);
      return ok;
    },
    /** A command's answer; it throws with the back end's own text. */
    call: (command, args = {}) =>
      window.run((command, args) => velith.call(command, args), command, args),
    refusal: (command, args = {}) =>
      window.run(
        (command, args) =>
          velith
            .call(command, args)
            .then((answer) => `answered ${JSON.stringify(answer)}`, String),
        command,
        args,
      ),
    waitForPage: async () => {
      while (
        !(await ask("POST", `${session}/execute/sync`, {
          script: 'return typeof velith === "object"',
          args: [],
        }))
      )
        await pause(20);
    },
    picture: async () => {
      await window.run(
        () =>
          new Promise((done) =>
            requestAnimationFrame(() => requestAnimationFrame(done)),
          ),
      );
      return Buffer.from(await ask("GET", `${session}/screenshot`), "base64");
    },
    close: async () => {
      await ask("DELETE", session).catch(() => {});
      driver.kill();
    },
  };
  await window.waitForPage();
  return window;
}
