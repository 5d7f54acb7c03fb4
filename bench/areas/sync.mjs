import { timeInTurns } from '../compare.mjs'
import { counting, openWindow, pause, printCount, until } from '../page.mjs'

// The driver reads the program's path when it is loaded, so what uses it comes after page.mjs.
const { anotherDevice } = await import('../../tests/window/driver.mjs')
const { press } = await import('../../tests/window/person.mjs')
const { chooseServer, signIn, signUp } = await import('../../tests/window/server-account.mjs')
const { startRelay, startStandIn } = await import('../../tests/window/stand-in.mjs')

const count = 1000
const anna = { email: 'anna@example.com', password: 'correct horse' }
const standIn = await startStandIn()
const [line, otherLine] = [await startRelay(standIn), await startRelay(standIn)]
line.keepsConnections = true
const [second, local] = [await anotherDevice(), await anotherDevice()]

async function addHosts(window) {
  for (let n = 0; n < count; ++n)
    await window.storeRecord('cache_encrypted_host', {
      ...{ name: `web${n}`, host: `10.0.${n >> 8}.${n & 255}`, port: 22 },
      ...{ username: 'root', authType: 'password', password: 'secret' },
    })
}

const hasAll = window =>
  until(() =>
    window
      .run(count => document.querySelector('main [role=option]')?.ariaSetSize === `${count}`, count)
      .catch(() => false),
  )

const [a, b] = [await openWindow(), await second.openWindow()]
await chooseServer(a, line.url)
await signUp(a, standIn, anna)
await chooseServer(b, otherLine.url)
await signIn(b, anna)
await addHosts(a)
await a.reload()

await a.click('button', 'Synced')
await a.find('button', 'Sync them')
line.requests.length = otherLine.requests.length = line.connections = 0
const start = performance.now()
await a.click('button', 'Sync them')
await hasAll(b)
const seconds = Math.ceil((performance.now() - start) / 1000)
printCount(
  `syncing ${count} hosts in ${seconds} s: writes`,
  line.requests.filter(({ method }) => method === 'PUT').length,
  count,
)
printCount('  connections', line.connections, 5)
printCount('  pulls of the other device', otherLine.requests.length, seconds + 1)
press('Escape')

await pause(3000)
const { commands } = await counting(b, async () => {
  await a.type('Search hosts', 'web0')
  press('Down', 'F2')
  await a.type('Name', 'first')
  await a.click('button', 'Save')
  await b.sees('first')
  await pause(3000)
})
printCount(
  'one host changes: readings of hosts there',
  commands.filter(name => name === 'host_read_rows').length,
  1,
)
printCount('  snapshots', commands.filter(name => name === 'sync_apply').length, 1)

otherLine.requests.length = 0
await pause(60_000)
printCount('requests in an idle minute', otherLine.requests.length, 0)
await Promise.all([a.close(), b.close()])

const alone = await local.openWindow()
await alone.openVault()
await addHosts(alone)
await alone.close()

async function startUntilList(device) {
  const start = performance.now()
  const window = await device.openWindow()
  await hasAll(window)
  const time = performance.now() - start
  await window.close()
  return time
}
await timeInTurns(
  `start to ${count} hosts, not a local vault's`,
  1.3,
  () => startUntilList(second),
  () => startUntilList(local),
  5,
)
await Promise.all([second.close(), local.close()])
