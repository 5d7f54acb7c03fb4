import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

import { measure, printRatio, timeInTurns } from '../compare.mjs'
import { flood, floodFolder } from '../flood.mjs'
import { counting, openWindow, pause, printCount, until } from '../page.mjs'

const { connect, enter, hasPrompt, pick, press, shows, storeHost, write } =
  await import('../../tests/window/person.mjs')
const { startServer } = await import('../../tests/window/server.mjs')

const [columns, rows, kept] = [158, 53, 5000]
const rounds = 5

const folder = floodFolder()
const server = await startServer()
writeFileSync(`${folder}/key`, server.userKey, { mode: 0o600 })

// The peers' time begins once ssh has signed in, as ours does. A terminal tells its cursor's place only when it has
// taken in all that came before the question.
const ssh = `ssh -qt -i ${folder}/key -p ${server.port} -o StrictHostKeyChecking=no anna@127.0.0.1`
writeFileSync(
  `${folder}/flood`,
  String.raw`start=$(date +%s%3N); cat ${folder}/text; read -sdR -p $'\e[6n'; echo $(($(date +%s%3N) - start)) >time`,
)
const peers = {
  xterm: command => ['xterm', '-geometry', `${columns}x${rows}`, '-sl', kept, '-e', command],
  VTE: command => [
    '/usr/bin/python3',
    fileURLToPath(new URL('../vte.py', import.meta.url)),
    columns,
    rows,
    kept,
    command,
  ],
}

async function floodPeer(name) {
  const [program, ...args] = peers[name](`${ssh} bash ${folder}/flood; ${ssh} cat time >${folder}/time`)
  await once(spawn(program, args.map(String), { stdio: 'ignore' }), 'exit')
  return Number(readFileSync(`${folder}/time`, 'utf8'))
}

const window = await openWindow()

/** The shell says how large its terminal is; the window grows until that is right. */
async function fitWindow() {
  const size = await window.run(
    (columns, rows) => {
      const screen = document.querySelector('.xterm-screen')
      const place = screen.closest('.xterm').parentElement.getBoundingClientRect()
      const cell = document.querySelector('.xterm-cursor').getBoundingClientRect()
      const scrollBar = 14
      return [
        innerWidth - place.width + scrollBar + (columns + 0.5) * cell.width,
        innerHeight - place.height + (rows + 0.5) * document.querySelector('.xterm-rows > div').offsetHeight,
      ].map(Math.round)
    },
    columns,
    rows,
  )
  execFileSync('xdotool', ['getactivewindow', 'windowmove', '0', '0', 'windowsize', ...size.map(String)])
  write(`until [ "$(stty size)" = "${rows} ${columns}" ]; do sleep 0.1; done; echo fits-$((1+1))\n`)
  await shows(window, 'fits-2')
}

/** From the last of 80 keys, which come 42 times a second, until the screen shows it. */
async function holdKey() {
  enter(String.raw`printf '\e[m\e[2J\e[H\e[48;2;17;170;85m'; cat >/dev/null`) // each space leaves a green cell
  await until(() => window.run(() => document.querySelector('.focus .xterm-rows').innerText.trim() === ''))
  await pause(1000)
  const place = await window.run(() => {
    const { x, y, width } = document.querySelector('.focus .xterm-cursor').getBoundingClientRect()
    return [x + 79.5 * width, y + 5].map(value => String(Math.round(value)))
  })
  write(' '.repeat(79), 42)
  const [time] = measure('bench/until_colour', ...place, '11aa55', 'xdotool', 'key', 'space')
  press('ctrl+c')
  return time
}

async function holdInBroadcast() {
  press('ctrl+shift+b')
  await window.find('button', 'Stop')
  const time = await holdKey()
  press('ctrl+shift+b')
  await window.seesNoMore('What you type goes to all panes')
  return time
}

try {
  await window.openVault()
  await storeHost(window, server, 'flood', { os: { id: 'linux' } })
  await window.reload()
  await connect(window, 'flood')
  await fitWindow()
  const own = []
  const theirs = { xterm: [], VTE: [] }
  for (let round = 0; round < rounds; ++round) {
    own.push(await flood(window, folder))
    for (const name in peers) theirs[name].push(await floodPeer(name))
    await until(() => window.run(() => document.hasFocus()))
  }
  const times = own.map(({ time }) => time)
  printRatio('20 MB of coloured text, against xterm', 'ms', 0.5, times, theirs.xterm)
  printRatio('the same against VTE', 'ms', 3, times, theirs.VTE)
  printCount('React commits meanwhile', Math.max(...own.map(({ commits }) => commits)), 0)

  await pick(window, 'flood', 'ctrl+shift+e')
  await hasPrompt(window, 'flood (1)')
  await timeInTurns('a held key in two panes, against one', 2, holdInBroadcast, holdKey, rounds)

  // Four that show, and six in tabs behind them.
  for (let i = 2; i < 10; ++i) {
    await pick(window, 'flood', i < 7 ? 'ctrl+shift+t' : 'ctrl+shift+d')
    await hasPrompt(window, `flood (${i})`)
  }
  await pause(2000)
  const idle = await counting(window, () => pause(10_000))
  printCount('commands of ten idle terminals in 10 s', idle.commands.length, 0)
  printCount('React commits meanwhile', idle.commits, 0)
} finally {
  await window.close()
  server.stop()
  rmSync(folder, { recursive: true })
}
