// What an owner sees when the server lies about their team.
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'

import { act, catchUp, detailsOn, newPeople, standIn, versionOn } from '../sync/people.mjs'
import { openWindow, until } from './driver.mjs'
import { clickInRow, dialogIsGone, rowAt, rowsOf } from './lists.mjs'
import { openSettings, pointer, press, pressWhole } from './person.mjs'
import { addHost, chooseServer, isOpen, signUp } from './server-account.mjs'
import { startRelay, trustArgument } from './stand-in.mjs'

const anna = { email: 'anna@example.com', password: 'Quagga!4711' }

const start = async () => openWindow(trustArgument(await standIn.test('trust')))
const ends = []
let window, line, bob, carla, dmitri, teamId
before(async () => {
  ;[window, [bob, carla, dmitri]] = await Promise.all([
    start(),
    newPeople({ after: end => ends.push(end) }, 3, i => `${['bob', 'carla', 'dmitri'][i]}@example.com`),
  ])
  line = await startRelay(standIn)
  await chooseServer(window, line.url)
  await signUp(window, standIn, anna)
  await window.click('link', 'Teams')
  await window.click('button', 'New team')
  await window.type('Name', 'Ops')
  await window.click('button', 'Create team')
  teamId = await until(() => window.run(() => location.pathname.split('/teams/')[1]))
  for (const person of [bob, carla]) {
    await invite(person)
    await dialogIsGone(window)
    await act(person, 'acceptInvitation', teamId)
  }
})
after(() => Promise.all([window.close(), ...ends.map(end => end())]))

const lie = (lie, { email }) => standIn.test('lie', { lie, email })

async function invite({ email }) {
  await window.click('button', 'Invite…')
  await window.type('Email', email)
  await window.click('button', 'Send invitation')
}

async function remove(person) {
  await clickInRow(window, person.email, 'Remove…')
  await window.click('button', 'Remove member')
  await dialogIsGone(window)
}

test('nobody is invited on false keys, or in place of somebody else', async () => {
  for (const [name, about, refusal] of [
    ['swap-key', dmitri, "velith could not confirm this person's keys"],
    ['other-change', bob, 'The server asked for another change than the one you made. Nothing was done.'],
  ]) {
    await lie(name, about)
    await invite(dmitri)
    await window.sees(refusal)
    await window.click('button', 'Cancel')
    await dialogIsGone(window)
  }
  await catchUp(bob)
  assert.equal(detailsOn(bob).chains[teamId].length, 3)
})

test('a key for one more than the members is never made', async () => {
  await lie('extra-member', dmitri)
  await remove(carla)
  await window.sees('This team needs a new key')
  await window.sees("The team's key chain does not list this member")
  assert.ok(!line.requests.some(({ path }) => path.endsWith('/rotate')))
  await lie('none', dmitri)
  await window.click('button', 'Try again')
  await window.seesNoMore('This team needs a new key')
  assert.equal(await versionOn(window, teamId), 2)
})

test('a team as it was before somebody was removed is refused, until the server tells the truth', async () => {
  await lie('roll-back', anna)
  await window.sees('This team could not be verified')
  await lie('none', anna)
  await window.seesNoMore('This team could not be verified')
})

test("a team's kept copy that lacks its key is there to be read, and not to be discarded, until the key comes", async () => {
  await window.click('link', 'Hosts')
  await window.click('button', 'Switch team')
  await window.click('menuitem', 'Ops')
  await addHost(window, 'kept host')
  const members = [
    'id',
    'teamId',
    'encryptedCek',
    'cekNonce',
    'encryptedPayload',
    'payloadNonce',
    'payloadAad',
  ]
  await window.query(
    `INSERT INTO sync_quarantine ("cacheOwnerUserId", "userId", "operation", "entityType", "entityId", "payload", "reason", "createdAt", "quarantinedAt", "updatedAt")
     SELECT "cacheOwnerUserId", "cacheOwnerUserId", 'put', 'host', "id", json_object(${members.map(name => `'${name}', "${name}"`)}), 'conflict', 1, 1, 1
     FROM cache_encrypted_host WHERE "teamId" = '${teamId}' AND "source" = 'cloud' RETURNING "id"`,
  )
  await window.query(`DELETE FROM cache_metadata WHERE "key" LIKE 'team_chain:%' RETURNING "key"`)
  await window.close()
  line.isDown = true
  line.cut()
  window = await start()
  await isOpen(window)
  await openSettings(window, 'Sync')
  const copy = () =>
    window.run(() => document.querySelector('.dialog li')?.innerText.split('\n').filter(Boolean) ?? [])
  await until(copy, lines => lines[0] === 'Host' && lines.length > 3)
  assert.ok(!(await copy()).includes('Discard'))
  line.isDown = false
  await window.run(() => dispatchEvent(new Event('online')))
  await until(copy, lines => lines[0] === 'kept host' && lines.includes('Discard'))
  press('Escape')
  await dialogIsGone(window)
  await window.click('link', 'Teams')
  await window.click('link', 'Ops')
})

test('a changed key of somebody who was verified shows, and gets no new key of the team', async () => {
  await invite(dmitri)
  await dialogIsGone(window)
  await clickInRow(window, bob.email, 'Safety number…')
  await window.click('button', 'Mark as verified')
  await window.sees('Verified')
  await lie('swap-key-in-log', bob)
  await window.sees('Safety number changed')
  await remove(dmitri)
  await window.sees("You verified this person's safety number, and the key the server handed out is not")
  assert.equal(await versionOn(window, teamId), 2)
})

test('what may only lack the key of its team is not offered for deletion', async () => {
  await lie('none', anna)
  await window.click('link', 'Hosts')
  const hostId = await window.storeRecord('cache_encrypted_host', { name: 'x' }, { teamId, userId: null })
  const columns =
    '"id", "cacheOwnerUserId", "source", "teamId", "encryptedCek", "cekNonce", "encryptedPayload", "payloadNonce", "payloadAad", "createdAt", "updatedAt"'
  for (const [table, more, value] of [
    ['cache_encrypted_folder'],
    ['cache_encrypted_keys'],
    ['cache_encrypted_fingerprint', ', "hostnameHash"', `, 'x'`],
  ])
    await window.query(
      `INSERT INTO ${table} (${columns}${more ?? ''}) SELECT ${columns}${value ?? ''} FROM cache_encrypted_host WHERE "id" = '${hostId}' RETURNING "id"`,
    )
  await window.reload()
  await window.click('button', 'Switch team')
  await window.click('menuitem', 'Ops')

  /** By the button in the row, and by the key. */
  const offered = async page => {
    await window.click('link', page)
    await window.appears(`section[aria-label=${page}]`) // the former page has rows too
    const place = () =>
      rowsOf(window).then(rows => 1 + rows.findIndex(row => row.startsWith("Can't be read")))
    await pointer.moveTo(window, rowAt(await until(place)))
    pointer.click()
    await pressWhole(window, 'Delete')
    return window.run(() => [
      [...document.querySelectorAll('main [role=option] button')].some(
        ({ innerText }) => innerText === 'Delete',
      ),
      document.querySelector('.dialog') !== null,
    ])
  }
  const pages = ['Hosts', 'Vault', 'Fingerprints']
  await lie('roll-back', anna)
  await window.sees('Its team could not be verified')
  for (const page of pages) assert.deepEqual(await offered(page), [false, false], page)
  await lie('none', anna)
  await window.seesNoMore('Its team could not be verified')
  for (const page of pages) {
    assert.deepEqual(await offered(page), [true, true], page)
    press('Escape')
    await dialogIsGone(window)
  }
})
