// What the tests of this folder do on a device, and read there.
import assert from 'node:assert/strict'

export const addHost = async (device, name) =>
  (
    await device.hosts.createHost(
      { name, host: '10.0.0.1', port: 22, username: 'root', authType: 'none' },
      null,
    )
  ).id
export const hostsOf = device => [...device.hosts.useHosts.getState().hosts.values()]
export const namesOn = device =>
  hostsOf(device)
    .map(({ name }) => name)
    .sort()
export const copiesOn = device => device.keptCopies.listKeptCopies(device.engine.currentRun())
export const decide = (device, how, copy) => device.keptCopies[how](device.engine.currentRun(), copy)
export const keptNamesOn = async device =>
  Promise.all(
    (await copiesOn(device)).map(copy => device.keptCopies.inspect(copy).then(device.keptCopies.nameOf)),
  )
export const cutOff = device => (device.line.fault = () => 'cut')
export const mend = device => (device.line.fault = () => {})
export const isPull = ({ path }) => path.startsWith('/api/sync')

export async function syncInTurn(...devices) {
  for (const device of devices) assert.equal((await device.sync()).failure, '')
}

export function seededRandom(seed) {
  return count => ((seed = (Math.imul(seed, 1103515245) + 12345) >>> 0), (seed >>> 8) % count)
}

/**
 * Edits, deletes, faults of the line, kills and syncs on all devices at once, and the moves of a host when they are
 * given. Gives each device's last edits by the ids of their hosts.
 */
export async function liveAtRandom(devices, random, move) {
  const lastEdits = devices.map(() => new Map())
  let edits = 0
  await Promise.all(
    devices.map(async (device, own) => {
      const faults = () => ['cut', 'lose-answer', { status: 500 }][random(10)]
      for (let count = 0; count < 40; ++count) {
        const hosts = hostsOf(device)
        const { id } = hosts[random(hosts.length || 1)] ?? {}
        const name = `edit ${++edits}`
        const choice = random(20)
        if (!id || choice < 3) lastEdits[own].set(await addHost(device, name), name)
        else if (move && choice < 8) await move(device, id)
        else if (choice < 12)
          await device.hosts.updateHost(id, { name }).then(
            () => lastEdits[own].set(id, name),
            failure => assert.match(failure.message, /no longer there/),
          )
        else if (choice < 13) await device.folders.removeRecords([id]).then(() => lastEdits[own].delete(id))
        else if (choice < 15) device.line.fault = [faults, faults, () => 'cut'][random(3)]
        else if (choice < 19) await device.sync()
        else await device.restart()
      }
    }),
  )
  devices.forEach(mend)
  await syncInTurn(...devices, ...devices)
  return lastEdits
}

/** All devices agree, and each last edit has reached the server or is kept aside. */
export async function assertNothingIsLost(devices, lastEdits) {
  const rowsOf = async device =>
    (await device.records.snapshot(['cache_encrypted_host']))[0].sort((a, b) => a.id.localeCompare(b.id))
  for (const [own, device] of devices.entries()) {
    assert.deepEqual(await rowsOf(device), await rowsOf(devices[0]))
    assert.deepEqual(namesOn(device), namesOn(devices[0]))
    const taken = device.line.requests.filter(
      ({ method, path, status }) => method === 'PUT' && path.startsWith('/api/hosts') && status === 200,
    )
    const { inspect, nameOf } = device.keptCopies
    const arrived = await Promise.all(
      taken.map(({ body }) =>
        inspect({ entityType: 'host', entityId: JSON.parse(body).id, payload: body }).then(nameOf),
      ),
    )
    const safe = [...arrived, ...(await keptNamesOn(device))]
    assert.deepEqual(
      [...lastEdits[own].values()].filter(name => !safe.includes(name)),
      [],
    )
  }
}
