// Whether two hosts are one machine, as far as their records tell.

export interface Address {
  host: string
  port: number
}

export const longestRoute = 8

/** Whether the address or name is a local one, which means another machine in each network. */
const isLocalAddress = (host: string) =>
  /^([^.:\s]+$|127\.|10\.|192\.168\.|172\.(1[6-9]|2\d|3[01])\.|169\.254\.|::1$|f[cd]..:|fe[89ab].:|.*\.(local|internal|home\.arpa)$)/i.test(
    host,
  )

/**
 * A text that two hosts share only if they are one machine: address and port, and for a local address also those of the
 * jump hosts that lead to it.
 */
export function machineOf<Host>(
  host: Host,
  addressOf: (host: Host) => Address,
  jumpsOf: (host: Host) => Host[],
): string {
  const way: (string | number)[] = []
  let jumps = [host]
  for (let hop = jumps.pop(); hop && way.length < 2 * longestRoute; hop = jumps.pop()) {
    const { host, port } = addressOf(hop)
    way.push(host.toLowerCase(), port)
    if (!isLocalAddress(host)) break
    if (jumps.length === 0) jumps = [...jumpsOf(hop)]
  }
  return JSON.stringify(way)
}
