// AI agents are held to the limits of a host's new team before the host is there.
import { expectHosts } from '../agents/tree'
import { useHosts } from '../hosts/store'
import type { Plan } from './plan'

/** The hosts count as moved until `expectHosts` is called without them. */
export function moveAgentShares({ wish: { to, folderId }, entries, newIds }: Plan) {
  const { hosts } = useHosts.getState()
  const moved = entries.flatMap(({ id, newId }) => (id === newId ? (hosts.get(id) ?? []) : []))
  return expectHosts(
    moved.map(host => ({
      ...host,
      teamId: to,
      folderId: newIds.get(host.folderId ?? '') ?? folderId,
    })),
  )
}
