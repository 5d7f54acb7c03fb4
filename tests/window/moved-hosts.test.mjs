// What is open on a host that goes to a team without its sign-in. A colleague has a device without a window.
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { after, before, test } from 'node:test'
import { tmpdir } from 'node:os'

import { act, catchUp, newPeople, standIn } from '../sync/people.mjs'
import { hostsOf } from '../sync/steps.mjs'
import { freePort, openWindow, until } from './driver.mjs'
import { becomes, fill, openFiles, paneOf } from './file-sides.mjs'
import { startLine } from './line.mjs'
import { fromRowMenu, rowsAre } from './lists.mjs'
import { changeSetting, focusIsOn, press, pressNotice, storeHost, stripIs, write } from './person.mjs'
import { makeProgram, saveProgramFor, textOf } from './programs.mjs'
import { chooseServer, signUp } from './server-account.mjs'
import { startServer } from './server.mjs'
import { startRelay, trustArgument } from './stand-in.mjs'
import { onRow, panelShows, transfer } from './transfer-panel.mjs'

const served = mkdtempSync(`${tmpdir()}/served-`)
const editor = makeProgram('editor')
const ends = []
let window, line, ssh, bob, ops, hostId, port
before(async () => {
  ;[window, ssh, [bob], port] = await Promise.all([
    standIn.test('trust').then(trust => openWindow(trustArgument(trust))),
    startServer(),
    newPeople({ after: end => ends.push(end) }, 1),
    freePort(),
  ])
  line = await startLine(ssh)
  await chooseServer(window, (await startRelay(standIn)).url)
  await signUp(window, standIn, { email: 'anna@example.com', password: 'Quagga!4711' })
  const forward = { kind: 'local', id: 'f', name: 'shop', targetHost: '127.0.0.1', targetPort: ssh.port }
  hostId = await storeHost(window, line, 'lab', { portForwards: [{ ...forward, localPort: port }] })
  await changeSetting(window, 'allowMixedTabs', true)
  await saveProgramFor(window, 'conf', editor)
  ops = await act(bob, 'createTeam', 'Ops')
  await act(bob, 'invite', ops, 'anna@example.com', 'maintainer')
  await window.reload()
  await window.click('link', 'Teams')
  await window.click('button', 'Accept')
  await window.vanishes('ul[aria-label=Invitations]')
  await window.click('link', 'Hosts')
  await rowsAre(window, 'lab*')
})
after(async () => {
  ssh.stop()
  rmSync(served, { recursive: true })
  await Promise.all([window.close(), ...ends.map(end => end())])
})

test('files, texts, programs, transfers and forwards go on, and find the host again without a question', async () => {
  fill(served, { 'a.txt': 'first', 'b.conf': 'first', large: 'x'.repeat(3_000_000) })
  const there = paneOf(window, 'lab', served)
  await openFiles(window)
  await there.goTo(served)
  await onRow(window, there, 'a.txt', 'F4')
  await focusIsOn(window, 'Text of the file')
  write('my ')
  press('alt+1')
  await onRow(window, there, 'b.conf', 'Return')
  const program = await editor.started()
  line.rate = { up: 100_000, down: 100_000 }
  await transfer(window, there, 'large')
  await panelShows(window, /^large .* of 2\.9 MB/)
  await window.click('link', 'Hosts')
  await fromRowMenu(window, 'lab', 'Start port forwards')
  await window.find('button', 'Port forwarding, 1 port')

  await fromRowMenu(window, 'lab', 'Move to…')
  await window.sees('1 host. Both members of Ops can read it.')
  await window.click('button', 'Move')
  await pressNotice(window, 'Show')
  await rowsAre(window, 'lab*')
  await window.click('button', 'Show transfers')
  await panelShows(window, /^large .* of 2\.9 MB/)
  await until(() => catchUp(bob).then(() => hostsOf(bob).some(({ id }) => id === hostId)))

  line.rate = { up: Infinity, down: Infinity }
  line.cut()
  program.save('second')
  await window.sees('Your save of b.conf is not on the server')
  press('alt+2')
  await focusIsOn(window, 'Text of the file')
  press('ctrl+s')
  await window.click('button', 'Reconnect')
  await stripIs(window, 'lab', 'a.txt, unsaved*')
  await window.seesNoMore('Not saved')
  await focusIsOn(window, 'Text of the file')
  press('ctrl+s')
  await becomes(() => textOf(`${served}/a.txt`), 'my first')
  await becomes(() => textOf(`${served}/b.conf`), 'second')
  await window.click('button', 'Show transfers')
  await window.click('button', 'Retry')
  await panelShows(window, /^large Done/)
  assert.equal(readFileSync(`${process.env.HOME}/large`).length, 3_000_000)
  await until(async () => (await window.call('tunnel_list')).some(({ state }) => state === 'open'))
})
