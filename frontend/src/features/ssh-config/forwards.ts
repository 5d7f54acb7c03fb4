import { isForwardTarget, portFault } from '../hosts/address'
import type { PortForward } from '../hosts/types'

export type Forward = Pick<PortForward, 'localPort' | 'targetHost' | 'targetPort'>

export const isSameForward = (a: Forward, b: Forward) =>
  a.localPort === b.localPort && a.targetHost === b.targetHost && a.targetPort === b.targetPort

const endpoint = /^(?:(?:\[([^\]]*)\]|([^:]*)):)?(\d+)$/

function parseEndpoint(text = '') {
  const [, bracketed, plain, port = ''] = endpoint.exec(text) ?? []
  return portFault(port) ? undefined : { host: bracketed ?? plain, port: Number(port) }
}

const isLoopback = (host: string) => /^(localhost|127\.0\.0\.1|::1)$/i.test(host)

/**
 * The value of a LocalForward, if it leads to a TCP port and listens on this computer alone. Where it names no
 * address to listen on, GatewayPorts decides.
 */
export function parseForward(value: string, hasGatewayPorts: boolean): Forward | undefined {
  const [local, target] = value.split(' ').map(text => parseEndpoint(text))
  if (!local || !target?.host || !isForwardTarget(target.host)) return undefined
  if (local.host === undefined ? hasGatewayPorts : !isLoopback(local.host)) return undefined
  return { localPort: local.port, targetHost: target.host, targetPort: target.port }
}
