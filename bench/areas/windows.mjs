import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'

import { folder, measure, printRatio } from '../compare.mjs'
import { openWindow, pause, printCount } from '../page.mjs'

const { connect, enter, pointer, shows, storeHost, stripIs, tabCalled } =
  await import('../../tests/window/person.mjs')
const { startServer } = await import('../../tests/window/server.mjs')
const desktop = await import('../../tests/window/windows.mjs')
const { detachedPageOf, holdAt, modelHasWindows, placeOf, tab, takeHold } = desktop

const rounds = Number(process.env.ROUNDS ?? 11)
const desk = [1100, 200]

// The last thing that the terminal prints fills it with this colour.
const colour = '11aa55'
const paint = String.raw`printf '\e[48;2;17;170;85m\e[2J\e[0m'; echo painted-$((1+1))`
const untilPainted = ([x, y], ...pointerCommand) =>
  measure('bench/until_colour', ...[x, y, colour, 'xdotool', ...pointerCommand].map(String))[0]

const output = (command, ...args) => execFileSync(command, args.map(String), { encoding: 'utf8' }).trim()

/** Of the web process that the program has started last. */
function newestPageMegabytes(program) {
  const page = output('pgrep', '--newest', '-P', program, 'WebKitWebProces')
  return /^Pss: +(\d+)/m.exec(readFileSync(`/proc/${page}/smaps_rollup`, 'utf8'))[1] / 1024
}

async function secondBareWindow() {
  const bare = spawn(`${folder}/bench/bare_view`, ['two'], { stdio: 'ignore' })
  await pause(3000)
  const megabytes = newestPageMegabytes(bare.pid)
  bare.kill()
  await once(bare, 'exit')
  return megabytes
}

desktop.makeRoom()
const server = await startServer()
const main = await openWindow()

/** Once it has loaded and was prepared. */
async function restedSpare() {
  const spare = await desktop.sparePage(main)
  await pause(2000)
  return spare
}

/** From leaving the window until the text is on the screen. A window of the type "mixed" gets no spare. */
async function pullOut(type) {
  await restedSpare()
  await takeHold(main, tab('moving'))
  await main.run(type => {
    const port = Object.getPrototypeOf(webkit.messageHandlers.velith)
    const post = port.postMessage
    port.postMessage = function (message) {
      return post.call(this, message.replace('"windowType":"connection"', `"windowType":"${type}"`))
    }
  }, type)
  const time = untilPainted([desk[0] + 400, desk[1] + 150], 'mousemove', ...desk)
  pointer.up()
  return time
}

/** From the drop until the last line is drawn. */
async function dropBack() {
  await takeHold(await detachedPageOf(main, 'moving'), tab('moving'))
  await holdAt(await placeOf(main, tab('staying'), [1, 0.5]), () => main.has('[data-drop-gap]'))
  const time = untilPainted([540, 210], 'mouseup', 1)
  await stripIs(main, 'staying', 'moving*')
  await modelHasWindows(main, 1)
  return time
}

const widget = readFileSync(new URL('../../frontend/node_modules/@xterm/xterm/lib/xterm.js', import.meta.url))

/** A terminal of the same size that is given the session's history, until it has drawn it. */
async function widgetAlone() {
  await main.ask('POST', '/execute/sync', { script: `if (!globalThis.Terminal) { ${widget}\n}`, args: [] })
  const { sshSessionId } = await tabCalled(main, 'moving')
  return main.run(async sessionId => {
    const { chunks } = await velith.call('ssh_get_session_history', { sessionId })
    const bytes = await new Blob(chunks.map(chunk => Uint8Array.fromBase64(chunk))).bytes()
    const place = document.body.appendChild(document.createElement('div'))
    place.style = 'position: fixed; inset: 48px 0 0; z-index: 99'
    const term = new Terminal({ cols: 92, rows: 24, scrollback: 10_000 })
    term.open(place)
    const start = performance.now()
    await new Promise(written => term.write(bytes, written))
    await new Promise(drawn => requestAnimationFrame(() => setTimeout(drawn)))
    const time = performance.now() - start
    term.dispose()
    place.remove()
    return time
  }, sshSessionId)
}

/** Every message counts: a page confirms the scripts that it was sent. */
const messagesOf = page =>
  page
    .run(() => {
      const port = Object.getPrototypeOf(webkit.messageHandlers.velith)
      const post = port.postMessage
      globalThis.messages = 0
      port.postMessage = function (message) {
        ++messages
        return post.call(this, message)
      }
    })
    .then(() => () => page.run(() => messages))

try {
  await main.openVault()
  for (const name of ['staying', 'moving']) await storeHost(main, server, name, { os: { id: 'linux' } })
  await main.reload()
  await main.sees('anna@127.0.0.1')
  for (const name of ['staying', 'moving']) await connect(main, name)
  enter(paint)
  await shows(main, 'painted-2')
  const program = output('xdotool', 'getactivewindow', 'getwindowpid')

  const [withSpare, without, spares, bare] = [[], [], [], []]
  for (let round = 0; round < rounds; ++round) {
    withSpare.push(await pullOut('connection'))
    await dropBack()
    await restedSpare()
    spares.push(newestPageMegabytes(program))
    without.push(await pullOut('mixed'))
    await dropBack()
  }
  printRatio('a tab pulled out, with a spare and without', 'ms', 0.4, withSpare, without)

  const counts = [await messagesOf(await restedSpare()), await messagesOf(main)]
  await pause(10_000)
  printCount('calls and scripts in 10 s with a spare', (await counts[0]()) + (await counts[1]()), 0)

  enter(`clear; seq -f '%069g' 75000; ${paint.replace('1+1', '1+2')}`)
  await shows(main, 'painted-3')
  const [drops, alone] = [[], []]
  for (let round = 0; round < rounds; ++round) {
    await pullOut('connection')
    await restedSpare()
    drops.push(await dropBack())
    alone.push(await widgetAlone())
  }
  printRatio('5 MB of history, against the widget alone', 'ms', 4, drops, alone)

  for (let round = 0; round < rounds; ++round) bare.push(await secondBareWindow())
  printRatio('memory of the spare', 'MB', 1.4, spares, bare)
} finally {
  pointer.up()
  await main.close()
  server.stop()
}
