import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

import { printRatio } from '../compare.mjs'
import { flood, floodFolder } from '../flood.mjs'
import { counting, openWindow, pause, printCount, until } from '../page.mjs'

const { connect, hasPrompt, pick, shows, storeHost, write } = await import('../../tests/window/person.mjs')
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

  // Four that show, and six in tabs behind them.
  for (let i = 1; i < 10; ++i) {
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
