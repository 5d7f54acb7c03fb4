// Each vault has its own list of trusted host keys, so the keys of the hosts go with them.
import { addingTo, fingerprintTable, useFingerprints } from '../fingerprints/store'
import { useHosts } from '../hosts/store'
import { notingFollower, removingFollower, type Statement } from '../records/records'
import type { Plan } from './plan'

type Place = { teamId?: string | null }

const serverIn = ({ teamId }: Place, hostname: string, port: number) =>
  JSON.stringify([teamId ?? null, hostname.toLowerCase(), port])

export async function takingHostKeys({ wish: { to }, entries, newIds }: Plan): Promise<Statement[]> {
  const { hosts } = useHosts.getState()
  const keys = new Map(
    [...useFingerprints.getState().fingerprints.values()].map(key => [
      serverIn(key, key.hostname, key.port),
      key,
    ]),
  )
  const moved = new Set(entries.flatMap(({ id, newId }) => (id === newId ? id : [])))
  const serverOf = (id: string) => {
    const host = hosts.get(id)
    return host ? [serverIn(host, host.host, host.port)] : []
  }
  const keysOf = (ids: Iterable<string>) =>
    new Set([...ids].flatMap(serverOf).flatMap(server => keys.get(server) ?? []))
  const stillUsed = keysOf([...hosts.keys()].filter(id => !moved.has(id)))
  const going = [...keysOf(entries.map(({ id }) => id))].map(key => ({
    ...key,
    ...(key.hostEntryId && { hostEntryId: newIds.get(key.hostEntryId) ?? key.hostEntryId }),
  }))
  const leaving = [...moved].flatMap(hostId =>
    [...keysOf([hostId])].filter(key => !stillUsed.has(key)).map(({ id }) => ({ hostId, id })),
  )
  return [
    ...(await addingTo(to, going)),
    ...leaving.map(({ hostId, id }) => notingFollower(hostId, id)),
    ...[...new Set(leaving.map(({ id }) => id))].map(id => removingFollower(fingerprintTable, id)),
  ]
}
