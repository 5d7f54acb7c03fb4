// A member of somebody else's team, in a real window. The owner has a device without one.
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { act, newPeople, standIn, storedByServer, versionOn } from '../sync/people.mjs'
import { openWindow } from './driver.mjs'
import { rowsAre } from './lists.mjs'
import { enter, focusIsOn, hasPrompt, press, shows } from './person.mjs'
import { chooseServer, isOpen, signUp } from './server-account.mjs'
import { startServer } from './server.mjs'
import { startRelay, trustArgument } from './stand-in.mjs'
import { detachedPageOf, hasTheFocus } from './windows.mjs'

const anna = { email: 'anna@example.com', password: 'Quagga!4711' }
const teamName = 'Night shift <b>'
const hostName = 'web <1>'

const ends = []
let window, line, ssh, bob, teamId
const start = async () => openWindow(trustArgument(await standIn.test('trust')))
before(async () => {
  ;[window, ssh, [bob]] = await Promise.all([
    start(),
    startServer(),
    newPeople({ after: end => ends.push(end) }, 1),
  ])
  line = await startRelay(standIn)
  await chooseServer(window, line.url)
  await signUp(window, standIn, anna)

  teamId = await act(bob, 'createTeam', teamName)
  bob.teamStore.chooseTeam(bob.userId, teamId)
  const login = { username: 'anna', authType: 'password', password: 'secret' }
  await bob.hosts.createHost({ name: hostName, host: '127.0.0.1', port: ssh.port, ...login }, null)
  await bob.sync()
})
after(async () => {
  ssh.stop()
  await Promise.all([window.close(), ...ends.map(end => end())])
})

const buttons = () =>
  window.run(() =>
    [...document.querySelectorAll('main button')].map(button => button.ariaLabel ?? button.innerText),
  )

async function connect() {
  await window.click('link', 'Hosts')
  await window.type('Search hosts', 'web')
  await rowsAre(window, `${hostName}*`)
  press('Return')
}

test('a viewer joins a team, connects to its host and can change nothing', async () => {
  await act(bob, 'invite', teamId, anna.email, 'viewer')
  await window.click('link', 'Teams')
  await window.sees(`${bob.email} invites you to ${teamName}`)
  await window.click('button', 'Accept')
  await window.click('button', 'Switch team')
  await window.click('menuitem', teamName)
  await rowsAre(window, `${hostName}*`)
  assert.ok(!(await buttons()).includes('New host'))
  await connect()
  await window.click('button', 'Trust and connect')
  await hasPrompt(window, hostName)
})

test('another window finds the host under the name of its team', async () => {
  press('ctrl+shift+n')
  const other = await detachedPageOf(window, hostName)
  await hasTheFocus(other)
  await hasPrompt(other, hostName)
  press('ctrl+shift+t')
  await focusIsOn(other, 'Find a host')
  await other.sees(teamName)
  press('Return')
  await hasPrompt(other, `${hostName} (1)`)
})

test('without the server the team is there after a restart', async () => {
  await window.close()
  line.isDown = true
  line.cut()
  window = await start()
  await isOpen(window)
  await rowsAre(window, `${hostName}*`)
  await connect()
  await hasPrompt(window, hostName)
})

test('whoever is removed loses the team and its key, and keeps the open terminal', async () => {
  line.isDown = false
  await window.run(() => dispatchEvent(new Event('online')))
  await act(bob, 'removeMember', teamId, await window.call('km_get_user_id'))
  await window.vanishes('[aria-label="Switch team"]')
  assert.deepEqual([await versionOn(window, teamId), await versionOn(bob, teamId)], [null, 2])
  assert.deepEqual(await window.call('host_list_cached'), [])
  await hasPrompt(window, hostName)
  enter('echo still $((40 + 2))')
  await shows(window, 'still 42')
  // A viewer's connections would have written the key and the system of the host, and the server refused them.
  const queued = 'SELECT "entityId" FROM sync_queue UNION ALL SELECT "entityId" FROM dead_letter_queue'
  assert.deepEqual(await window.query(queued), [])
  for (const secret of [teamName, hostName, '127.0.0.1', 'secret'])
    assert.ok(!storedByServer().includes(secret))
})
