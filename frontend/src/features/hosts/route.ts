import type { Address } from '@/bridge/commands.gen'

import { addressText } from './address'
import { longestRoute } from './machine'
import type { Host } from './types'

type Reached = Pick<Host, 'id' | 'host' | 'port' | 'jumpHostIds'>

/**
 * The ids of all hosts that a connection passes, the target's last. The first jump host is itself reached through its
 * own jump hosts. The list ends where a host would come twice, or soon after there are too many: the back end refuses
 * such a route.
 */
export function routeOf(
  target: Pick<Host, 'id' | 'jumpHostIds'>,
  hosts: ReadonlyMap<string, Host>,
): string[] {
  const route = [target.id]
  let jumps = target.jumpHostIds
  while (jumps?.[0] && !route.includes(jumps[0]) && route.length <= longestRoute + 1) {
    route.unshift(...jumps)
    jumps = hosts.get(jumps[0])?.jumpHostIds
  }
  return route
}

const between = ' › '

/** The addresses that a connection passes, the target's last. */
export function addressesTo(target: Reached, hosts: ReadonlyMap<string, Host>): Address[] {
  const jumpHostIds = routeOf(target, hosts).slice(0, -1)
  const route = [...jumpHostIds.flatMap(id => hosts.get(id) ?? []), target]
  return route.map(({ host: hostname, port }) => ({ hostname, port }))
}

export const destinationText = (addresses: readonly Address[]): string =>
  addresses.map(({ hostname, port }) => addressText({ host: hostname, port, username: '' })).join(between)

/** Says that a connection leads elsewhere than before. Perhaps only a jump host has another address now. */
export function movedText(name: string, before: string, now: string): string {
  const targetOf = (destination: string) => destination.split(between).at(-1)
  const edited = targetOf(now) === targetOf(before) ? `the way to ${name}` : name
  return `Connected to ${now} now, no longer to ${before}, since ${edited} was edited.`
}
