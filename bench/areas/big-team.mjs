// How long the window stands still at most while somebody's team of 100,000 hosts arrives, at each moment when it does.
import { folder } from '../compare.mjs'
import { openWindow, pause, printCount, until } from '../page.mjs'

// The devices without a window and the driver read where the programs are when they are loaded.
process.env.BUILD_FOLDER = folder
const { act, newPeople, standIn } = await import('../../tests/sync/people.mjs')
const { isPull } = await import('../../tests/sync/steps.mjs')
const { connect, storeHost } = await import('../../tests/window/person.mjs')
const { chooseServer, fromAccountMenu, isOpen, signUp } =
  await import('../../tests/window/server-account.mjs')
const { startServer } = await import('../../tests/window/server.mjs')
const { startRelay, trustArgument } = await import('../../tests/window/stand-in.mjs')

const count = Number(process.argv[3] ?? 100_000)
const anna = { email: 'anna@example.com', password: 'Quagga!4711' }
const ends = []
const trust = await standIn.test('trust')
const [[bob], ssh] = await Promise.all([newPeople({ after: end => ends.push(end) }, 1), startServer()])
const teamId = await act(bob, 'createTeam', 'Fleet')

/** What a maintainer's device would have sent: a host's record, sealed for the team. */
async function sealedHost(i, name = `web${i}`) {
  const id = `00000000-0000-4000-8000-${String(i).padStart(12, '0')}`
  const host = { name, host: `10.${i >> 16}.${(i >> 8) & 255}.${i & 255}`, port: 22, username: 'root' }
  const payload = {
    ...host,
    authType: 'password',
    password: 'secret',
    tags: ['nginx', 'eu'],
    createdAt: 1,
    schemaVersion: 1,
  }
  const sealed = await bob.call('tm_encrypt_team_entry', {
    teamId,
    entryId: id,
    payload: JSON.stringify(payload),
    expectedUserId: bob.userId,
  })
  const { encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad } = sealed
  return JSON.stringify({
    ...{ id, userId: null, teamId, personalWorkspaceId: null, folder: null, folderId: null, parentId: null },
    ...{ hostnameHash: null, encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad },
    ...{
      cekVersion: 1,
      dekVersion: 1,
      schemaVersion: 1,
      createdAt: 1,
      updatedAt: 1,
      favorite: false,
      sortOrder: 0,
    },
    syncedAt: i + 1,
  })
}

const hosts = []
for (let i = 0; i < count; i += 500)
  hosts.push(
    ...(await Promise.all(Array.from({ length: Math.min(500, count - i) }, (_, n) => sealedHost(i + n)))),
  )

// The server has them all, as if they had been uploaded one by one.
const line = await startRelay(standIn)
line.afterServer = request => {
  if (
    !isPull(request) ||
    request.status !== 200 ||
    !JSON.parse(request.answer).hosts.some(host => host.teamId)
  )
    return
  request.answer = request.answer.replace('"hosts":[', `"hosts":[${hosts.join()},`)
  line.requests.length = 0
}

let window
const start = async () => openWindow(trustArgument(trust))

/** From now on the page notes the longest time in which it, or the program behind it, took no key. */
const watch = () =>
  window.run(async () => {
    globalThis.standstill = 0
    globalThis.stalls = []
    if ('isWatching' in globalThis) return
    globalThis.isWatching = true
    const note = (what, began) => {
      const time = performance.now() - began
      if (time > 50) stalls.push(`${what} ${Math.round(began)}+${Math.round(time)}`)
      standstill = Math.max(standstill, time)
    }
    const { port1, port2 } = new MessageChannel()
    let last = performance.now()
    port1.onmessage = () => {
      note('page', last)
      last = performance.now()
      setTimeout(() => port2.postMessage(null), 5)
    }
    port2.postMessage(null)
    // This command runs on the program's main thread, which hands on the keys.
    const ask = async () => {
      const began = performance.now()
      await velith.call('cache_is_initialized')
      note('program', began)
      setTimeout(ask, 20)
    }
    void ask()
  })

async function standstillOf(name, work, most = 200) {
  await watch()
  const began = performance.now()
  await work()
  const took = performance.now() - began
  await pause(2000) // what follows in the background, such as the agents' tree
  const { longest, stalls } = await window.run(() => ({ longest: standstill, stalls }))
  printCount(name, Math.round(longest), `${most} ms`)
  if (process.env.STALLS) console.log(`  in ${(took / 1000).toFixed(1)} s:`, stalls.join(', '))
}

const hasAll = () =>
  until(() =>
    window
      .run(least => Number(document.querySelector('main [role=option]')?.ariaSetSize) >= least, count)
      .catch(() => false),
  )
const switchTo = async name => {
  await window.click('button', 'Switch team')
  await window.click('menuitem', name)
}

window = await start()
await chooseServer(window, line.url)
await signUp(window, standIn, anna)
await storeHost(window, ssh, 'own')
await window.reload()
await act(bob, 'invite', teamId, anna.email, 'maintainer')
bob.teamStore.chooseTeam(bob.userId, teamId)
const { id: changing } = await bob.hosts.createHost(
  { name: 'aaa', host: '10.0.0.1', port: 22, username: 'root', authType: 'none' },
  null,
)
await bob.sync()
await window.click('link', 'Teams')
await window.sees('invites you to Fleet')
await window.click('link', 'Hosts')
await window.sees('own')
await connect(window, 'own')

const isStored = () =>
  until(async () => (await window.query('SELECT count(*) AS "all" FROM cache_encrypted_host'))[0].all > count)

await standstillOf('the team arrives', async () => {
  await window.click('link', 'Teams')
  await window.click('button', 'Accept')
  await isStored()
  await window.click('link', 'Hosts')
  await switchTo('Fleet')
  await hasAll()
})
await standstillOf('  a switch to one’s own vault and back', async () => {
  await switchTo('Personal')
  await window.sees('own')
  await switchTo('Fleet')
  await hasAll()
})
await standstillOf('  one of its hosts changes', async () => {
  await bob.hosts.updateHost(changing, { name: 'aab' })
  await bob.sync()
  await window.sees('aab')
})
await standstillOf('  searching', async () => {
  await window.type('Search hosts', 'web99')
  await pause(500)
  await window.type('Search hosts', '')
})
await window.close()

window = await start()
// At these two moments nobody types yet, and the page also draws itself for the first time, which takes up to 190 ms
// with any vault.
const first = 300
await standstillOf(
  'the program starts',
  async () => {
    await isOpen(window)
    await hasAll()
  },
  first,
)
await fromAccountMenu(window, 'Lock')
await standstillOf(
  'the vault is unlocked',
  async () => {
    await window.type('Password', anna.password)
    await window.click('button', 'Unlock')
    await isOpen(window)
    await hasAll()
  },
  first,
)
await window.close()
ssh.stop()
await Promise.all(ends.map(end => end()))
process.exit(0)
