// Entries that their owner copies and moves into a team. The others have devices without a window.
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { act, catchUp, newPeople, standIn } from '../sync/people.mjs'
import { hostsOf } from '../sync/steps.mjs'
import { dragToVault } from './desktop.mjs'
import { windowIds, xdotool } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { dialogIsGone, fromRowMenu, rowsAre } from './lists.mjs'
import {
  changeSetting,
  connect,
  enter,
  findHost,
  focusIsIn,
  focusIsOn,
  hasPrompt,
  holdNotices,
  press,
  pressNotice,
  shows,
  storeHost,
} from './person.mjs'
import { addHost, chooseServer, signUp } from './server-account.mjs'
import { startServer } from './server.mjs'
import { startRelay, trustArgument } from './stand-in.mjs'
import { detachedPageOf } from './windows.mjs'

const anna = { email: 'anna@example.com', password: 'Quagga!4711' }
const withSignIn = 'With passwords, keys and identities'

const ends = []
let window, ssh, bob, carla, ops
before(async () => {
  const trust = await standIn.test('trust')
  ;[window, ssh, [bob, carla]] = await Promise.all([
    openWindow(trustArgument(trust)),
    startServer(),
    newPeople({ after: end => ends.push(end) }, 2),
  ])
  await chooseServer(window, (await startRelay(standIn)).url)
  await signUp(window, standIn, anna)
  await storeHost(window, ssh, 'web')
  await storeHost(window, ssh, 'db', { host: '10.0.0.1' })
  // Nothing listens there.
  await storeHost(window, ssh, 'off', { port: 9 })
  const pair = await window.call('ssh_generate_keypair', { keyType: 'ed25519', comment: '' })
  const key = { type: 'ssh-key', label: 'spare', ...pair }
  const sshKeyId = await window.storeRecord('cache_encrypted_keys', key)
  const identity = { type: 'identity', label: 'deploy', username: 'anna', sshKeyId }
  await window.storeRecord('cache_encrypted_identity', identity)
  await window.reload()
  await rowsAre(window, 'db*', 'off', 'web')
})
after(async () => {
  ssh.stop()
  await Promise.all([window.close(), ...ends.map(end => end())])
})

async function switchTo(name) {
  await window.click('link', 'Hosts')
  await window.click('button', 'Switch team')
  await window.click('menuitem', name)
}

const colleagueHas = (...names) =>
  until(async () => {
    await catchUp(bob)
    const ofTeam = hostsOf(bob).filter(({ teamId }) => teamId === ops)
    return names.every(name => ofTeam.some(host => host.name === name))
  })

test("a new team is filled from one's own vault, without the sign-in until one says so", async () => {
  await focusIsIn(window, '[role=listbox]')
  press('shift+F10')
  await window.find('menuitem', 'Duplicate')
  assert.ok(!(await window.run(() => document.querySelector('[role=menu]').innerText.includes(' to…'))))
  press('Escape')
  await window.click('link', 'Teams')
  for (const [opener, field, text, button] of [
    ['New team', 'Name', 'Ops', 'Create team'],
    ['Invite…', 'Email', bob.email, 'Send invitation'],
  ]) {
    await window.click('button', opener)
    await window.type(field, text)
    await window.click('button', button)
    await dialogIsGone(window)
  }
  ops = await window.run(() => location.pathname.split('/').at(-1))
  await act(bob, 'acceptInvitation', ops)

  await switchTo('Ops')
  await window.click('button', 'Copy from your vault…')
  await window.click('checkbox', 'db')
  await window.sees('1 host. Both members of Ops can read it.')
  await window.click('checkbox', withSignIn)
  await window.sees('1 host and 1 key. Both members of Ops can read them.')
  await window.click('button', 'Copy')
  await window.sees('1 host and 1 key are in Ops now')
  await rowsAre(window, 'db*')
  await colleagueHas('db')
})

test('a moved host keeps its terminal, which finds it again, and whose log ends where the team forbids it', async () => {
  await changeSetting(window, 'sessionLogsByUser', { [await window.call('km_get_user_id')]: true })
  await standIn.test('team', { teamId: ops, policy: { sessionLogs: false } })
  await switchTo('Personal')
  await connect(window, 'web')
  const logIs = state =>
    until(
      () => window.call('ssh_session_logs'),
      ([log]) => log?.state === state,
    )
  await logIs('on')

  await window.click('link', 'Hosts')
  await fromRowMenu(window, 'web', 'Move to…')
  await window.click('checkbox', withSignIn)
  await window.sees('1 host. Both members of Ops can read it.')
  await window.click('button', 'Move')
  await window.sees('1 host is in Ops now') // an earlier notice can still be there, with the same button
  await pressNotice(window, 'Show')
  await rowsAre(window, 'db', 'web*')
  await logIs('stopped')

  press('alt+1')
  await hasPrompt(window, 'web')
  enter('echo still $((40 + 2))')
  await shows(window, 'still 42')
  ssh.killConnections()
  await window.click('button', 'Reconnect')
  await hasPrompt(window, 'web')
  await colleagueHas('web')
})

test('rows are dragged to a vault in the sidebar, and the question names who loses access', async () => {
  await switchTo('Personal')
  await addHost(window, 'lab')
  await fromRowMenu(window, 'lab', 'Share…')
  await window.type('Email', carla.email)
  await window.click('button', 'Share')
  await window.sees('Invited')
  await window.click('button', 'Done')
  await dialogIsGone(window)

  await dragToVault(window, 1, 'Ops')
  await window.sees('Copy lab')
  await window.click('radio', 'Move')
  await window.sees(`${carla.email} loses access to lab.`)
  await holdNotices(window)
  await window.run(() => document.querySelector('.dialog [type=submit]').click()) // the choice has the same name
  await window.sees('1 host is in Ops now')
  await colleagueHas('lab')

  // A host that is begun for oneself stays so, though the notice shows the team meanwhile.
  await dialogIsGone(window)
  await window.click('button', 'New host')
  await window.type('Address', 'mine.example')
  await pressNotice(window, 'Show')
  await window.appears('[aria-label="Switch team"][aria-description=Ops]')
  await window.click('button', 'Add host')
  await dialogIsGone(window)
  await holdNotices(window, false)
  await switchTo('Personal')
  await window.sees('mine.example')
})

test('a key is copied from the vault page, and an identity moved, and both are shown there', async () => {
  for (const [tab, search, name, item, goes, ...there] of [
    ['SSH keys', 'Search keys', 'spare', 'Copy to…', '1 key', 'Key of db', 'spare*'],
    ['Identities', 'Search identities', 'deploy', 'Move to…', '1 identity', 'deploy*'], // its key is there
  ]) {
    await window.click('link', 'Vault')
    await window.click('tab', tab)
    await window.type(search, name)
    await rowsAre(window, `${name}*`)
    await window.run(() => document.querySelector('main [role=listbox]').focus())
    press('shift+F10')
    await window.click('menuitem', item)
    await window.sees(`${goes}. Both members of Ops can read it.`)
    await window.click('button', item.split(' ')[0])
    await window.sees(`${goes} is in Ops now`)
    await pressNotice(window, 'Show')
    await rowsAre(window, ...there)
    await switchTo('Personal')
  }
})

test('a dialog that is open in another window writes nothing over a host that was moved', async () => {
  const [mainId] = windowIds()
  await findHost(window, 'off')
  press('Return')
  await window.find('button', 'Edit host')
  press('ctrl+shift+n')
  const other = await detachedPageOf(window, 'off')
  await other.click('button', 'Edit host')
  await other.type('Address', '10.0.0.9')

  xdotool('windowactivate', '--sync', mainId)
  await window.click('link', 'Hosts')
  await fromRowMenu(window, 'off', 'Move to…')
  await window.click('button', 'Move')
  await window.sees('1 host is in Ops now')
  await other.click('button', 'Save')
  await other.sees('was moved to another vault meanwhile')
  const hosts = await window.call('host_list_cached')
  assert.equal(hosts.find(({ name }) => name === 'off').host, '127.0.0.1')

  // Whoever has looked at a team's host makes the next one in their own vault all the same.
  await other.click('button', 'Cancel')
  await dialogIsGone(other)
  await focusIsOn(other, 'Try again')
  await other.click('button', 'Edit host')
  await other.click('button', 'More')
  await other.type('Add a jump host', 'lab')
  await other.appears('[aria-label="Matching hosts"] [role=option]') // only the team has it
  await other.click('button', 'Cancel')
  await dialogIsGone(other)
  xdotool(
    'windowactivate',
    '--sync',
    windowIds().find(id => id !== mainId),
  )
  await findHost(other, 'nowhere')
  await other.click('button', 'New host')
  await focusIsOn(other, 'Name')
  assert.ok(
    !(await other.run(() => document.querySelector('[role=dialog]').innerText.includes('members of'))),
  )
})
