// A move never gives an agent more than it had on a host, and the limits of a team hold before the host is there.
import { callCommand } from '@/bridge'
import { memberOf } from '@/bridge/readers'

import { applyChange, useAgents } from '../agents/store'
import { expectHosts, hostLabel } from '../agents/tree'
import { useHosts } from '../hosts/store'
import type { Plan } from './plan'

/** They count as moved until `expectHosts` is called without them. */
export async function moveAgentShares({ wish: { to, folderId }, entries, newIds }: Plan) {
  const { hosts } = useHosts.getState()
  const moved = entries.flatMap(({ id, newId }) => (id === newId ? (hosts.get(id) ?? []) : []))
  if (!useAgents.getState().state || moved.length === 0) return
  const shares = await callCommand('agents_get_state')
  for (const host of moved) {
    const own = memberOf(shares.hosts, host.id)
    const resolved = memberOf(shares.resolved, host.id)
    if (!host.teamId || !own || !resolved) continue
    // Without its team's limits it would allow more at once, or anything at all.
    const inEffect = resolved.active ? { ...resolved.effective, label: hostLabel(host) } : null
    const isLowered = (['commands', 'files', 'filesAsRoot'] as const).some(
      right => own[right] !== inEffect?.[right],
    )
    if (isLowered)
      await applyChange(callCommand('agents_set_host_share', { hostId: host.id, share: inEffect }))
  }
  await expectHosts(
    moved.map(host => ({
      ...host,
      teamId: to,
      folderId: newIds.get(host.folderId ?? '') ?? folderId,
    })),
  )
}
