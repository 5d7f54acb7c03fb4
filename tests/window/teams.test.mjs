// Teams and shares as one person sees them. The others have devices without a window.
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { act, catchUp, newPeople, standIn, versionOn } from '../sync/people.mjs'
import { namesOn } from '../sync/steps.mjs'
import { openWindow, pause, until } from './driver.mjs'
import { dialogIsGone, fromRowMenu, rowsAre, searchHost } from './lists.mjs'
import { focusIsOn, hasPrompt, pick, press, write } from './person.mjs'
import { chooseServer, signUp } from './server-account.mjs'
import { startServer } from './server.mjs'
import { startRelay, trustArgument } from './stand-in.mjs'
import { closeAnyway, detachedPageOf, hasTheFocus, modelHasWindows } from './windows.mjs'

const anna = { email: 'anna@example.com', password: 'Quagga!4711' }

const ends = []
let window, line, ssh, bob
before(async () => {
  const trust = await standIn.test('trust')
  ;[window, ssh, [bob]] = await Promise.all([
    openWindow(trustArgument(trust)),
    startServer(),
    newPeople({ after: end => ends.push(end) }, 1),
  ])
  line = await startRelay(standIn)
  await chooseServer(window, line.url)
  await signUp(window, standIn, anna)
})
after(async () => {
  ssh.stop()
  await Promise.all([window.close(), ...ends.map(end => end())])
})

async function answer(opener, fields, button) {
  await window.click('button', opener)
  for (const field of Object.entries(fields)) await window.type(...field)
  await window.click('button', button)
  await dialogIsGone(window)
}

/** The row of the first one that belongs to no team. */
async function ownHost() {
  const sql = 'SELECT * FROM cache_encrypted_host WHERE "teamId" IS NULL ORDER BY "createdAt"'
  return (await window.query(sql))[0]
}

/** Its dialog stays open. */
async function shareWithBob(name) {
  await fromRowMenu(window, name, 'Share…')
  await window.type('Email', bob.email)
  await window.click('button', 'Share')
  await window.sees('Invited')
}

async function switchTo(name) {
  await window.click('button', 'Switch team')
  await window.click('menuitem', name)
}

test('a team is made, gets a host and a member, and a new key when that member is removed', async () => {
  await window.click('link', 'Teams')
  await answer('New team', { Name: '<b>Ops</b>' }, 'Create team')
  await answer('Invite…', { Email: bob.email }, 'Send invitation')
  await window.sees('Invited')
  await catchUp(bob)
  const [{ teamId, name }] = bob.teamDetails.useTeamDetails.getState().invitations
  assert.equal(name, '<b>Ops</b>')
  await act(bob, 'acceptInvitation', teamId)
  await answer('Safety number…', {}, 'Mark as verified')
  await window.sees('Verified')

  await switchTo(name)
  await answer('New host', { Name: 'web', Address: '10.0.0.5', Password: 'secret' }, 'Add host')
  await until(async () => (await catchUp(bob), namesOn(bob).includes('web')))
  await switchTo('Personal')
  await window.sees('No hosts yet')

  await window.click('link', 'Teams')
  await window.click('link', name)
  await answer('Remove…', {}, 'Remove member')
  await catchUp(bob)
  assert.deepEqual([await versionOn(window, teamId), await versionOn(bob, teamId)], [2, null])
})

test('a shared host is accepted and connects', async () => {
  const login = { username: 'anna', authType: 'password', password: 'secret' }
  const { id } = await bob.hosts.createHost(
    { name: 'lent', host: '127.0.0.1', port: ssh.port, ...login },
    null,
  )
  const shares = bob.shares.currentShares()
  await shares.share({ entryId: id, entityType: 'host' }, anna.email)
  await window.click('link', 'Teams')
  await window.click('button', 'Accept')
  await until(
    async () => (
      await shares.refresh(),
      bob.shareStore.useShares.getState().sent[0].shares[0].status === 'active'
    ),
  )
  await window.click('link', 'Hosts')
  await rowsAre(window, 'Shared with you*')
  await searchHost(window, 'lent')
  press('Return')
  await window.click('button', 'Trust and connect')
  await hasPrompt(window, 'lent')
})

test('a detached window knows the hosts of teams and shares, and connects to them', async () => {
  press('ctrl+shift+n')
  const other = await detachedPageOf(window, 'lent')
  await hasTheFocus(other)
  await hasPrompt(other, 'lent')
  press('ctrl+shift+t')
  await focusIsOn(other, 'Find a host')
  await other.sees('10.0.0.5')
  write('lent')
  await rowsAre(other, 'lent*')
  press('Return')
  await hasPrompt(other, 'lent (1)')
  await closeAnyway(other, 'Close 2 open terminals?')
  await modelHasWindows(window, 1)
})

test("when a team's login is refused, one's own is remembered for oneself alone", async () => {
  await window.click('link', 'Hosts')
  await switchTo('<b>Ops</b>')
  const address = `anna@127.0.0.1:${ssh.port}`
  await answer('New host', { Name: 'ours', Address: address, Password: 'theirs' }, 'Add host')
  await searchHost(window, 'ours')
  press('Return')
  await window.click('button', 'Trust and connect')
  await window.sees('The host refused this sign-in.')
  await window.click('checkbox', 'Remember for this host')
  await window.type('Password', 'secret')
  await window.click('button', 'Connect')
  await hasPrompt(window, 'ours')

  await pick(window, 'ours')
  await hasPrompt(window, 'ours (1)')
  const [{ id: hostId }] = await window.query(`SELECT id FROM cache_encrypted_host WHERE "teamId" IS NOT NULL
    ORDER BY "createdAt" DESC`)
  const { password } = await window.call('host_get_data', { hostId, includePassword: true })
  const identities = await window.query('SELECT "teamId" FROM cache_encrypted_identity')
  assert.deepEqual([password, identities], ['theirs', [{ teamId: null }]])
  await window.click('link', 'Hosts')
  await switchTo('Personal')
})

test("an entry of one's own is shared until that is stopped, and then has a new key", async () => {
  await window.click('link', 'Hosts')
  await answer('New host', { Name: 'mine', Address: '10.0.0.6', Password: 'old' }, 'Add host')
  await shareWithBob('mine')
  const shares = bob.shares.currentShares()
  await shares.refresh()
  await shares.accept(bob.shareStore.useShares.getState().invitations[0].id)
  await window.sees('Has access')
  await window.click('button', 'Done')
  await dialogIsGone(window)

  await fromRowMenu(window, 'mine', 'Edit')
  await window.type('Password', 'new')
  await window.click('button', 'Save')
  await dialogIsGone(window)
  const { id: hostId, encryptedCek } = await ownHost()
  await until(async () => {
    await shares.refresh()
    return (await bob.call('host_get_data', { hostId, includePassword: true })).password === 'new'
  })

  await window.type('Search hosts', '')
  await answer('New host', { Name: 'gate', Address: '10.0.0.7' }, 'Add host')
  await shareWithBob('gate')
  await window.click('button', 'Done')
  await dialogIsGone(window)
  await fromRowMenu(window, 'mine', 'Edit')
  await window.click('button', 'More')
  await window.type('Add a jump host', 'gate')
  await window.sees('10.0.0.7')
  press('Return')
  await window.click('button', 'Save')
  await dialogIsGone(window)

  await fromRowMenu(window, 'mine', 'Share…')
  await window.click('button', 'Stop sharing')
  await window.sees(`Still shared: ${bob.email} has gate.`)
  await window.click('button', 'Done')
  await dialogIsGone(window)
  await until(async () => (await shares.refresh(), !namesOn(bob).includes('mine')))
  await until(async () => (await ownHost()).encryptedCek !== encryptedCek)
})

test('with a team and a share, an idle window asks the server nothing', async () => {
  let asked
  await until(async () => {
    asked = line.requests.length
    await pause(3000)
    return line.requests.length === asked
  })
  await pause(20_000)
  assert.deepEqual(
    line.requests.slice(asked).map(({ path }) => path),
    [],
  )
})

test('keys that the server publishes for the account raise a banner', async () => {
  await standIn.test('lie', { lie: 'swap-key-in-log', email: anna.email })
  await window.click('button', 'Settings')
  await window.click('tab', 'Security')
  await window.click('button', 'Check now')
  await until(() =>
    window.run(() =>
      document.querySelector('main [role=alert]')?.textContent.startsWith('Keys that are not yours'),
    ),
  )
})
