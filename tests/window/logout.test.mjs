// Somebody logs out while work is unsaved: the desktop knows of it and asks, and a save that is under way still arrives.
import assert from 'node:assert/strict'
import { chmodSync, readFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { isRunning, output, windowIds } from './device.mjs'
import { until } from './driver.mjs'
import { fill, startSides } from './file-sides.mjs'
import { startInhibitors } from './inhibitors.mjs'
import { changeSetting, focusIsOn, press, stripIs, write } from './person.mjs'
import { makeProgram, saveProgramFor } from './programs.mjs'
import { onRow, openFiles } from './transfer-panel.mjs'

const editor = makeProgram('editor')
let sides, window, line, there, desktop

before(async () => {
  desktop = await startInhibitors()
  ;({ window, line, there } = sides = await startSides(async window => {
    await changeSetting(window, 'allowMixedTabs', true)
    await saveProgramFor(window, 'txt', editor)
  }))
  sides.here.folder += '/work'
  fill(sides.here.folder, { 'own.md': '' })
  fill(there.folder, { hosts: 'first', 'notes.txt': 'first', 'large.conf': 'a'.repeat(2000) })
  await openFiles(sides)
})
after(async () => {
  await sides.stop()
  await desktop.stop()
})

async function edit(name) {
  await onRow(window, there, name, 'F4')
  await focusIsOn(window, 'Text of the file')
  write('my ')
}

test('the desktop knows what is unsaved for as long as it is', async () => {
  const wants = names => `Inhibit ('velith', 0, 'Your changes in ${names} are not saved yet.', 1)`
  await edit('hosts')
  assert.equal(await desktop.next(), wants('hosts'))

  press('alt+1')
  await there.hasKeys()
  // Neither the file can be written nor another one take its place.
  chmodSync(`${there.folder}/notes.txt`, 0o444)
  chmodSync(there.folder, 0o555)
  await onRow(window, there, 'notes.txt', 'Return')
  const { save } = await editor.started()
  save('mine')
  await window.sees('Your save of notes.txt is not on the server')
  chmodSync(there.folder, 0o755)
  const both = [await desktop.next(), await desktop.next()]
  assert.deepEqual(both.sort(), [wants('hosts and notes.txt'), 'Uninhibit (1,)'])

  press('alt+2')
  await focusIsOn(window, 'Text of the file')
  press('ctrl+s')
  await stripIs(window, 'lab', 'hosts*')
  const one = [await desktop.next(), await desktop.next()]
  assert.deepEqual(one.sort(), [wants('notes.txt'), 'Uninhibit (2,)'])

  chmodSync(`${there.folder}/notes.txt`, 0o644)
  save('mine')
  assert.equal(await desktop.next(), 'Uninhibit (3,)')
  assert.equal(readFileSync(`${there.folder}/notes.txt`, 'utf8'), 'mine')
})

test('through the portal too, and the signals at its end let the save end that is under way', async () => {
  await desktop.stop()
  desktop = await startInhibitors('org.freedesktop.portal.Desktop')
  press('alt+1')
  await there.hasKeys()
  await edit('large.conf')
  const reason = 'Your changes in large.conf are not saved yet.'
  assert.equal(await desktop.next(), `Inhibit ('', 1, {'reason': <'${reason}'>})`)

  const calls = await window.watchCalls()
  line.rate.up = 2000
  press('ctrl+s')
  await until(async () => (await calls()).some(([command]) => command === 'sftp_write_file'))
  const pid = Number(output('xdotool', 'getwindowpid', windowIds()[0]))
  // The pages' processes get them too, and end at once.
  const all = [pid, ...output('pgrep', '-P', pid).split('\n').map(Number)]
  for (const signal of ['SIGTERM', 'SIGHUP'])
    for (const each of all) if (isRunning(each)) process.kill(each, signal)
  await until(() => !isRunning(pid))
  assert.equal(readFileSync(`${there.folder}/large.conf`, 'utf8'), `my ${'a'.repeat(2000)}`)
  assert.equal(await desktop.next(), 'Close ()')
})
