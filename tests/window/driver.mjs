// Starts the program for tests under a WebDriver and gives its first window's page, which leads to the others.
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'

export const program = process.env.VELITH_PROGRAM
export const pause = time => new Promise(resolve => setTimeout(resolve, time))

// Benchmarks and pictures have no network of their own, and two of them can run at once.
let lastPort = 10_000 + (process.pid % 1000) * 20

/** Below those that the system hands out by itself: such a one could be somebody else's before it is used. */
export async function freePort() {
  const port = ++lastPort
  const server = createServer().listen(port, '127.0.0.1')
  const isFree = await once(server, 'listening').then(
    () => true,
    () => false,
  )
  server.close()
  return isFree ? port : freePort()
}

/** The windows that this test has opened. */
const opened = new Set()

/** What the windows show, for whoever has only the output of a test that gave up. A page that hangs says nothing. */
const shownByWindows = () =>
  Promise.all(
    [...opened].map(window =>
      Promise.race([
        pause(10_000),
        window
          .run(() => `${document.body.innerText}\n${globalThis.noted ?? ''}`)
          .catch(({ message }) => message),
      ]),
    ),
  )

/** Asks again and again until the answer is as wanted; gives up after four minutes. */
export async function until(ask, isWanted = answer => answer) {
  for (const end = Date.now() + 240_000; ; await pause(20)) {
    const answer = await ask()
    if (isWanted(answer)) return answer
    if (Date.now() > end)
      throw Error(
        [`still ${JSON.stringify(answer)}`, ...(await shownByWindows())].join('\n\nA window shows:\n'),
      )
  }
}

/** The driver names an element in one step and uses it in another: in between the page can drop or cover it. */
const whenRedrawn = answer => failure => {
  if (
    ['stale element reference', 'element click intercepted', 'element not interactable'].includes(
      failure.cause,
    ) ||
    /stale element/i.test(failure.message)
  )
    return answer
  throw failure
}

/**
 * Notes in the page what its notices say, which go by themselves after some seconds. The next key or press begins anew:
 * what was said before is no answer to it.
 */
function noteNotices() {
  const notices = document.querySelector('section[aria-label^=Notifications]')
  if (!notices || 'noted' in globalThis) return
  globalThis.noted = ''
  const observer = new MutationObserver(() => (noted += `\n${notices.innerText}`))
  observer.observe(notices, { childList: true, subtree: true, characterData: true })
  for (const event of ['keydown', 'pointerdown']) addEventListener(event, () => (noted = ''), true)
}

const asArgument = element => ({ 'element-6066-11e4-a52e-4f735466cecf': element.split('/').at(-1) })

const candidates = {
  textbox: 'input:not([type=checkbox]), textarea',
  checkbox: '[role=checkbox]',
  option: '[role=option]',
  menuitem: '[role=menuitem]',
  button: 'button, [role=button]',
  link: 'a',
  combobox: '[role=combobox]',
  radio: '[role=radio]',
  spinbutton: '[role=spinbutton]',
  tab: '[role=tab]',
  switch: '[role=switch]',
}

export const openWindow = (...args) => openProgram(program, ...args)

export const openProgram = (binary, ...args) => openIn(process.env, binary, args)

/** A second computer, with a screen, a home and a keyring of its own. Only the driver can type and click there. */
export async function anotherDevice() {
  const session = join(import.meta.dirname, '../../tools/session')
  const script = 'console.log(JSON.stringify(process.env)); process.stdin.resume()'
  const desktop = spawn(session, [process.execPath, '-e', script], { stdio: ['pipe', 'pipe', 'inherit'] })
  const env = JSON.parse((await once(createInterface(desktop.stdout), 'line'))[0])
  return {
    home: env.HOME,
    openWindow: (...args) => openIn(env, program, args),
    close: () => (desktop.stdin.end(), once(desktop, 'exit')),
  }
}

/** Whether a process of the group runs. In many containers nobody takes in orphans, and they stay when they have ended. */
const hasRunning = group =>
  new RegExp(`^ *${group} [^Z]`, 'm').test(String(execFileSync('ps', ['-e', '-o', 'pgid=', '-o', 'state='])))

async function openIn(env, binary, args) {
  const port = await freePort()
  // With as many open files as on a usual desktop; Node.js has raised the limit for itself and what it starts.
  const driver = spawn('prlimit', ['--nofile=1024:', 'WebKitWebDriver', `--port=${port}`], {
    env,
    stdio: ['ignore', 'ignore', 'inherit'],
    detached: true, // a process group of its own
  })
  const send = async (method, path, body) => {
    const answer = await fetch(`http://127.0.0.1:${port}${path}`, {
      method,
      body: body && JSON.stringify(body),
    })
    const { value } = await answer.json()
    if (value?.error) throw Error(value.message || value.error, { cause: value.error })
    return value
  }
  await until(() => send('GET', '/status').catch(() => false))
  const options = { binary, args: ['--automation', ...args] }
  const capabilities = { alwaysMatch: { 'webkitgtk:browserOptions': options } }
  const session = `/session/${(await send('POST', '/session', { capabilities })).sessionId}`

  await send('POST', `${session}/timeouts`, { script: 280_000 }) // a busy machine needs its time

  // The driver speaks to one window at a time.
  let current = await send('GET', `${session}/window`)
  const running = {
    ask: async (handle, method, path, body) => {
      if (current !== handle && method !== 'DELETE') {
        current = undefined
        await send('POST', `${session}/window`, { handle })
        current = handle
      }
      return send(method, session + path, body)
    },
    handles: () => send('GET', `${session}/window/handles`),
    // A driver that has lost its session leaves the program running, and the test would wait for it.
    stop: async () => {
      driver.kill()
      for (const end = Date.now() + 10_000; hasRunning(driver.pid); await pause(50))
        if (Date.now() > end) process.kill(-driver.pid, 'SIGKILL')
    },
    kill: async () => {
      // The program may have ended by itself. A driver that goes on would keep the test from its end.
      spawnSync('pkill', ['-KILL', '-P', String(driver.pid)])
      driver.kill()
      await once(driver, 'exit')
    },
  }
  const window = pageOf(running, current)
  await window.pageIsReady()
  opened.add(window)
  return window
}

function pageOf(running, handle) {
  const runOn = (element, script) =>
    window.ask('POST', '/execute/sync', { script, args: [asArgument(element)] })

  const window = {
    ask: (method, path, body) => running.ask(handle, method, path, body),
    /** The pages of all windows, hidden ones too, in no order. */
    pages: async () => (await running.handles()).map(handle => pageOf(running, handle)),
    /** Runs the function in the page and gives what it resolves to. */
    run: async (script, ...args) => {
      const { ok, no } = await window.ask('POST', '/execute/async', {
        script: `;(${noteNotices})()
          const done = arguments[arguments.length - 1]
          const run = async () => (${script})(...[...arguments].slice(0, -1))
          run().then(ok => done({ ok: ok ?? null }), no => done({ no: String(no?.message ?? no) }))`,
        args,
      })
      if (no !== undefined) throw Error(no)
      return ok
    },
    /** The command's answer, or the text with which it was refused. */
    call: (command, args = {}) =>
      window.run((command, args) => velith.call(command, args).catch(refusal => refusal), command, args),
    /**
     * Gives a function that tells the commands which the page has called since, each with its arguments. Left out
     * is what the timers of the backups ask, 30 and 45 seconds after a vault was opened and then once an hour.
     */
    watchCalls: async () => {
      await window.run(() => {
        const port = Object.getPrototypeOf(webkit.messageHandlers.velith)
        const post = (globalThis.unwatchedPost ??= port.postMessage)
        globalThis.calls = []
        port.postMessage = function (message) {
          const [, , , command, args] = message.split('\0')
          const isTimed = command === 'vault_backup_status' || args?.includes('toBackUp')
          if (command && !isTimed) calls.push([command, args])
          return post.call(this, message)
        }
      })
      return async () => (await window.run(() => calls)).map(([command, args]) => [command, JSON.parse(args)])
    },
    pageIsReady: () => until(() => window.run(() => typeof velith === 'object').catch(() => false)),
    /** Makes a vault without a password and goes to its hosts. */
    openVault: async (displayName = 'Test') => {
      await window.run(async displayName => {
        await velith.call('cache_init_device')
        const { userId } = await velith.call('km_local_vault_create', {
          input: { password: null, displayName },
        })
        await velith.call('cache_set_active_user_verified', { userId })
        location.href = '/hosts'
      }, displayName)
      await window.appears('section[aria-label=Hosts]')
      await window.canBeUsed()
    },
    /** Seals a payload as the page does and stores it, with more columns if any; gives the record's id. */
    storeRecord: (table, payload, columns = {}) =>
      window.run(
        async (table, payload, columns) => {
          const userId = await velith.call('km_get_user_id')
          const { id = crypto.randomUUID() } = columns
          const sealed = await velith.call('km_create_vault_entry', {
            payloadJson: JSON.stringify({ ...payload, createdAt: 1, schemaVersion: 1 }),
            entryId: id,
            expectedUserId: userId,
            personalWorkspaceId: userId,
          })
          const owner = { cacheOwnerUserId: userId, source: 'device', userId, personalWorkspaceId: userId }
          const row = { id, ...owner, ...sealed, createdAt: 1, updatedAt: 1, ...columns }
          const names = Object.keys(row)
          await velith.call('cache_execute_sql', {
            sql: `INSERT INTO ${table} ("${names.join('", "')}") VALUES (${names.map((_, i) => `?${i + 1}`)})`,
            params: Object.values(row),
            method: 'run',
          })
          return id
        },
        table,
        payload,
        columns,
      ),
    /** The rows that a query finds in the cache. */
    query: async sql => (await window.call('cache_execute_sql', { sql, params: [], method: 'all' })).rows,
    /** Loads the page anew, so that it reads what was stored behind its back. */
    reload: async () => {
      await window.ask('POST', '/refresh', {})
      await window.canBeUsed()
    },
    /** Once the start-up mark has gone, and the unlock screen unless it asks, people can use what is there. */
    canBeUsed: () => {
      const isUncovered = () => {
        const has = selector => document.querySelector(selector) !== null
        const isCovered =
          has('.unlock-layer:not([inert])') &&
          (has('[data-shell-arrival]') || !has('.unlock-layer h1, .unlock-layer h2'))
        return has('main') && !has('.splash-mark') && !isCovered
      }
      return until(() => window.run(isUncovered).catch(() => false)) // another page may just take its place
    },
    /** Where an element or the first match of a selector that shows stands, once nothing moves it any more. */
    boxOf: wanted =>
      window.run(async wanted => {
        const find = () =>
          typeof wanted === 'string'
            ? [...document.querySelectorAll(wanted)].find(found => found.checkVisibility())
            : wanted
        // A hidden page draws no frames.
        const frame = () => new Promise(done => (requestAnimationFrame(done), setTimeout(done, 1000)))
        const isUnderWay = ({ playState, effect }) =>
          playState === 'running' && effect.getComputedTiming().endTime !== Infinity
        const isMoving = element =>
          element !== null && (element.getAnimations().some(isUnderWay) || isMoving(element.parentElement))
        for (let last; ; await frame(), await frame()) {
          const element = find()
          const box = element?.getBoundingClientRect().toJSON()
          const now = box && !isMoving(element) && JSON.stringify(box)
          if (now && now === last) return box
          last = now
        }
      }, wanted),
    /** The element that a screen reader calls so, once it is there. */
    find: (role, name) =>
      until(async () => {
        const found = await window
          .ask('POST', '/elements', { using: 'css selector', value: candidates[role] })
          .catch(whenRedrawn([]))
        for (const element of found) {
          const path = `/element/${Object.values(element)[0]}`
          const label = await window.ask('GET', `${path}/computedlabel`).catch(() => '')
          if (label === name) return path
        }
      }),
    /** Does something with that element; with its successor when the page has drawn it anew meanwhile. */
    use: (role, name, action) =>
      until(async () => action(await window.find(role, name)).then(() => true, whenRedrawn(false))),
    click: (role, name) =>
      window.use(role, name, async element => {
        // The driver measures first and presses later: it would miss what is still on its way.
        await window.boxOf(asArgument(element))
        await window.hasBeenRead()
        await window.ask('POST', `${element}/click`, {})
      }),
    /** A question that comes by itself takes a press only once a person can have read it; then it has the keyboard. */
    hasBeenRead: () =>
      until(() =>
        window.run(() => {
          const asks = document.querySelector('[role=alertdialog][data-open]') !== null
          return !asks || document.activeElement.closest('[role=alertdialog]') !== null
        }),
      ),
    /** Types into the field of that name, in place of what is there. */
    type: (name, text) =>
      window.use('textbox', name, async field => {
        // The page doesn't hear of it when the driver clears a field.
        await runOn(field, "arguments[0].focus(); arguments[0].select(); document.execCommand('delete')")
        if (text) await window.ask('POST', `${field}/value`, { text })
      }),
    has: selector => window.run(selector => document.querySelector(selector) !== null, selector),
    appears: selector => until(() => window.has(selector).catch(() => false)),
    vanishes: selector => until(async () => !(await window.has(selector))),
    /** The text shows, or a notice has said it since the last key or press. */
    sees: text =>
      until(
        () => window.run(() => `${document.body.innerText}\n${globalThis.noted ?? ''}`).catch(() => ''),
        shown => shown.includes(text),
      ),
    seesNoMore: text => until(() => window.run(text => !document.body.innerText.includes(text), text)),
    picture: async () => {
      // The driver waits until the page is drawn again, which one that stands still never is.
      await window.run(() => {
        const dot = document.body.appendChild(document.createElement('i'))
        dot.id = 'redrawn'
        dot.style = 'position: fixed; top: 0; left: 0; width: 1px; height: 1px; z-index: 999'
        const redraw = () => {
          dot.style.background = `#0000000${performance.now() & 1}`
          if (dot.isConnected) requestAnimationFrame(redraw)
        }
        return new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))).then(redraw)
      })
      const picture = await window.ask('GET', '/screenshot')
      await window.run(() => document.getElementById('redrawn').remove())
      return Buffer.from(picture, 'base64')
    },
    /** As a power cut does: the program gets no chance to finish anything. */
    kill: running.kill,
    close: async () => {
      await window.ask('DELETE', '').catch(() => {})
      await running.stop()
    },
  }
  return window
}
