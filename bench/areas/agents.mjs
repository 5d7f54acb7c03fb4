import assert from 'node:assert/strict'
import { execFile, execFileSync, spawn } from 'node:child_process'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { promisify } from 'node:util'

import { timeInTurns } from '../compare.mjs'
import { flood, floodFolder } from '../flood.mjs'
import { openWindow, pause, printCount, until } from '../page.mjs'

const { connectAgent, letAgentsIn, shareHost } = await import('../../tests/window/agent-client.mjs')
const { connect, storeHost } = await import('../../tests/window/person.mjs')
const { startServer } = await import('../../tests/window/server.mjs')

const folder = floodFolder()
const server = await startServer()
writeFileSync(`${folder}/key`, server.userKey, { mode: 0o600 })
const login = [
  '-i',
  `${folder}/key`,
  '-p',
  String(server.port),
  '-o',
  'StrictHostKeyChecking=no',
  'anna@127.0.0.1',
]
const socket = `${folder}/master`
const ssh = (...options) => promisify(execFile)('ssh', [...options, ...login, 'true'])
const master = spawn('ssh', ['-NM', '-S', socket, ...login], { stdio: 'ignore' })
const window = await openWindow()

async function timed(work) {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** The agent is given the terminal that shows, so that both sides flood the same one. */
async function floodBeside(use, sessionId) {
  const { terminal_id } = JSON.parse(await use('open_terminal', { server: 'web' }))
  await pause(2000)
  let isOver = false
  const reading = (async () => {
    while (!isOver) JSON.parse(await use('terminal_read', { terminal_id, wait_ms: 100 }))
  })()
  const { time } = await flood(window, folder)
  isOver = true
  await reading
  assert.ok(await window.call('agents_terminal_take_over', { sessionId }))
  return time
}

function megabytes() {
  const child = (parent, ...name) =>
    execFileSync('pgrep', ['-P', String(parent), ...name], { encoding: 'utf8' }).trim()
  const program = child(child(process.pid, 'WebKitWebDriver'))
  return Math.round(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${program}/status`, 'utf8'))[1] / 1024)
}

/** The writes are refused: any agent can send them, whatever it may do. */
async function sendLargeCalls(use) {
  const write = () => use('write_file', { server: 'none', path: 'x', content: 'x'.repeat(3_900_000) })
  for (let round = 0; round < 8; ++round) await Promise.all(Array.from({ length: 15 }, write))
}

try {
  await window.openVault()
  const hostId = await storeHost(window, server, 'web', { os: { id: 'linux' } })
  await window.reload()
  const calls = await window.watchCalls()
  await connect(window, 'web')
  const [, { sessionId }] = (await calls()).find(([command]) => command === 'ssh_resize_terminal')
  // This answer comes before the page's own, which then closes the tab that it has opened.
  await window.run(async sessionId => {
    await velith.listen('agents://open-terminal', ({ payload: { requestId } }) => {
      void velith.call('agents_bridge_answer', { requestId, value: { sessionId } })
    })
  }, sessionId)
  const { client, use } = await connectAgent(await letAgentsIn(window))
  const runTrue = () =>
    timed(async () =>
      assert.match(await use('run_command', { server: 'web', command: 'true' }), /^exit_code: 0/),
    )
  await until(() => existsSync(socket))

  const connectAnew = async () => {
    await shareHost(window, hostId) // which closes the agents' connection
    return runTrue()
  }
  await timeInTurns("an agent's first command, with its connection", 0.5, connectAnew, () => timed(ssh))
  const runByMaster = () => timed(() => ssh('-S', socket))
  await timeInTurns('a further one, against a master connection', 1, runTrue, runByMaster, 101)
  await timeInTurns(
    '20 MB in a terminal that an agent reads',
    1.2,
    () => floodBeside(use, sessionId),
    async () => (await flood(window, folder)).time,
    5,
  )
  const before = megabytes()
  await sendLargeCalls(use)
  printCount('MB kept after 120 large calls', megabytes() - before, 100)
  await client.close()
} finally {
  await window.close()
  master.kill()
  server.stop()
  rmSync(folder, { recursive: true })
}
