// What a server can make the page keep: letters with 15 marks each and an underline colour of their own, more than the
// lines of the terminal hold.
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'

import { openWindow, pause, printCount } from '../page.mjs'

const { connect, enter, shows, storeHost } = await import('../../tests/window/person.mjs')
const { startServer } = await import('../../tests/window/server.mjs')

const letters = 1_000_000
const random = bound => Math.floor(Math.random() * bound)
const letter = () => {
  const colour = Array.from({ length: 3 }, () => random(256)).join(':')
  const marks = Array.from({ length: 15 }, () => String.fromCodePoint(0x300 + random(112))).join('')
  return `\x1b[4;58:2::${colour}m${String.fromCodePoint(97 + random(26))}${marks}`
}

const folder = mkdtempSync(`${tmpdir()}/marks-`)
execFileSync('chmod', ['755', folder])
for (let i = 0; i < letters; i += 10_000)
  writeFileSync(`${folder}/text`, Array.from({ length: 10_000 }, letter).join(''), { flag: 'a' })

const server = await startServer()
const window = await openWindow()

/** Of the process of the first window's page. */
function megabytes() {
  const program = execFileSync('xdotool', ['getactivewindow', 'getwindowpid'], { encoding: 'utf8' }).trim()
  const page = execFileSync('pgrep', ['--oldest', '-P', program, 'WebKitWebProces'], { encoding: 'utf8' })
  return Math.round(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${page.trim()}/status`, 'utf8'))[1] / 1024)
}

try {
  await window.openVault()
  await storeHost(window, server, 'hostile', { os: { id: 'linux' } })
  await window.reload()
  await connect(window, 'hostile')
  enter(`cat ${folder}/text; echo; echo all-$((1+1))`)
  let hasEnded = false
  const end = shows(window, 'all-2').then(() => (hasEnded = true))
  let most = 0
  for (; !hasEnded; await pause(500)) most = Math.max(most, megabytes())
  await end
  printCount('MB of a page that gets a million letters', most, 1000)
  await pause(10_000)
  printCount('MB that it keeps', megabytes(), 1000)
} finally {
  await window.close()
  server.stop()
  rmSync(folder, { recursive: true })
}
