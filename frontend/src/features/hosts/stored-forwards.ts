import { port, record, text, type Reader } from '@/bridge/readers'

import type { Host, PortForward } from './types'

/** A forward without a kind is a local one. */
const kind: Reader<'local'> = value => (value === undefined || value === 'local' ? 'local' : undefined)

const readForward = record<Omit<PortForward, 'name'>, { name: string }>(
  { kind, id: text, localPort: port, targetHost: text, targetPort: port },
  { name: text },
)

/** A record can hold thousands of forwards, and the fields for them would keep the window busy. */
const mostForwards = 200

/** The forwards of a host's record, which the back end passes on as they were written. */
export function forwardsIn(stored: readonly unknown[] = []): Pick<Host, 'portForwards' | 'otherForwards'> {
  const read = stored.map((forward, i) => (i < mostForwards ? readForward(forward) : undefined))
  return {
    portForwards: read.filter(forward => forward !== undefined),
    otherForwards: stored.filter((_, i) => read[i] === undefined),
  }
}
