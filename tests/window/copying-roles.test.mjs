// What the menus offer to a viewer and to a maintainer of other people's teams.
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { act, newPeople, standIn } from '../sync/people.mjs'
import { dragToVault } from './desktop.mjs'
import { openWindow, until } from './driver.mjs'
import { choose, rowsAre } from './lists.mjs'
import { press, pressNotice } from './person.mjs'
import { addHost, chooseServer, signUp } from './server-account.mjs'
import { startRelay, trustArgument } from './stand-in.mjs'

const anna = { email: 'anna@example.com', password: 'Quagga!4711' }

const ends = []
let window, bob
const teams = {}
before(async () => {
  ;[window, [bob]] = await Promise.all([
    standIn.test('trust').then(trust => openWindow(trustArgument(trust))),
    newPeople({ after: end => ends.push(end) }, 1),
  ])
  await chooseServer(window, (await startRelay(standIn)).url)
  await signUp(window, standIn, anna)
  await addHost(window, 'mine')
  for (const role of ['viewer', 'maintainer']) {
    const teamId = (teams[role] = await act(bob, 'createTeam', `${role}s`))
    bob.teamStore.chooseTeam(bob.userId, teamId)
    const login = { port: 22, username: 'root', authType: 'password', password: 'secret' }
    await bob.hosts.createHost({ name: `for ${role}s`, host: `${role}.example`, ...login }, null)
    await bob.sync()
  }
})
after(() => Promise.all([window.close(), ...ends.map(end => end())]))

async function join(role) {
  await act(bob, 'invite', teams[role], anna.email, role)
  await window.click('link', 'Teams')
  await window.click('button', 'Accept')
  await window.vanishes('ul[aria-label=Invitations]')
}

async function switchTo(name, row) {
  await window.click('link', 'Hosts')
  await window.click('button', 'Switch team')
  await window.click('menuitem', name)
  await rowsAre(window, `${row}*`)
}

async function openMenu() {
  await window.run(() => document.querySelector('main [role=listbox]').focus())
  press('shift+F10')
}

/** What the selected row's menu offers to do with other vaults, and why not. */
async function offers() {
  await openMenu()
  const items = await until(
    () =>
      window.run(() =>
        [...document.querySelectorAll('[role=menuitem]')].map(item => [
          ...item.innerText.trim().split('\n'),
          item.ariaDisabled === 'true',
        ]),
      ),
    items => items.length > 0,
  )
  press('Escape')
  await window.vanishes('[role=menu]')
  return items
    .filter(([label]) => label.endsWith(' to…'))
    .map(([, ...more]) => more.filter(Boolean))
    .map(([reason = 'offered']) => reason)
}
const offersAre = (...wanted) =>
  until(offers, now => JSON.stringify(now) === JSON.stringify(wanted)).then(now =>
    assert.deepEqual(now, wanted),
  )

const allow = (role, egressToPersonalMinRole) =>
  standIn.test('team', { teamId: teams[role], policy: { egressToPersonalMinRole } })

test('a viewer adds nothing to a team, and takes copies out where its policy allows it', async () => {
  await join('viewer')
  await switchTo('Personal', 'mine')
  const closed = "Your role in viewers can't add entries."
  await offersAre(closed, closed)
  await switchTo('viewers', 'for viewers')
  const kept = "viewers doesn't let your role take entries out."
  await offersAre(kept, kept)

  await allow('viewer', 'viewer')
  const unchanged = "Your role in viewers can't change its entries."
  await offersAre('offered', unchanged)

  await dragToVault(window, 1, 'Personal')
  await window.click('radio', 'Move')
  await window.sees(unchanged)
  assert.ok(await window.has('.dialog [type=submit]:disabled'))
  await window.click('button', 'Cancel')
})

test('a maintainer copies between teams what a policy allows, and a policy that changes meanwhile holds', async () => {
  await join('maintainer')
  await switchTo('maintainers', 'for maintainers')
  const kept = "maintainers doesn't let your role take entries out."
  await offersAre(kept, kept)
  await allow('maintainer', 'maintainer')
  await offersAre('offered', 'offered')

  await openMenu()
  await window.click('menuitem', 'Move to…')
  await window.sees('Everybody else in maintainers loses access to for maintainers.')
  await window.sees('Only you can read it.')
  await allow('maintainer', 'admin')
  await window.sees(kept)
  assert.ok(await window.has('.dialog [type=submit]:disabled'))
  await window.click('button', 'Cancel')

  await switchTo('viewers', 'for viewers')
  await openMenu()
  await window.click('menuitem', 'Copy to…')
  await choose(window, 'To', 'maintainers')
  await window.sees('Both members of maintainers can read it.')
  await window.click('button', 'Copy')
  await pressNotice(window, 'Show')
  await rowsAre(window, 'for maintainers', 'for viewers*')
})
