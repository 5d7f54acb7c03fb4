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
