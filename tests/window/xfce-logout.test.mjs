// Somebody logs out of Xfce. Its session manager holds nothing back by itself: it asks each program first.
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { afterEach, test } from 'node:test'

import { askBus, isRunning, output, run, windowIds } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { fill, startSides } from './file-sides.mjs'
import { startInhibitors } from './inhibitors.mjs'
import { changeSetting, focusIsOn, press, write } from './person.mjs'
import { onRow, openFiles } from './transfer-panel.mjs'
import { answerQuestion, hasTheFocus, openWatched } from './windows.mjs'

const ask = (method, ...args) =>
  askBus('org.xfce.SessionManager', '/org/xfce/SessionManager', `org.xfce.Session.Manager.${method}`, ...args)
const isKnown = () =>
  askBus(
    'org.freedesktop.DBus',
    '/org/freedesktop/DBus',
    'org.freedesktop.DBus.NameHasOwner',
    'string:org.xfce.SessionManager',
  ) === 'boolean true'
const isIdle = () => isKnown() && ask('GetState') === 'uint32 1'
const logOut = () => ask('Logout', 'boolean:false', 'boolean:true') // without its own question, and saves the session

const set = (name, ...value) => run('xfconf-query', ['-c', 'xfce4-session', '-n', '-p', name, ...value])

/** What the next log-in starts is written here. */
const sessions = `${process.env.HOME}/.cache/sessions`

let manager

/** The programs that start from now on belong to its session. */
async function startManager() {
  rmSync(sessions, { recursive: true, force: true })
  set('/general/SaveOnExit', '-t', 'bool', '-s', 'true')
  set('/general/FailsafeSessionName', '-t', 'string', '-s', 'Test')
  set('/sessions/Test/IsFailsafe', '-t', 'bool', '-s', 'true')
  set('/sessions/Test/Count', '-t', 'int', '-s', '1')
  const first = ['sh', '-c', 'echo $SESSION_MANAGER'].flatMap(part => ['-t', 'string', '-s', part])
  set('/sessions/Test/Client0_Command', '-a', ...first)
  for (const agent of ['ssh', 'gpg']) set(`/startup/${agent}-agent/enabled`, '-t', 'bool', '-s', 'false')
  // It would take itself for a second one.
  delete process.env.SESSION_MANAGER
  await until(() => !isKnown())
  const started = spawn('xfce4-session', { stdio: ['ignore', 'pipe', 'ignore'] })
  const ended = once(started, 'exit')
  const [address] = await once(createInterface(started.stdout), 'line')
  started.stdout.unref() // what the manager has started keeps it open, and can outlive it
  process.env.SESSION_MANAGER = address
  await until(isIdle)
  manager = { ended, kill: () => (started.kill('SIGKILL'), ended) }
}
afterEach(() => manager.kill())

test('it asks before unsaved text is lost, and lets the save end that is under way', async () => {
  await startManager()
  const sides = await startSides(window => changeSetting(window, 'allowMixedTabs', true))
  const { window, line, there } = sides
  sides.here.folder += '/work'
  fill(sides.here.folder, { 'own.md': '' })
  fill(there.folder, { 'large.conf': 'a'.repeat(2000) })
  await openFiles(sides)
  await onRow(window, there, 'large.conf', 'F4')
  await focusIsOn(window, 'Text of the file')
  write('my ')
  await until(() => window.call('plugin:window|has_unsaved', { label: 'main' }))

  logOut()
  await answerQuestion('Escape')
  await until(isIdle)
  await hasTheFocus(window)
  write('own ')

  const calls = await window.watchCalls()
  line.signal('SIGSTOP') // the question comes while the save lasts
  press('ctrl+s')
  await until(async () => (await calls()).some(([command]) => command === 'sftp_write_file'))
  const pid = Number(output('xdotool', 'getwindowpid', windowIds()[0]))
  logOut()
  await answerQuestion('Tab', 'Return')
  line.signal('SIGCONT')
  await until(() => !isRunning(pid))
  await manager.ended
  assert.equal(readFileSync(`${there.folder}/large.conf`, 'utf8'), `my own ${'a'.repeat(2000)}`)
  await sides.stop()

  const [session] = readdirSync(sessions).filter(name => name.startsWith('xfce4-session-'))
  assert.doesNotMatch(readFileSync(`${sessions}/${session}`, 'utf8'), /velith/)
})

test('without unsaved work it holds nothing up', async () => {
  await startManager()
  const { window, exitCode } = await openWatched()
  logOut()
  await manager.ended
  assert.equal(await exitCode(), 0)
  await window.close()
})

test("GNOME's manager asks alone", async () => {
  await startManager()
  const gnome = await startInhibitors()
  const window = await openWindow()
  await window.call('plugin:window|note_unsaved', {
    losses: 'A text.',
    isSaving: false,
    isWorking: false,
  })
  assert.equal(await gnome.next(), "Inhibit ('velith', 0, 'A text.', 1)")
  logOut()
  await manager.ended
  await window.close()
  await gnome.stop()
})

test('it goes on when the manager fails', async () => {
  await startManager()
  const window = await openWindow()
  await manager.kill()
  assert.equal(await window.call('km_is_logged_in'), false)
  await window.close()
})
